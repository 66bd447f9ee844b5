/** The variables of a template as a form, and the new document that it makes. */
import type { FmFile, FmRoot, FmTemplate } from '../../../shared/bridge/library.ts';
import { cut } from '../../../shared/cut.ts';
import { BAD_NAME, sanitizeFileName } from '../../../shared/file-name.ts';
import { fold } from '../../../shared/fold.ts';
import {
  type AutoKey,
  autoValues,
  fillZip,
  labelOf,
  type TemplateScan,
  type TemplateVariable,
} from '../../../shared/office/template.ts';
import { missing } from '../../chat/dialogs/fields.ts';
import { API, state } from '../../state.ts';
import { answered } from '../../ui/answered.ts';
import { confirmModal, openDialog } from '../../ui/dialogs.ts';
import { firstNames, fmtDate } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { typed } from '../../ui/typed.ts';
import { refusalText } from '../../viewer/refusals.ts';
import { rootLabel } from '../facts.ts';
import { changeFiles, library } from '../library.ts';
import { isNarrowed, list, listing, NO_FILTERS } from '../listing.ts';
import { openFile } from '../pane/pane.ts';
import { busyWith, holdDialog, mayCloseTemplates, tellIn, templateFault } from './dialog.ts';

/** Variables that take more than a line. */
const LONG =
  /noi_dung|ket_luan|ly_do|thanh_phan|ghi_chu|mo_ta|dia_chi|content|note|reason|description|summary/i;

/** The one whom the document is for, which tells it from others of the same day. */
const CUSTOMER = /khach|customer|client|pelanggan|ลูกค้า/;
const LONGEST_PART = 60;

const inName = (text: string) => cut(sanitizeFileName(text.replaceAll('/', '-'), ''), LONGEST_PART);

function nameFor({ template, by = '' }: Chosen, customer = '', day = ''): string {
  const mark = inName(by) || inName(day.replace(/\b\d\b/g, '0$&')) || inName(fmtDate(Date.now()));
  return [template.name, inName(customer), mark].filter(Boolean).join(' ');
}

const SHOWN_MISNAMED = 5;

/** Shows how the first of them has to be written. */
function misnamedText(names: readonly string[]): string {
  const key = names[0]!
    .split('|', 1)[0]!
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, '_')
    .replace(/^_|_$/g, '');
  const ex = `{{${cut(key, 40) || 'a'}}}`;
  const named = names.map(name => ({ name }));
  return t('fm.tpl.misnamed', { names: firstNames(named, ', ', SHOWN_MISNAMED), ex });
}

interface Chosen {
  template: Pick<FmTemplate, 'name' | 'ext'>;
  bytes: Uint8Array;
  scan: TemplateScan;
  /** The user wants another template. There is none where they had this one before them. */
  back?: () => unknown;
  /** Whoever fills it in, for the new name, where that would have two days. */
  by?: string;
}

