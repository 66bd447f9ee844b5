/** Mentions while they are written: the list that completes a trailing "@" word, and the colour of whole names. */

import { avatar, colorOf } from '../people.ts';
import { activeChat, state } from '../state.ts';
import { html } from '../ui/html.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { composerText, typeText } from './composer.ts';
import { mentionsOf } from './format.ts';
import { completeMention, mentionChoices, splitMentions } from './mentions.ts';

const list = () => document.getElementById('mentionPop')!;

export function hideMentionList() {
  list().hidden = true;
}

export function updateMentions() {
  drawMarks();
  const chat = activeChat();
  const others = (chat?.members ?? []).filter(member => member.deviceId !== state.me?.deviceId);
  const everyone = t('mention.allLabel');
  const choices = chat?.group ? mentionChoices(composerText(), others, everyone) : null;
  list().hidden = !choices;
  if (!choices) return;
  const entry = (name: string, picture: unknown) =>
    html`<button class="menu-item" data-mention="${name}">${picture}<span class="ellipsis">${name}</span></button>`;
  render(
    list(),
    html`
      ${choices.everyone && entry(everyone, html`<span class="avatar">@</span>`)}
      ${choices.members.map(({ deviceId, name }) => entry(name, avatar({ name, color: colorOf(deviceId) })))}
    `,
  );
}

export function chooseMention(entry: HTMLElement) {
  typeText(completeMention(composerText(), entry.dataset.mention!));
  hideMentionList();
}

/** A text field has one colour, so the names lie over it, each exactly on its own letters. */
function drawMarks() {
  const tags = mentionsOf(activeChat()).map(mention => mention.tag);
  const parts = splitMentions(composerText(), tags);
  const marks = document.getElementById('mentionMarks')!;
  render(
    marks,
    html`${parts.length > 1 && parts.map((part, i) => (i % 2 ? html`<mark>${part}</mark>` : part))}`,
  );
}
