/** Sharing a screen or a window, and the dialog in which the user chooses one. */
import type { ScreenSource } from '../../shared/bridge/messages.ts';
import { API, answerOf } from '../state.ts';
import { capture } from '../ui/devices.ts';
import { type Dialog, openDialog } from '../ui/dialogs.ts';
import { type Html, html } from '../ui/html.ts';
import { on } from '../ui/on.ts';
import { t } from '../ui/texts.ts';
import type { Call } from './call.ts';
import './shared-screen.css';

/** The one source of a desktop on which the browser asks by itself what to share. */
const BROWSER_CHOOSES = 'screen:browser';

/** Null when none is shared; whoever can't share one has been told where to look. */
export async function openScreen(call: Call): Promise<MediaStream | null> {
  const id = await pickScreenSource(call);
  if (!id) return null;
  const opening = id === BROWSER_CHOOSES ? chooseInBrowser() : captureSource(id);
  return capture(opening, 'call.screenDeniedTitle', 'call.screenDeniedDesc');
}

/** The browser shows its own list, and closing it is an answer too. */
const chooseInBrowser = () =>
  navigator.mediaDevices.getDisplayMedia({ video: true }).catch(error => {
    if (error.name === 'NotAllowedError') return null;
    throw error;
  });

/** The desktop's own way to capture what was chosen from its list; the standard doesn't know these fields. */
const captureSource = (chromeMediaSourceId: string) =>
  navigator.mediaDevices.getUserMedia({
    video: { mandatory: { chromeMediaSource: 'desktop', chromeMediaSourceId } } as MediaTrackConstraints,
  });

let open: Dialog | null = null;
export const closeScreenPicker = () => open?.close();

/** Answers the source's id, or null when nothing was chosen before the call ended. */
async function pickScreenSource(call: Call): Promise<string | null> {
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
