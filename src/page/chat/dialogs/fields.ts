import { nameApart } from '../../people.ts';
import type { ChatRecord } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { t } from '../../ui/texts.ts';
import './fields.css';

/** Where it goes, for a click on a notice opens another chat behind the dialog. */
export const destination = (chat: ChatRecord | undefined): Html | undefined =>
  chat && html`<p class="field">${t('event.chatLabel')} <b>${nameApart(chat)}</b></p>`;

/**
 * Marks the field that still has to be filled in, until it is; as the answer of a dialog's button it keeps the dialog open.
 * `tell` also says why, and then nothing any more.
 */
export function missing(field: HTMLElement, why = '', tell: (why: string) => unknown = () => {}): false {
  const mark = (value: 'true' | null, text: string) => {
    field.ariaInvalid = value;
    tell(text);
  };
  mark('true', why);
  field.addEventListener('input', () => mark(null, ''), { once: true });
  field.focus();
  return false;
}
