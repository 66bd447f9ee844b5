/** An invitation that can be sent to a colleague in any other way. */
import { stateChanged } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';

const TOLD_MS = 2000;
/** It lies in the clipboard, and the button says so for a moment. */
let isCopied = false;

export const inviteButton = (): Html => html`
  <button class="button invite">${icon(isCopied ? 'check' : 'copy', 16)}${t(isCopied ? 'today.inviteCopied' : 'today.invite')}</button>`;

export async function invite() {
  try {
    await navigator.clipboard.writeText(t('today.inviteText'));
  } catch {
    return appToast(t('today.inviteFailed'));
  }
  tell(true);
  setTimeout(tell, TOLD_MS, false);
}

function tell(copied: boolean) {
  isCopied = copied;
  stateChanged();
}
