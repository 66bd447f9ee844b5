import * as pdfjs from 'pdfjs-dist';
import { html } from '../ui/html.ts';
import { iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import type { FormatCtx, FormatHandle } from './contract.ts';

/** Where the build puts what the renderer loads by itself. */
const FOLDER = '/pdf';
const OPENING_LIMIT_MS = 30_000;

const FIT_MIN = 0.1;
const FIT_MAX = 4;
const ZOOM_MIN = 0.25;
const ZOOM_MAX = 5;
const ZOOM_STEP = 1.25;
const MARGIN = 32;
const MIN_WIDTH = 100;
/** The canvas stays within this; a page that needs more is drawn more coarsely. */
const MAX_PIXELS = 16 * 1024 ** 2;
const MIN_RATIO = 0.5;
/** Pictures beyond this are left out; they would take gigabytes. */
const MAX_PICTURE = 128 * 1024 ** 2;
const DRAWN_UNSEEN_MS = 300;
const RESIZE_WAIT_MS = 120;
const RESIZE_FROM = 4;

const within = (least: number, value: number, most: number) => Math.max(least, Math.min(most, value));
/** What an ending document still complains of is no longer of interest. */
const ignore = () => {};
const SMALL = { size: 18 as const };

/** Each document is parsed in a worker of its own, which ends with it. */
async function openPdf(data: Uint8Array) {
  const port = new Worker(`${FOLDER}/pdf.worker.min.mjs`, { type: 'module' });
  const task = pdfjs.getDocument({
    data,
    worker: pdfjs.PDFWorker.create({ port }),
    isEvalSupported: false,
    enableXfa: false,
    maxImageSize: MAX_PICTURE,
    cMapUrl: `${FOLDER}/cmaps/`,
    cMapPacked: true,
    standardFontDataUrl: `${FOLDER}/standard_fonts/`,
    wasmUrl: `${FOLDER}/wasm/`,
    iccUrl: `${FOLDER}/iccs/`,
    useSystemFonts: true,
  });
  const close = () => {
    task.destroy().catch(ignore);
    port.terminate();
  };
  let limit: ReturnType<typeof setTimeout>;
  const failed = new Promise<never>((_, reject) => {
    port.addEventListener('error', event => reject(new Error(event.message)));
    limit = setTimeout(() => reject(new Error('timeout')), OPENING_LIMIT_MS);
  });
  try {
    return { pdf: await Promise.race([task.promise, failed]), close };
  } catch (error) {
    close();
    throw error;
  } finally {
    clearTimeout(limit!);
  }
}

/** Otherwise its memory would stay for a while. */
function free(canvas: HTMLCanvasElement) {
  canvas.width = canvas.height = 0;
}

/** The renderer explains itself in English. */
function explained(error: unknown) {
  console.warn('[FileViewer] pdf', error);
  const isLocked = error instanceof Error && error.name === 'PasswordException';
  return { fvMessage: isLocked ? t('fm.convert.err.protected') : t('fm.viewer.legacyFail', { ext: 'pdf' }) };
}

/** One page at a time, as wide as the view until the user zooms. */
export async function buildPdf(ctx: FormatCtx, data: Uint8Array): Promise<FormatHandle | undefined> {
  const { pdf, close } = await openPdf(data).catch(error => {
    throw explained(error);
  });
  if (ctx.stale()) {
    close();
    return;
  }
  const total = pdf.numPages;
  let page = 1;
  let zoom: number | 'fit' = 'fit';
  let scale = 1;
  let lastWidth = 0;
  /** The number of the newest drawing; an older one stops where it is. */
  let newest = 0;
  let task: pdfjs.RenderTask | null = null;

  const view = document.createElement('div');
  view.className = 'fv-pdf';
  view.tabIndex = 0;
  let canvas = document.createElement('canvas');
  view.append(canvas);
  ctx.body.replaceChildren(view);

  function drawBar() {
    const disabled = (is: boolean) => (is ? html`disabled` : html``);
    render(
      ctx.barLeft,
      html`
        ${iconButton('chevron-left', t('fm.viewer.prevPage'), html`data-go="-1" ${disabled(page <= 1)}`, SMALL)}
        <span class="fv-bar-text">${t('fm.viewer.page', { cur: page, total })}</span>
        ${iconButton('chevron-right', t('fm.viewer.nextPage'), html`data-go="1" ${disabled(page >= total)}`, SMALL)}
        ${iconButton('zoom-out', t('fm.viewer.zoomOut'), html`data-zoom="-1"`, SMALL)}
        <span class="fv-bar-text">${Math.round(scale * 100)}%</span>
        ${iconButton('zoom-in', t('fm.viewer.zoomIn'), html`data-zoom="1"`, SMALL)}`,
    );
  }

  /** The page before stays until the new one is drawn, or takes long. */
  async function draw() {
    const own = ++newest;
    const isOld = () => own !== newest || ctx.stale();
    task?.cancel();
    const next = document.createElement('canvas');
    const show = () => {
      if (isOld() || canvas === next) return;
      canvas.replaceWith(next);
      free(canvas);
      canvas = next;
    };
    let late: ReturnType<typeof setTimeout> | undefined;
    try {
      const shown = await pdf.getPage(page);
      if (isOld()) return;
      const viewport = layOut(next, shown);
      drawBar();
      const ratio = next.width / viewport.width;
      const rendering = shown.render({ canvas: next, viewport, transform: [ratio, 0, 0, ratio, 0, 0] });
      task = rendering;
      late = setTimeout(show, DRAWN_UNSEEN_MS);
      await rendering.promise.finally(() => shown.cleanup());
      show();
    } catch (error) {
      if (error instanceof pdfjs.RenderingCancelledException) return;
      if (!isOld()) ctx.notice('error', ctx.errText(explained(error)));
    } finally {
      clearTimeout(late);
      if (canvas !== next) free(next);
    }
  }

  /** Gives a canvas the size that the page has now. */
  function layOut(canvas: HTMLCanvasElement, shown: pdfjs.PDFPageProxy): pdfjs.PageViewport {
    lastWidth = view.clientWidth;
    const room = Math.max(MIN_WIDTH, lastWidth - MARGIN);
    scale = zoom === 'fit' ? within(FIT_MIN, room / shown.getViewport({ scale: 1 }).width, FIT_MAX) : zoom;
    const viewport = shown.getViewport({ scale });
    const { width, height } = viewport;
    const finest = Math.max(MIN_RATIO, Math.sqrt(MAX_PIXELS / (width * height)));
    const ratio = Math.min(devicePixelRatio || 1, finest);
    canvas.width = Math.floor(width * ratio);
    canvas.height = Math.floor(height * ratio);
    canvas.style.width = `${Math.floor(width)}px`;
    canvas.style.height = `${Math.floor(height)}px`;
    return viewport;
  }

  function goTo(wanted: number) {
    const next = within(1, wanted, total);
    if (next === page) return;
    page = next;
    view.scrollTop = 0;
    void draw();
  }
  function zoomTo(wanted: typeof zoom) {
    zoom = wanted === 'fit' ? wanted : within(ZOOM_MIN, wanted, ZOOM_MAX);
    void draw();
  }
  const zoomIn = () => zoomTo(scale * ZOOM_STEP);
  const zoomOut = () => zoomTo(scale / ZOOM_STEP);

  const zoomKeys: Record<string, () => void> = {
    '+': zoomIn,
    '=': zoomIn,
    '-': zoomOut,
    '0': () => zoomTo('fit'),
  };
  const isAtTop = () => view.scrollTop <= 2;
  const isAtEnd = () => view.scrollTop + view.clientHeight >= view.scrollHeight - 2;
  const pageKeys: Record<string, () => void> = {
    ArrowRight: () => goTo(page + 1),
    ArrowLeft: () => goTo(page - 1),
    Home: () => goTo(1),
    End: () => goTo(total),
  };
  function actionOf(event: KeyboardEvent): (() => void) | undefined {
    if (event.altKey) return;
    if (event.ctrlKey || event.metaKey) return zoomKeys[event.key];
    if (event.key === 'PageDown') return isAtEnd() ? pageKeys.ArrowRight : undefined;
    if (event.key === 'PageUp') return isAtTop() ? pageKeys.ArrowLeft : undefined;
    return pageKeys[event.key];
  }
  view.addEventListener('keydown', event => {
    const act = actionOf(event);
    if (!act) return; // the browser scrolls
    event.preventDefault();
    act();
  });
  on(ctx.barLeft, 'click', {
    '[data-go]': button => goTo(page + Number(button.dataset.go)),
    '[data-zoom="1"]': zoomIn,
    '[data-zoom="-1"]': zoomOut,
  });

  let wait: ReturnType<typeof setTimeout>;
  const resized = new ResizeObserver(() => {
    if (zoom !== 'fit' || Math.abs(view.clientWidth - lastWidth) < RESIZE_FROM) return;
    clearTimeout(wait);
    wait = setTimeout(draw, RESIZE_WAIT_MS);
  });
  function destroy() {
    newest++;
    clearTimeout(wait);
    resized.disconnect();
    task?.cancel();
    close();
    free(canvas);
  }

  await draw();
  if (ctx.stale()) {
    destroy();
    return;
  }
  resized.observe(view);
  return { readOnly: true, isDirty: () => false, destroy };
}
