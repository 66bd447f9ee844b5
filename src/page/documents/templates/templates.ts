/** Making a new document from a template: first one is chosen, then its variables are filled in. */
import type { FmFile, FmTemplate } from '../../../shared/bridge/library.ts';
import { categoryOf } from '../../../shared/file-formats.ts';
import { splitExtension, unnumbered } from '../../../shared/file-name.ts';
import { scanZip } from '../../../shared/office/template.ts';
import { isTemplate } from '../../../shared/templates-folder.ts';
import { API, state } from '../../state.ts';
import { answered } from '../../ui/answered.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { fileBadge } from '../../ui/file-badge.ts';
import { fmtBytes } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { keepFocus, walkRows } from '../../ui/rows.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { refusalText } from '../../viewer/refusals.ts';
import { opened, whileOpen } from '../opened.ts';
import { saveBefore } from '../pane/edits.ts';
import { loadRoots } from '../roots.ts';
import { busyWith, holdDialog, tellIn, templateFault } from './dialog.ts';
import { openForm } from './form.ts';
import './templates.css';

/** An example of a variable; the braces would be taken for a placeholder of the text. */
const EXAMPLE = { ex: '{{ten_bien}}' };

export async function openTemplates() {
  const { file } = opened;
  if (file && isTemplate(file) && !(await saveBefore([file]))) return; // what was made would lack the edits
  const dialog = openDialog({
    title: t('fm.tpl.title'),
    width: 480,
    clickOutside: true,
    body: html`<div class="templates"></div><p class="error" role="alert"></p>`,
    foot: html`<button class="button text" id="templatesFolder">${icon('folder-open', 16)}${t('fm.tpl.openFolder')}</button>`,
    actions: [{ text: t('modal.cancel') }],
    closed: () => removeEventListener('focus', load),
  });
  holdDialog(dialog);
  const list = dialog.body.querySelector<HTMLElement>('.templates')!;
  const tell = (text: string) => tellIn(dialog, text);
  let templates: readonly FmTemplate[] = [];

  on(dialog.element, 'click', {
    '#templatesFolder': async () => (await API.fm.tplReveal()) || tell(t('app.failed')),
    '[data-template]': card => choose(templates.find(({ id }) => id === card.dataset.template)!),
  });
  walkRows(dialog.element, '[data-template]');

  render(list, html`<p class="dialog-text"><span class="spinner"></span> ${t('fm.tpl.loading')}</p>`);
  addEventListener('focus', load); // the user may come from the folder
  await load();
  list.querySelector('button')?.focus();

  async function load() {
    const answer = await answered(API.fm.tplList());
    if (answer.ok) templates = answer.templates;
    else tell(refusalText(answer));
    keepFocus(list, () => render(list, templates.length ? cards(templates) : nothing()), 'button');
  }

  async function choose(template: FmTemplate) {
    tell('');
    const read = answered(API.fm.tplRead(template.id));
    const [content] = await busyWith(dialog, Promise.all([read, loadRoots()]));
    if (!content.ok) return tell(t('fm.tpl.err.read'));
    try {
      const scan = await busyWith(dialog, scanZip(content.data));
      if (!dialog.element.isConnected) return;
      dialog.close();
      openForm({ template, bytes: content.data, scan, back: openTemplates });
    } catch (error) {
      tell(templateFault(error));
    }
  }
}

const ENDS_WITH_DAY = /\d[-._]\d{1,2}[-._]\d{2,4}$/;

/** Makes a document of one that somebody has sent to be filled in. */
export async function fillIn(file: FmFile) {
  if (!(await saveBefore([file]))) return;
  const isOpen = whileOpen();
  const [content] = await Promise.all([answered(API.fm.readBinary(file.path)), loadRoots()]);
  if (!isOpen()) return;
  if (!content.ok) return appToast(refusalText(content));
  try {
    const scan = await scanZip(content.data);
    const name = splitExtension(unnumbered(file.name)).base;
    const by = ENDS_WITH_DAY.test(name) ? state.me?.name : undefined;
    if (isOpen()) openForm({ template: { name, ext: file.ext }, bytes: content.data, scan, by });
  } catch (error) {
    appToast(templateFault(error));
  }
}

const cards = (templates: readonly FmTemplate[]): Html => html`
  <p class="dialog-text">${t('fm.tpl.pickHint', EXAMPLE)}</p>
  <div role="listbox" aria-label="${t('fm.tpl.title')}">
    ${templates.map(
      ({ id, name, ext, size }) => html`
        <button class="row template" role="option" data-key="${id}" data-template="${id}">
          ${fileBadge(categoryOf(id)!)}
          <span class="file-facts"><span class="ellipsis" title="${name}">${name}</span><span class="meta">.${ext} · ${fmtBytes(size)}</span></span>
        </button>`,
    )}
  </div>
  <p class="meta">${t('fm.tpl.downloaded')}</p>`;

const nothing = (): Html =>
  html`<p class="dialog-text">${t('fm.tpl.none')} ${t('fm.tpl.noneHint', EXAMPLE)}</p>`;