export function openForm(chosen: Chosen) {
  const { template, bytes, scan, back } = chosen;
  const fields = scan.vars.map(field => ({ ...field, label: labelFor(field) }));
  const roots = library.roots.filter(({ enabled }) => enabled);
  let isLeaving = false;
  const dialog = openDialog({
    title: t('fm.tpl.title'),
    width: 520,
    body: html`
      <p class="dialog-text">${t('fm.tpl.fillHint', { name: template.name })}</p>
      ${fields.map(fieldOf)}
      ${!fields.length && html`<p class="dialog-text">${t('fm.tpl.noVars')}</p>`}
      ${scan.truncated && html`<p class="dialog-text">${t('fm.tpl.truncated', { n: fields.length })}</p>`}
      ${scan.misnamed.length > 0 && html`<p class="dialog-text">${misnamedText(scan.misnamed)}</p>`}
      ${destination(roots)}
      <label class="field">${t('fm.tpl.fileName')}
        <span class="template-name"><input class="input" id="templateName" value="${nameFor(chosen)}">.${template.ext}</span></label>
      <p class="error" role="alert"></p>`,
    actions: [
      back
        ? { text: t('fm.tpl.back'), press: async () => (isLeaving = await mayCloseTemplates()) }
        : { text: t('modal.cancel') },
      { text: t('fm.tpl.create'), look: 'solid', press: create },
    ],
    closed: () => isLeaving && back?.(),
  });
  holdDialog(dialog);
  const { body, element } = dialog;
  const button = element.querySelector<HTMLButtonElement>('.dialog-actions > .solid')!;
  button.disabled = !roots.length;
  const name = body.querySelector<HTMLInputElement>('#templateName')!;
  const customer = fields.find(({ key, label }) => CUSTOMER.test(fold(`${key} ${label}`)) && !LONG.test(key));
  let proposed = name.value;
  const written = (key = '') => {
    const field = body.querySelector<HTMLInputElement>(`[data-variable="${key}"]`);
    return field ? typed(field) : '';
  };
  on(body, 'input', {
    '[data-variable]': () => {
      // Whoever has written a name of their own keeps it.
      if (name.value === proposed)
        name.value = proposed = nameFor(chosen, written(customer?.key), written('ngay'));
    },
  });
  const tell = (text: string) => tellIn(dialog, text);

  /** Answers false while there is something to put right. */
  async function create(): Promise<boolean> {
    tell('');
    name.ariaInvalid = null;
    const root = body.querySelector('select')?.value;
    if (!root) return false;
    if (!typed(name).trim() || BAD_NAME.test(typed(name))) return refuseName();
    const inputs = [...body.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('[data-variable]')];
    const values = new Map(inputs.map(input => [input.dataset.variable!, typed(input)]));
    const empty = fields.filter(({ key }) => !values.get(key)!.trim());
    if (empty.length && !(await mayStayEmpty(empty))) return false;
    if (!element.isConnected) return false;

    render(button, html`${t('fm.tpl.creating')}`);
    const made = await busyWith(dialog, save(root, values));
    render(button, html`${t('fm.tpl.create')}`);
    if (name.ariaInvalid) name.focus();
    if (!made || !element.isConnected) return false;
    dialog.close();
    if (!library.files.has(made.id)) changeFiles({ put: [made] });
    if (listing.query || isNarrowed()) list(NO_FILTERS); // else the keyboard would be at another document
    await openFile(made, { again: true });
    appToast(t('fm.tpl.done', { name: made.name }));
    return true;
  }

  const refuseName = () => missing(name, t('fm.tpl.err.name'), tell);

  /** The new document, or null when the user was told why there is none. */
  async function save(root: string, values: ReadonlyMap<string, string>): Promise<FmFile | null> {
    const content = await fill(bytes, values).catch((error: unknown) => void tell(templateFault(error)));
    if (!content) return null;
    const answer = await answered(API.fm.tplCreate(root, typed(name), content, template.ext));
    if (answer.ok) return answer.file;
    if (answer.error === 'invalid') refuseName();
    else if (answer.error === 'tooBig') tell(t('fm.tpl.err.unsafe'));
    else tell(t('fm.tpl.err.create', { msg: refusalText(answer) }));
    return null;
  }
}

async function fill(template: Uint8Array, values: ReadonlyMap<string, string>): Promise<Uint8Array> {
  const { bytes, kind } = await fillZip(template, values);
  if (kind !== 'xlsx') return bytes;
  return (await import('../../sheets/edits/filled.ts')).countFilled(bytes, template, values);
}

/** What is filled in by the program has a text of its own, unless the template says otherwise. */
const labelFor = ({ key, label, auto }: TemplateVariable): string =>
  auto && label === labelOf(key) ? t(`fm.tpl.var.${key as AutoKey}`) : label;

function fieldOf({ key, label, auto }: TemplateVariable): Html {
  const values: Partial<Record<string, string>> = autoValues(state.me?.name ?? '');
  return html`
    <label class="field"><span>${label}${auto && html` <span class="chip">${t('fm.tpl.auto')}</span>`}</span>${
      !auto && LONG.test(key)
        ? html`<textarea class="input" rows="3" data-variable="${key}"></textarea>`
        : html`<input class="input" data-variable="${key}" value="${auto && values[key]}" autocomplete="off">`
    }</label>`;
}

function destination(roots: readonly FmRoot[]): Html {
  if (!roots.length) return html`<p class="error">${t('fm.tpl.noRoot')}</p>`;
  const usual = roots.find(({ id, path }) => id === 'documents' || /documents$/i.test(path)) ?? roots[0];
  return html`
    <label class="field">${t('fm.tpl.dest')}
      <select class="input">${roots.map(
        root =>
          html`<option value="${root.id}" ${root === usual && html`selected`}>${rootLabel(root)} — ${root.path}</option>`,
      )}</select></label>`;
}

const mayStayEmpty = (fields: readonly TemplateVariable[]): Promise<boolean> =>
  confirmModal({
    title: t('fm.tpl.emptyTitle'),
    desc: t('fm.tpl.emptyDesc', { names: fields.map(({ label }) => label).join(', ') }),
    act: t('fm.tpl.create'),
  });
