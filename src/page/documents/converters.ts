/** Which programs on this computer convert old formats. */
import type { ConvEngine, ConvEngineReport } from '../../shared/bridge/library.ts';
import { API } from '../state.ts';
import { openDialog } from '../ui/dialogs.ts';
import { type Html, html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { FileViewer } from '../viewer/viewer.ts';
import './converters.css';

export function openConverters() {
  let isLooking = false;
  const dialog = openDialog({
    title: t('fm.convert.title'),
    width: 480,
    clickOutside: true,
    body: html`
      <p class="dialog-text">${t('fm.convert.desc')}</p>
      <div class="converters" aria-live="polite"></div>
      <p class="meta converters-privacy">${icon('shield', 14)}${t('fm.convert.privacy')}</p>`,
    actions: [
      {
        text: t('fm.convert.recheck'),
        press() {
          void look(true);
          return false;
        },
      },
      { text: t('fm.action.close'), look: 'solid' },
    ],
  });
  const list = dialog.body.querySelector('.converters')!;
  void look(false);

  /** By way of the viewer, which then knows the same programs. */
  async function look(again: boolean) {
    if (isLooking) return;
    isLooking = true;
    render(list, html`<p class="meta"><span class="spinner"></span> ${t('fm.viewer.loading')}</p>`);
    const report = await FileViewer.engines(API.fm, again);
    isLooking = false;
    render(
      list,
      report?.engines.length ? html`${report.engines.map(engine => row(engine, report))}` : none(),
    );
  }
}

const none = (): Html => html`
  <p>${t('fm.convert.none')}</p>
  <p class="meta">${t('fm.convert.engineNone')} ${t('fm.convert.engineHint')}</p>`;

function row({ id, label, version, targets, path }: ConvEngine, { byTarget }: ConvEngineReport): Html {
  const list = targets.map(target => `.${target}`).join(', ');
  return html`
    <div class="converter" title="${path}">
      <span class="slip-icon">${icon(id === 'libreoffice' ? 'file-text' : 'layers')}</span>
      <div>
        <p><b>${label}</b> ${version} ${Object.values(byTarget).includes(id) && html`<span class="chip ok">${t('fm.convert.active')}</span>`}</p>
        <p class="meta">${t('fm.convert.targets', { list })}</p>
        ${path && html`<p class="meta ellipsis">${path}</p>`}
      </div>
    </div>`;
}
