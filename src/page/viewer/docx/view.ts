import './view.css';
import type { ReadOnlyReason } from '../../../shared/office/docx/analysis.ts';
import { type OpenedDocx, openDocx, saveDocx } from '../../../shared/office/docx/package.ts';
import { ZipError } from '../../../shared/office/zip.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import type { FormatCtx, FormatHandle, Place } from '../contract.ts';
import { loadingSign } from '../loading-sign.ts';
import { showWithNote } from '../note-line.ts';
import { unreadable } from '../refusals.ts';
import { checkXml } from './check-xml.ts';
import { createParaEditor, type ParaEditor } from './editor/editor.ts';
import type { PagesView } from './pages.ts';

const REASONS: Record<ReadOnlyReason, TextKey> = {
  track: 'fm.edit.docxRoTrack',
  protected: 'fm.edit.docxRoProtected',
  tooMany: 'fm.edit.docxRoTooMany',
  unsupported: 'fm.edit.docxRoUnsupported',
};
const SMALL = { size: 18 as const };

/** Shows the document in pages. While it's edited, its paragraphs stand there one by one. */
export async function buildDocx(ctx: FormatCtx, data: Uint8Array): Promise<FormatHandle | undefined> {
  let source = data;
  /** Null when the document can only be shown. */
  let opened: OpenedDocx | null = null;
  async function open() {
    opened = await openDocx(source).catch(error => {
      console.warn('[FileViewer] docx edit', error);
      return null;
    });
  }
  const readOnly = (): ReadOnlyReason | null => (opened ? opened.analysis.readOnly : 'unsupported');
  /** Of the newest view; one that comes too late is given up. */
  let newest = 0;
  let pages: PagesView | null = null;
  let editor: ParaEditor | null = null;
  /** The document that the edits refer to, however often they have been saved. */
  let edited: { source: Uint8Array; opened: OpenedDocx | null };
  let place = ctx.place ?? {};
  /** The pages come back as they were when editing ends. */
  function readPlace(): Place {
    if (pages) place = pages.place();
    else if (editor) place = { ...place, edited: editor.place() };
    return place;
  }

  function drawBar() {
    const zoom = pages && `${Math.round(pages.getZoom() * 100)}%`;
    const place = pages && t('fm.viewer.page', { cur: pages.currentPage(), total: pages.pageCount() });
    render(
      ctx.barLeft,
      html`
        ${
          pages &&
          html`
            ${iconButton('zoom-out', t('fm.viewer.zoomOut'), html`data-zoom="-1" data-steps`, SMALL)}
            <span class="fv-bar-text">${zoom}</span>
            ${iconButton('zoom-in', t('fm.viewer.zoomIn'), html`data-zoom="1" data-steps`, SMALL)}
            <button class="button small" data-zoom="0" title="${t('fm.dx.fit')}">${t('fm.dx.fit')}</button>
            <span class="fv-bar-text">${place}</span>`
        }
        ${iconButton('external-link', t('fm.edit.openExternal'), html`data-open-external`, SMALL)}`,
    );
  }
  on(ctx.barLeft, 'click', {
    '[data-zoom="1"]': () => pages?.zoomIn(),
    '[data-zoom="-1"]': () => pages?.zoomOut(),
    '[data-zoom="0"]': () => pages?.setZoom('fit'),
  });

  /** Makes room for another view; answers whether that one is still wanted. */
  function begin(): () => boolean {
    const own = ++newest;
    readPlace();
    pages?.destroy();
    editor?.destroy();
    pages = editor = null;
    drawBar();
    return () => own === newest && !ctx.stale();
  }

  async function showPages() {
    const isWanted = begin();
    const host = document.createElement('div');
    host.className = 'dxr-host';
    render(host, loadingSign(t('fm.dx.loading')));
    ctx.body.replaceChildren(host);
    const showPlain = async (error: unknown) => {
      if (!isWanted()) return;
      console.warn('[FileViewer] docx layout', error);
      if (error instanceof ZipError) throw error; // no other way of reading it would do better
      const { renderPlain } = await import('./fallback.ts');
      const frame = await renderPlain(source, ctx.file.name);
      if (!isWanted()) return;
      begin();
      showWithNote(ctx.body, t('fm.dx.fallback'), frame);
    };
    try {
      const { renderPages } = await import('./pages.ts');
      if (!isWanted()) return;
      const shown = await renderPages(host, source, {
        title: ctx.file.name,
        place,
        onChange: () => pages && drawBar(),
        onFailure: error => {
          showPlain(error).catch(() => ctx.notice('error', ctx.errText({ error: 'tooBig' })));
        },
      });
      if (!isWanted()) return shown.destroy();
      pages = shown;
      host.querySelector('.fv-loading')?.remove();
      // Whoever has ended editing reads on.
      if (document.activeElement === ctx.body) ctx.body.closest<HTMLElement>('.fv-root')!.focus();
      drawBar();
    } catch (error) {
      await showPlain(error);
    }
  }

  function showEditor() {
    begin();
    edited = { source, opened };
    const { edited: before = { para: place.para } } = place;
    editor = createParaEditor(opened!.analysis.paragraphs, ctx.setDirty, before);
    showWithNote(ctx.body, t('fm.edit.docxNote'), editor.el);
  }

  function setEditing(on: boolean) {
    const reason = readOnly();
    if (on && reason) ctx.refuseEditing(t(REASONS[reason]));
    if (on && !reason) {
      if (!editor) showEditor();
    } else if (editor)
      showPages().catch(error => {
        ctx.body.replaceChildren();
        ctx.notice('error', ctx.errText(unreadable(error, 'docx')));
      });
  }

  if (ctx.isEditing()) await open();
  if (ctx.isEditing() && !readOnly()) showEditor();
  else {
    await showPages().catch(error => {
      throw unreadable(error, 'docx');
    });
    if (!opened && !ctx.stale()) await open();
    if (ctx.isEditing() && !ctx.stale()) setEditing(true);
  }
  if (ctx.stale()) {
    begin();
    return undefined;
  }

  let written: Awaited<ReturnType<typeof saveDocx>>;
  return {
    get readOnly() {
      return readOnly() !== null;
    },
    get isCaretLost() {
      return !!editor?.isCaretLost;
    },
    warnKey: 'fm.edit.docxWarn',
    setEditing,
    isDirty: () => !!editor?.isDirty(),
    place: readPlace,
    async payload() {
      if (!editor) throw new Error('not editing');
      editor.beginWrite();
      try {
        written = await saveDocx(edited.source, editor.editItems(), {
          known: edited.opened,
          validateXml: checkXml,
        });
        return written.bytes;
      } catch (error) {
        console.warn('[FileViewer] docx save verify', error);
        const msg = error instanceof Error ? error.message : '';
        throw { fvMessage: t('fm.edit.docxVerifyFail', { msg }) };
      }
    },
    committed() {
      editor?.endWrite();
      ({ bytes: source, opened } = written);
    },
    destroy() {
      newest++;
      pages?.destroy();
      editor?.destroy();
    },
  };
}
