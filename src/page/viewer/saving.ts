import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import type { FormatHandle, SaveWarning } from './contract.ts';
import type { Frame } from './frame.ts';

const SAVED_SHOWN_MS = 2500;
const CHECK_EVERY_MS = 1000;

/** Warnings that were answered with yes since the page was loaded: the text's key, "|" and the file's path. */
const accepted = new Set<string>();

/** Writes the edits of a view, and never over a file that changed elsewhere without asking. */
export function createSaving(
  frame: Frame,
  load: () => Promise<void>,
  tellContent: (written: Uint8Array) => unknown,
) {
  const { banners, options } = frame;
  let saving: Promise<boolean> | null = null;

  /**
   * Answers whether something was written. A call while a save is at work gets that one's answer, unless there is newer text
   * to be saved by then.
   */
  function save(): Promise<boolean> {
    if (saving && frame.isWriting) return saving.then(done => (done && frame.hasEdits() ? save() : done));
    if (saving !== null) banners.reachQuestion();
    return saving ?? begin(saveNow);
  }

  function begin(work: () => Promise<boolean>): Promise<boolean> {
    saving = work().finally(() => {
      saving = null;
    });
    return saving;
  }

  /** Settles when all that was asked for is saved, or when the user is asked something. */
  async function whenSaved(): Promise<void> {
    if (saving === null) return;
    const done = saving.then(() => {}); // a save that was asked for meanwhile begins before this settles
    await Promise.race([done.then(whenSaved), banners.asked()]);
  }

  async function saveNow(): Promise<boolean> {
    const { view } = frame;
    if (!view || view.readOnly || !(view.payload || view.createNew)) return false;
    view.settle?.();
    if (!frame.hasEdits()) return false;
    const { ctx } = frame;
    const isCurrent = () => !ctx.stale();
    if (!(await mayLoseFormatting()) || !isCurrent()) return false;

    frame.forgetFailure();
    try {
      return await (view.createNew ? writeNew : write)(view, isCurrent);
    } catch (failure) {
      return isCurrent() && refused(failure);
    }
  }

  /** Nothing is saved while a question waits for its answer. */
  async function saying<T>(work: () => Promise<T>): Promise<T> {
    frame.isWriting = true;
    const unsay = frame.say(t('fm.edit.saving'));
    try {
      return await work();
    } finally {
      frame.isWriting = false;
      unsay();
    }
  }

  function warning(): SaveWarning | undefined {
    const { warnKey, warnConfirm = 'fm.edit.xlsxWarnConfirm' } = frame.view ?? {};
    const mark = `${warnKey}|${frame.file.path}`;
    if (!warnKey || accepted.has(mark)) return;
    const text = t(warnKey);
    return {
      text,
      act: t(warnConfirm),
      accept() {
        accepted.add(mark);
        banners.answer(text, 'save');
      },
    };
  }

  /** Formats that may suffer ask before the first save of a file. */
  async function mayLoseFormatting(): Promise<boolean> {
    const warned = warning();
    if (!warned) return true;
    const answer = await banners.ask(warned.text, [
      { value: 'save', label: warned.act, primary: true },
      { value: 'close', label: t('fm.action.close') },
    ]);
    if (answer === 'save') warned.accept();
    return answer === 'save';
  }

  async function write(view: FormatHandle, isCurrent: () => boolean): Promise<boolean> {
    let expected: number | null = frame.mtimeMs;
    while (isCurrent()) {
      // While a question was open, somebody may have typed on, or moved the file.
      view.settle?.();
      const { path } = frame.file;
      const result = await saying(() => writeOver(path, expected, view, isCurrent));
      if (!isCurrent()) return false;
      if (result?.ok) {
        tellSaved(view);
        return true;
      }
      if (result?.error === 'notFound' && expected !== null) {
        if (!(await mayWriteAnew())) return false;
        if (path === frame.file.path) expected = null;
      } else if (result?.error === 'conflict') {
        if (!(await mayOverwrite(isCurrent))) return false;
        const found = await options.api.stat?.(frame.file.path);
        if (!isCurrent()) return false;
        if (!found?.ok) return refused(found);
        expected = found.mtimeMs;
      } else return refused(result ?? { error: 'denied' });
    }
    return false;
  }

  /** Writes what the view holds, if the file is still that of the expected time; null for one that is gone. */
  async function writeOver(
    path: string,
    expected: number | null,
    view: FormatHandle,
    isCurrent: () => boolean,
  ) {
    const payload = await view.payload!();
    const written = await (typeof payload === 'string'
      ? options.api.writeText?.(path, payload, expected)
      : options.api.writeBinary?.(path, payload, expected));
    if (!written?.ok || !isCurrent()) return written;
    frame.mtimeMs = written.mtimeMs;
    if (typeof payload !== 'string') void tellContent(payload);
    await view.committed?.(payload);
    return written;
  }

  function refused(failure: unknown): false {
    frame.tellFailure(failure);
    return false;
  }

  function tellSaved(view: FormatHandle) {
    frame.setDirty(!!view.isDirty?.());
    setTimeout(frame.say(t('fm.action.saved')), SAVED_SHOWN_MS);
    frame.tellHost('onSaved', frame.mtimeMs);
    // A host takes a saved file for one without edits, but somebody may have typed during the write.
    if (frame.dirty) frame.tellHost('onDirty', true);
  }

  async function writeNew(view: FormatHandle, isCurrent: () => boolean): Promise<boolean> {
    const result = await saying(() => view.createNew!());
    if (!isCurrent()) return false;
    if (!result.ok) return refused(result);
    const { file } = result;
    void view.committed?.();
    frame.setDirty(!!view.isDirty?.());
    frame.tellNew(file, t('fm.doc.created', { name: file.name }), t('fm.doc.openNew'));
    frame.tellHost('onCreated', file);
    return true;
  }

  /** Somebody has renamed, moved or deleted the file; what was typed is nowhere else. */
  const mayWriteAnew = async () =>
    (await banners.ask(t('fm.edit.gone'), [
      { value: 'save', label: t('fm.edit.saveAnew'), primary: true },
    ])) === 'save';

  function tellLostCaret(): boolean {
    const isLost = !!frame.view?.isCaretLost;
    if (isLost) appToast(t('fm.edit.caretLost'));
    return isLost;
  }

  /** Somebody else has changed the file: their text is read anew, or the user's own is written over it. */
  async function mayOverwrite(isCurrent: () => boolean): Promise<boolean> {
    const answer = await banners.ask(
      t('fm.edit.conflict'),
      [
        { value: 'reload', label: t('fm.edit.reload') },
        { value: 'overwrite', label: t('fm.edit.overwrite'), primary: true },
      ],
      t('fm.edit.backupNote'),
    );
    if (!isCurrent()) return false;
    if (answer === 'reload') {
      await load();
      tellLostCaret();
    }
    return answer === 'overwrite';
  }

  let checking = false;
  let lastCheck = -Infinity;

  /**
   * Whoever comes back to the window may have changed the file meanwhile. A card is only looked after when the host knows
   * of a change: the file may have been opened before it was copied to its end.
   */
  async function checkExternal({ isKnown = false } = {}) {
    const now = performance.now();
    if (!(frame.view || isKnown) || saving || checking || !options.api.stat) return;
    if (!isKnown && now - lastCheck < CHECK_EVERY_MS) return;
    lastCheck = now;
    checking = true;
    try {
      const { ctx, mtimeMs } = frame;
      const isCurrent = () => !ctx.stale();
      const found = await options.api.stat(frame.file.path);
      // After a save of our own meanwhile the answer is an old one.
      if (!isCurrent() || saving || frame.mtimeMs !== mtimeMs) return;
      if (!found.ok || found.mtimeMs === mtimeMs) return;
      if (!frame.hasEdits()) {
        frame.file = { ...frame.file, size: found.size, mtimeMs: found.mtimeMs };
        await load();
        // A banner would push away the cell that somebody aims at. Behind another screen nobody knows which file is meant.
        if (frame.root.checkVisibility() && !tellLostCaret()) appToast(t('fm.edit.externalChanged'));
        return;
      }
      // Only its answer lets anything be saved, so whoever saves meanwhile is led to this question, and to no other one.
      await begin(async () => {
        if (!(await mayOverwrite(isCurrent))) return false;
        frame.mtimeMs = found.mtimeMs;
        return saveNow();
      });
    } catch (error) {
      console.warn('[FileViewer] stat', error);
    } finally {
      checking = false;
    }
  }

  return { save, whenSaved, warning, checkExternal };
}
