import type { ConvEngine, ConvEngineReport, ConvProgress, FmFailure } from '../../shared/bridge/library.ts';
import { formatOf } from '../../shared/file-formats.ts';
import { answered } from '../ui/answered.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import type { FormatCtx, ViewerApi } from './contract.ts';
import { buildBytes, editAs } from './formats.ts';
import type { Frame } from './frame.ts';
import { conversionText } from './refusals.ts';

const ENGINES_KEPT_MS = 60_000;
const WARNING_SHOWN_MS = 4000;

/** The newest answer, shared by the whole page; a failure is remembered just as long. */
let newest:
  | { at: number; convert: ViewerApi['convert']; report: Promise<ConvEngineReport | null> }
  | undefined;

/** The programs that can convert old formats; null where there is no such service. */
export function engines({ convert }: ViewerApi, refresh = false): Promise<ConvEngineReport | null> {
  if (!convert) return Promise.resolve(null);
  const isFresh = newest?.convert === convert && performance.now() - newest.at < ENGINES_KEPT_MS;
  if (!isFresh || refresh)
    newest = { at: performance.now(), convert, report: convert.engines(refresh).catch(() => null) };
  return newest!.report;
}

const newJobId = () => `fv${Date.now().toString(36)}${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;

/** Old office files: shown with all their formatting once they are converted, and edited as a converted copy. */
export function createConversion(frame: Frame, load: () => Promise<void>) {
  const { banners, options, ext } = frame;
  const { convert } = options.api;
  const target = formatOf(ext)?.becomes;
  let engine: ConvEngine | undefined;
  let isBusy = false;
  /** The user chose the quick view; it stays for as long as the frame lives. */
  let preferBasic = false;
  /** What a conversion makes of the file can't be shown. */
  let isUseless = false;

  async function findEngine() {
    const report = await engines(options.api);
    engine = report?.engines.find(({ id }) => id === report.byTarget[target!]);
    return report;
  }

  /** Says below the toolbar what can convert the shown file. A result that is already there is shown at once. */
  async function setupLegacy(ctx: FormatCtx, isOnlyView = false) {
    if (!convert || !target) return;
    if (!(await findEngine()) || ctx.stale()) return;
    const title = t('fm.convert.privacy');
    if (!engine) {
      banners.note('info', t('fm.convert.engineNone'), { sub: t('fm.convert.engineHint'), title });
      return;
    }
    banners.note('refresh-cw', t('fm.convert.engineUsing', { name: engine.label }), { title });
    if (isOnlyView && !isUseless) frame.showCard('convertible');
    frame.root.querySelector('[data-advice]')?.remove(); // to install such a program
    frame.addButton(
      html`<button class="button small solid">${icon('eye', 16)}${t('fm.convert.fullView')}</button>`,
      () => showFull(ctx),
    );
    if (preferBasic) return;
    const cached = await answered(convert.preview(frame.file.path, undefined, { cacheOnly: true }));
    if (cached.ok && !ctx.stale()) await showFull(ctx, cached);
  }

  /** One job at a time, with its progress shown. Null when another one is at work. */
  async function runJob<T>(start: (jobId: string) => Promise<T>) {
    if (isBusy) return null;
    isBusy = true;
    const jobId = newJobId();
    const close = progressBanner(jobId);
    try {
      return await answered(start(jobId));
    } finally {
      close();
      isBusy = false;
    }
  }

  async function showFull(ctx: FormatCtx, finished?: { token: string; engine?: string }) {
    if (!convert || !target || ctx.stale() || isBusy) return;
    if (frame.hasEdits()) {
      banners.notice('warn', t('fm.edit.unsavedConfirm'), WARNING_SHOWN_MS);
      return;
    }
    let preview = finished;
    if (!preview) {
      const result = await runJob(jobId => convert.preview(frame.file.path, jobId));
      if (!result || ctx.stale()) return;
      if (!result.ok) return tellFailure(result);
      preview = result;
    }
    const content = await answered(convert.read(preview.token));
    convert.close(preview.token).catch(() => {}); // the service drops it by itself after a while
    if (ctx.stale()) return;
    if (!content.ok) return tellFailure(content);
    // Somebody may have gone on typing while the file was converted.
    if (frame.hasEdits()) return;
    await showConverted(content.data, preview.engine);
  }

  async function showConverted(data: Uint8Array, engineId: string | undefined) {
    const ctx = frame.begin({ viewOnly: true });
    try {
      const view = await buildBytes(ctx, target!, data, target!);
      if (ctx.stale()) return void view?.destroy?.();
      if (!view) throw new Error(`no view of .${target}`);
      frame.show({ readOnly: true, place: () => view.place?.() ?? {}, destroy: () => view.destroy?.() });
    } catch (error) {
      if (ctx.stale()) return;
      console.warn('[FileViewer]', error);
      preferBasic = true; // or the same result would be tried again
      isUseless = true;
      await load();
      banners.notice('error', t('fm.convert.err.generic'));
      return;
    }
    const name = engine?.label ?? (engineId === 'libreoffice' ? 'LibreOffice' : 'Microsoft Office');
    banners.note('eye', t('fm.convert.fullNote', { ext, name }));
    frame.addButton(
      html`<button class="button small">${icon('file-text', 16)}${t('fm.convert.basicView')}</button>`,
      () => {
        preferBasic = true;
        return load();
      },
    );
  }

  function tellFailure(failure: Partial<FmFailure>) {
    if (failure.code !== 'cancelled') banners.notice('error', conversionText(failure));
  }

  /** Answers how to take it away again. */
  function progressBanner(jobId: string): () => void {
    const began = performance.now();
    let phase: ConvProgress['phase'] = 'queued';
    const banner = banners.post(
      'info',
      'status',
      html`<span class="spinner"></span><span class="fv-banner-text"></span><progress class="progress fv-converting"></progress>
        <button class="button small">${icon('x', 16)}${t('fm.convert.cancel')}</button>`,
    );
    const text = banner.querySelector<HTMLElement>('.fv-banner-text')!;
    const show = () => {
      const sec = Math.round((performance.now() - began) / 1000);
      const running = () => t('fm.convert.running', { name: engine?.label ?? '', sec });
      render(text, html`${phase === 'queued' ? t('fm.convert.queued') : running()}`);
    };
    show();
    on(banner, 'click', { button: () => void convert!.cancel(jobId).catch(() => {}) }); // the job's own answer ends the banner
    const clock = setInterval(show, 1000);
    const unsubscribe = convert!.onProgress(progress => {
      if (progress.jobId !== jobId) return;
      phase = progress.phase;
      show();
    });
    return () => {
      clearInterval(clock);
      unsubscribe();
      banner.remove();
    };
  }

  /** To be asked before editing is switched on. Old files aren't edited: a converted copy is made and opened. */
  async function beginEdit(): Promise<'inplace' | 'handled' | 'none'> {
    if (!editAs(frame.file)) return 'inplace';
    const { ctx } = frame;
    await findEngine();
    if (ctx.stale()) return 'none';
    if (engine) return convertSave({});
    if (ext === 'doc') return 'inplace';
    if (!convert || editAs(frame.file) === 'docx') {
      banners.notice('error', `${t('fm.convert.err.noEngine')} ${t('fm.convert.engineHint')}`);
      return 'none';
    }
    const answer = await banners.ask(t('fm.convert.basicWarn', { ext: target }), [
      { value: 'create', label: t('fm.convert.basicConfirm', { ext: target }), primary: true },
      { value: 'close', label: t('fm.action.close') },
    ]);
    if (answer !== 'create' || ctx.stale()) return 'none';
    return convertSave({ allowBasic: true });
  }

  async function convertSave(how: { allowBasic?: boolean }): Promise<'handled' | 'none'> {
    const { ctx } = frame;
    const result = await runJob(jobId => convert!.save(frame.file.path, jobId, how));
    if (!result || ctx.stale()) return 'none';
    if (!result.ok) {
      tellFailure(result);
      return 'none';
    }
    const { file } = result;
    frame.tellHost('onCreated', file);
    if (options.onConverted) frame.tellHost('onConverted', file);
    else frame.tellNew(file, t('fm.convert.done', { name: file.name }), t('fm.convert.openNew'));
    return 'handled';
  }

  return { setupLegacy, beginEdit };
}
