/** Pinned messages and the bar above the timeline. */
import { API, activeChat, drawWithState } from '../state.ts';
import { html } from '../ui/html.ts';
import { icon, iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { passFocusOn } from '../ui/rows.ts';
import { t } from '../ui/texts.ts';
import { field } from './composer/writing.ts';
import { previewText } from './preview.ts';
import { pushSentMessages } from './sent.ts';
import { findMessage } from './timeline/jump.ts';

const bar = () => document.getElementById('pinBar')!;

export function setUpPinBar() {
  drawWithState(() => passFocusOn('#pinBar', draw, field));
  on(bar(), 'click', {
    // The back end knows pins too that are older than what is loaded.
    '[data-unpin]': ({ dataset }) => doPin(dataset.unpin!, false),
    '[data-goto]': ({ dataset }) => findMessage(activeChat()!, dataset.goto!),
  });
}

/** Shows the newest pinned message of the open chat, or hides the bar. */
function draw() {
  const chat = activeChat();
  const newest = chat?.pins?.at(-1);
  bar().hidden = !newest;
  if (!newest) return;
  const text = previewText(newest);
  render(
    bar(),
    html`<button class="pin-goto" data-goto="${newest.id}" title="${text}">${icon('pin', 16)}<b>${t('pin.pinnedLabel')}</b><span class="ellipsis">${text}</span></button>
      ${!chat?.left && iconButton('pin-off', t('pin.unpinTitle'), html`data-unpin="${newest.id}"`, { look: 'small', size: 18 })}`,
  );
}

/** Pins or unpins a message for everyone in its chat. This page learns of it the way the others do. */
export const doPin = async (messageId: string, on: boolean) =>
  pushSentMessages([await API.pinMessage(messageId, on)]);
