/** What both steps of making a document from a template have in common. */
import { TemplateError } from '../../../shared/office/template.ts';
import { type Dialog, mayDropInput } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';

let shown: Dialog | null = null;

/** Remembers the dialog that is open, so that it goes when the screen does. */
export function holdDialog(dialog: Dialog) {
  shown = dialog;
}
/** Asks whether what was filled in may be lost. A click on a notice leads away from an open dialog, too. */
export const mayCloseTemplates = async (): Promise<boolean> =>
  !shown?.element.isConnected || mayDropInput(shown.element);

/** What a dialog has begun is finished all the same. */
export const closeTemplates = () => shown?.close();

/** Nothing in the dialog can be used until the work has ended; the focus comes back then. */
export async function busyWith<T>(dialog: Dialog, work: Promise<T>): Promise<T> {
  const box = dialog.element.firstElementChild as HTMLElement;
  const focused = document.activeElement;
  box.inert = true;
  try {
    return await work;
  } finally {
    box.inert = false;
    if (box.contains(focused)) (focused as HTMLElement).focus();
  }
}

/** Says why it doesn't go on, in view also where that stands below a long form. */
export function tellIn({ body }: Dialog, text: string) {
  const place = body.querySelector('[role="alert"]')!;
  render(place, html`${text}`);
  if (text) place.scrollIntoView({ block: 'nearest' });
}

/** Why a template can't be used, in words. */
export const templateFault = (error: unknown): string =>
  error instanceof TemplateError
    ? t('fm.tpl.err.unsafe')
    : t('fm.tpl.err.fill', { msg: (error as Error).message });
