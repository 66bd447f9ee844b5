/** The prompt of an incoming call, above everything else. */
import { avatar, nameApart } from '../people.ts';
import { findChat } from '../state.ts';
import { pressableSoon } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { type Layer, openLayer } from '../ui/layers.ts';
import { on } from '../ui/on.ts';
import { t } from '../ui/texts.ts';
import type { Call } from './call.ts';
import './incoming.css';

let prompt: Layer | null = null;

export function hideIncoming() {
  prompt?.close();
  prompt = null;
}

/**
 * No button has the focus at first, and Escape does nothing: the user may be typing when it rings, and no key meant for
 * the text may answer or decline.
 */
export function showIncoming(
  { peerId }: Call,
  press: Record<'accept' | 'reject', (button: HTMLElement, event: MouseEvent) => unknown>,
) {
  const chat = findChat(peerId);
  if (prompt || !chat) return;
  const name = nameApart(chat);
  prompt = openLayer(
    html`<div class="dialog incoming" role="alertdialog" aria-modal="true" aria-labelledby="incomingTitle"
      aria-describedby="incomingDesc" tabindex="-1" autofocus>
      <div class="incoming-caller">${avatar({ ...chat, online: false })}</div>
      <p class="incoming-text" id="incomingTitle">${t('call.incomingTitle')}</p>
      <h2 title="${name}">${name}</h2>
      <p class="incoming-text" id="incomingDesc">${t('call.incomingDesc', { name })}</p>
      <div class="incoming-actions">
        <button class="button danger" id="callReject">${icon('phone-off', 18)}${t('call.reject')}</button>
        <button class="button solid ok" id="callAccept">${icon('phone', 18)}${t('call.accept')}</button>
      </div>
    </div>`,
    { urgency: 2, id: 'incomingCall', escape: false },
  );
  pressableSoon(prompt.element.querySelectorAll('button'));
  on(prompt.element, 'click', { '#callReject': press.reject, '#callAccept': press.accept });
}
