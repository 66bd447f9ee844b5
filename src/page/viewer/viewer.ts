/** Shows and edits one file, wherever it lies: its host gives functions to read and write it. */
import './grid/grid.css';
import './viewer.css';
import type { FmResult } from '../../shared/bridge/library.ts';
import { decodeText, isForeign } from '../../shared/encoding.ts';
import { formatOf } from '../../shared/file-formats.ts';
import { everyFrame } from '../ui/on.ts';
import { t } from '../ui/texts.ts';
import type { FormatHandle, ViewerHandle, ViewerOptions } from './contract.ts';
import { createConversion, engines } from './conversion.ts';
import { hintAtEditing } from './edit-hint.ts';
import { hintAtFilling } from './fill-hint.ts';
import { type BytesView, buildBytes, canEdit, canView, editAs, fetchBuilder, isTooBig } from './formats.ts';
import { createFrame } from './frame.ts';
import { createSaving } from './saving.ts';
import { buildText } from './text/text.ts';

/** Settles when the file is shown, or a card that says why it isn't. */
async function render(container: HTMLElement, options: ViewerOptions): Promise<ViewerHandle> {
  if (!container) throw new Error('FileViewer.render: container required');
  const frame = createFrame(container, options);
  const { root, ext } = frame;
  const { api } = options;
  const { view, becomes, written } = formatOf(ext) ?? {};
  const { setupLegacy, beginEdit } = createConversion(frame, load);
  const tellContent = hintAtFilling(frame);
  const { save, whenSaved, warning, checkExternal } = createSaving(frame, load, tellContent);

  async function load() {
    const ctx = frame.begin();
    const { file } = frame;
    try {
      if (!view || (view === 'docText' && !api.readDocText)) {
        if (becomes) offerConversion('legacy');
        else frame.showCard('unsupported');
      } else if (isTooBig(ext, file.size)) frame.showCard('tooBig');
      else if (view === 'docText') await loadDocText();
      else if (view === 'text') await loadText();
      else await loadBytes(view);
    } catch (failure) {
      if (!ctx.stale()) frame.showError(failure);
    }

    /** Nothing where a card says why. */
    async function read<T extends { mtimeMs: number }>(
      reading: Promise<FmResult<T>>,
    ): Promise<T | undefined> {
      const result = await reading;
      if (ctx.stale()) return;
      if (!result.ok)
        return void (result.error === 'tooBig' ? frame.showCard('tooBig') : frame.showError(result));
      frame.mtimeMs = result.mtimeMs;
      return result;
    }

    /** Of a text in another encoding the adapter gives only the letters that it knows. */
    async function loadText() {
      const found = await read(api.readText(file.path));
      if (!found) return;
      const readOnly = isForeign(found.text);
      const bytes = readOnly ? await api.readBinary(file.path).catch(() => null) : null;
      const content = bytes?.ok ? decodeText(bytes.data) : found.text;
      if (!ctx.stale()) show(await buildText(ctx, content, ext, { readOnly, isWritten: !!api.writeText }));
    }

    async function loadBytes(view: BytesView) {
      fetchBuilder(view);
      const found = await read(api.readBinary(file.path));
      if (!found) return;
      void tellContent(found.data);
      try {
        const shown = await buildBytes(ctx, view, found.data, ext);
        show(shown);
        if (shown?.isWhole) return;
      } catch (error) {
        if (ctx.stale() || !becomes) throw error;
        console.warn('[FileViewer] legacy sheet', error);
        return offerConversion('legacyFail');
      }
      if (becomes && !ctx.stale()) void setupLegacy(ctx);
    }

    async function loadDocText() {
      const [result, { buildDocText }] = await Promise.all([
        api.readDocText!(file.path),
        import('./docx/doc-text.ts'),
      ]);
      if (ctx.stale()) return;
      if (result.ok) {
        frame.mtimeMs = result.mtimeMs;
        show(buildDocText(ctx, result, api));
        void setupLegacy(ctx);
      } else if (result.error === 'tooBig') frame.showCard('tooBig');
      else if (result.code === 'protected') frame.showError({ fvMessage: t('fm.convert.err.protected') });
      else if (result.error === 'invalid')
        offerConversion('legacy'); // such as rich text
      else frame.showError(result);
    }

    function show(view: FormatHandle | undefined) {
      if (ctx.stale()) view?.destroy?.();
      else if (view) frame.show(view);
    }
    function offerConversion(card: 'legacy' | 'legacyFail') {
      frame.showCard(card);
      void setupLegacy(ctx, card === 'legacy');
    }
  }

  root.addEventListener('keydown', event => {
    if (!isSaveKey(event)) return;
    void save();
    event.preventDefault();
    event.stopPropagation();
  });
  /** An open cell counts from its first letter on, until it's given up. */
  const tellEdits = everyFrame(() => {
    if (frame.view?.isDirty && !frame.view.readOnly) frame.ctx.setDirty(frame.view.isDirty());
  });
  root.addEventListener('input', tellEdits);
  root.addEventListener('keydown', event => event.key === 'Escape' && tellEdits(), true);
  const removeHint = hintAtEditing(frame);
  const onFocus = () => void checkExternal();
  addEventListener('focus', onFocus);

  await load();
  return {
    save,
    whenSaved,
    warning,
    isDirty: frame.hasEdits,
    reload: load,
    checkChanged: () => checkExternal({ isKnown: true }),
    moveTo(file) {
      frame.file = file;
    },
    destroy() {
      removeEventListener('focus', onFocus);
      frame.destroy();
    },
    place: () => frame.view?.place?.(),
    goTo: place => frame.view?.goTo?.(place),
    setEditing(on) {
      removeHint();
      frame.editing = on && (!!written || view === 'docText'); // an old text is saved as a new one
      frame.view?.setEditing?.(frame.editing);
    },
    isEditing: () => frame.editing && !frame.view?.readOnly,
    beginEdit,
  };
}

const isSaveKey = (event: KeyboardEvent) =>
  event.key.toLowerCase() === 's' && (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey;

export const FileViewer = { render, canView, canEdit, editAs, engines };
