/** Mentions while they are written: the list that completes a trailing "@" word, and the colour of whole names. */
import { avatar, colorOf, nameApart, othersIn } from '../../people.ts';
import { activeChat, type ChatRecord, state } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { mentionsOf } from '../timeline/format.ts';
import { collectMentions, mentionChoices, splitMentions } from './mentions.ts';

const list = () => document.getElementById('mentionPop')!;

/** Answers whether it was shown. */
export function hideMentionList(): boolean {
  const wasShown = !list().hidden;
  list().hidden = true;
  return wasShown;
}

export function updateMentions(text: string) {
  drawMarks(text);
  const chat = activeChat();
  const everyone = t('mention.allLabel');
  const choices = chat?.kind === 'group' ? mentionChoices(text, othersIn(chat), everyone) : null;
  list().hidden = !choices;
  if (!choices) return;
  const entry = (name: string, picture: unknown) =>
    html`<button class="menu-item" data-mention="${name}">${picture}<span class="ellipsis">${name}</span></button>`;
  render(
    list(),
    html`
      ${choices.everyone && entry(everyone, html`<span class="avatar">@</span>`)}
      ${choices.members.map(({ deviceId: id, name }) => entry(nameApart({ id, name }), avatar({ name, color: colorOf(id) })))}
    `,
  );
}

/** Whom a text calls when it's sent there. */
export function calledIn(chat: ChatRecord | undefined, text: string): string[] | undefined {
  if (chat?.kind !== 'group' || !text.includes('@')) return;
  const members = (chat.members ?? []).map(({ deviceId, name }) => ({
    deviceId,
    name,
    // Takes a while for each of hundreds, and few are asked for it.
    get apart() {
      return nameApart({ id: deviceId, name });
    },
  }));
  return collectMentions(text, members, state.me?.deviceId, t('mention.allLabel'));
}

/** A text field has one colour, so the names lie over it, each exactly on its own letters. */
function drawMarks(text: string) {
  const called = calledIn(activeChat(), text);
  const tags = called ? mentionsOf(activeChat(), text, called).map(mention => mention.tag) : [];
  const parts = splitMentions(text, tags);
  const marks = document.getElementById('mentionMarks')!;
  render(
    marks,
    html`${parts.length > 1 && parts.map((part, i) => (i % 2 ? html`<mark>${part}</mark>` : part))}`,
  );
}
