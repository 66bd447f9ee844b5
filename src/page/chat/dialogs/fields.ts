import { nameApart } from '../../people.ts';
import type { ChatRecord } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { t } from '../../ui/texts.ts';
import './fields.css';

/** Where it goes, for a click on a notice opens another chat behind the dialog. */
export const destination = (chat: ChatRecord | undefined): Html | undefined =>
  chat && html`<p class="field">${t('event.chatLabel')} <b>${nameApart(chat)}</b></p>`;

/** Marks the field that still has to be filled in; as the answer of a dialog's button it keeps the dialog open. */
export function missing(field: HTMLElement): false {
  const mark = (value: 'true' | null) => {
    field.ariaInvalid = value;
  };
  mark('true');
  field.addEventListener('input', () => mark(null), { once: true });
  field.focus();
  return false;
}
