/** The dialog in which the user chooses a screen or window to share. */
import type { ScreenSource } from '../../shared/bridge/messages.ts';
import { API, answerOf } from '../state.ts';
import { type Dialog, openDialog } from '../ui/dialogs.ts';
import { type Html, html } from '../ui/html.ts';
import { on } from '../ui/on.ts';
import { t } from '../ui/texts.ts';
import type { Call } from './call.ts';
import './source-picker.css';

/** The one source of a desktop on which the browser asks by itself what to share. */
export const BROWSER_CHOOSES = 'screen:browser';

let open: Dialog | null = null;

/** Answers the source's id, or null when nothing was chosen before the call ended. */
export async function pickScreenSource(call: Call): Promise<string | null> {
  const sources = await answerOf(API.getScreenSources());
  if (!sources || call.over) return null;
  if (sources[0]?.id === BROWSER_CHOOSES) return BROWSER_CHOOSES;
  return new Promise(settle => {
    let chosen: string | null = null;
    const dialog = openDialog({
      id: 'screenPicker',
      title: t('call.screenPickerTitle'),
      width: 640,
      body: html`
        ${group(
          t('call.screenPickerScreens'),
          sources.filter(source => source.isScreen),
        )}
        ${group(
          t('call.screenPickerWindows'),
          sources.filter(source => !source.isScreen),
        )}
        ${!sources.length && html`<p class="dialog-text">${t('call.screenPickerEmpty')}</p>`}
      `,
      actions: [{ text: t('modal.cancel') }],
      closed() {
        open = null;
        settle(chosen);
      },
    });
    on(dialog.body, 'click', {
      '[data-source]': tile => {
        chosen = tile.dataset.source!;
        dialog.close();
      },
    });
    open = dialog;
  });
}

export const closeScreenPicker = () => open?.close();

const group = (title: string, sources: ScreenSource[]): Html | false =>
  sources.length > 0 &&
  html`<section class="sources" aria-label="${title}">
    <h3 class="section-label">${title}</h3>
    ${sources.map(
      ({ id, name, thumb }) =>
        html`<button class="source" data-source="${id}" title="${name}">
          <span class="source-picture">${thumb && html`<img src="${thumb}" alt="">`}</span>
          <span class="ellipsis">${name}</span>
        </button>`,
    )}
  </section>`;
