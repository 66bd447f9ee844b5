/** Shows the pages of a DOCX file: they scroll, zoom and tell which one is read. */
import './pages.css';
import { firstWhere } from '../../../shared/sorted.ts';
import { MIB } from '../../../shared/units.ts';
import { html } from '../../ui/html.ts';
import { inTime } from '../../ui/in-time.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { append } from '../../ui/render.ts';
import type { Place } from '../contract.ts';
import { scrollBack, scrolled } from '../scroll-back.ts';
import { layOut, type Pages } from './layout/layout.ts';

export type PagesView = Awaited<ReturnType<typeof renderPages>>;
interface Options {
  title?: string;
  /** Where the document was read last. */
  place?: Place;
  /** Another page is read, there are more of them, or they have another size. */
  onChange?(): void;
  /** The rest of a long document couldn't be laid out. */
  onFailure?(error: unknown): void;
}

const SMALLEST = 0.25;
const LARGEST = 4;
const STEPS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4];
const WHEEL = 1.1;
const MAX_BYTES = 25 * MIB;
const LAYOUT_MS = 30_000;
const LOAD_MS = 8000;

/** Rejects when the file can't be laid out; the container is as it was then. Long documents go on growing afterwards. */
export async function renderPages(container: HTMLElement, bytes: Uint8Array, options: Options = {}) {
  if (!bytes.length) throw new Error('empty');
  if (bytes.length > MAX_BYTES) throw new Error('too large');
  const runs = layOut(bytes);
  const first = await inTime(LAYOUT_MS, runs.next()).catch(error => {
    void runs.return(undefined);
    throw error;
  });
  if (!first.value) throw new Error('no pages');
  const view = createView(container, options);
  await view.add(first.value);
  view.show();
  return {
    ...view.handle,
    /** Settles when the last page is there, or nobody waits for it any more. */
    whole: view.addAll(runs),
  };
}

/** Settles when the frame shows the document, doesn't say so for too long, or is gone. */
function load(frame: HTMLIFrameElement, markup: Blob, gone: AbortSignal): Promise<void> {
  const address = URL.createObjectURL(markup);
  const loaded = new Promise<void>(resolve => {
    frame.addEventListener('load', () => resolve(), { once: true });
    gone.addEventListener('abort', () => resolve());
    setTimeout(resolve, LOAD_MS);
  });
  frame.src = address;
  return loaded.finally(() => URL.revokeObjectURL(address));
}

function createView(container: HTMLElement, { title = 'docx', place, onChange, onFailure }: Options) {
  const el = document.createElement('div');
  el.className = 'dxr-scroll';
  el.tabIndex = 0;
  const sizer = document.createElement('div');
  sizer.className = 'dxr-sizer';
  const sheets = document.createElement('div');
  sheets.className = 'dxr-sheets';
  sizer.append(sheets);
  el.append(sizer);
  container.append(el);

  const pages = {
    width: 0,
    height: 0,
    tops: [] as number[],
    paras: [] as Pages['paras'],
    places: new Map<string, number>(),
  };
  let zoom = 1;
  let isFit = true;
  /** Counted from 1. */
  let page = 1;
  const gone = new AbortController();
  const { signal } = gone;

  const bounded = (value: number) => Math.min(LARGEST, Math.max(SMALLEST, value || 1));
  /** Out of sight the view has no width. */
  const fitZoom = () =>
    el.clientWidth ? bounded(Math.min(1, Math.max(120, el.clientWidth - 2) / pages.width)) : zoom;

  /** Where one reads. */
  const readLine = () => (el.scrollTop + Math.min(el.clientHeight * 0.35, 240)) / zoom;
  function readPage(): number {
    const line = readLine();
    return Math.max(
      1,
      firstWhere(pages.tops.length, i => pages.tops[i]! > line + 1),
    );
  }
  function updatePage() {
    const before = page;
    page = readPage();
    if (page !== before) onChange?.();
  }
  function apply(next: number) {
    // What stands at the top left stays there.
    const [left, top] = [el.scrollLeft / zoom, el.scrollTop / zoom];
    zoom = next;
    sizer.style.width = `${Math.round(pages.width * zoom)}px`;
    sizer.style.height = `${Math.round(pages.height * zoom)}px`;
    sheets.style.transform = `scale(${zoom})`;
    el.scrollTo({ left: left * zoom, top: top * zoom, behavior: 'instant' });
    page = readPage();
    onChange?.();
  }
  function setZoom(value: number | 'fit') {
    if (signal.aborted) return;
    isFit = value === 'fit';
    apply(value === 'fit' ? fitZoom() : bounded(value));
  }
  const step = (up: boolean) =>
    setZoom((up ? STEPS.find(at => at > zoom + 0.005) : STEPS.findLast(at => at < zoom - 0.005)) ?? zoom);

  on(sheets, 'click', {
    '.dxr-link': link => {
      const top = pages.places.get(link.dataset.to!);
      if (top !== undefined) el.scrollTop = top * zoom - 12;
    },
  });
  el.addEventListener('scroll', everyFrame(updatePage));
  el.addEventListener(
    'wheel',
    event => {
      if (!event.ctrlKey) return;
      event.preventDefault();
      setZoom(event.deltaY < 0 ? zoom * WHEEL : zoom / WHEEL);
    },
    { passive: false },
  );
  el.addEventListener('keydown', event => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey) return;
    if ('+='.includes(event.key)) step(true);
    else if ('-_'.includes(event.key)) step(false);
    else if (event.key === '0') setZoom('fit');
    else return;
    event.preventDefault();
  });
  // With Control held the wheel must reach this page instead of the frame.
  const reachFrame = (reach: boolean) => sheets.classList.toggle('dxr-through', !reach);
  addEventListener('keydown', event => event.key === 'Control' && reachFrame(false), {
    signal,
    capture: true,
  });
  addEventListener('keyup', () => reachFrame(true), { signal, capture: true });
  addEventListener('blur', () => reachFrame(true), { signal });
  let width = el.clientWidth;
  const resized = new ResizeObserver(() => {
    if (!el.isConnected) gone.abort(); // the file was closed before its first pages were there
    const { clientWidth } = el;
    if (!clientWidth) return; // whoever comes back reads on
    if (isFit && clientWidth !== width) setZoom('fit');
    else updatePage();
    width = clientWidth;
  });
  resized.observe(el);

  /** Puts further pages below the others. */
  async function add(run: Pages): Promise<HTMLIFrameElement> {
    const frame = document.createElement('iframe');
    frame.title = title;
    frame.tabIndex = -1; // The view around it scrolls, and hears the keys.
    // No permission at all: no scripts, no forms, no way out of the frame.
    frame.setAttribute('sandbox', '');
    frame.referrerPolicy = 'no-referrer';
    frame.style.width = `${run.width}px`;
    frame.style.height = `${run.height}px`;
    sheets.append(frame);
    for (const [name, top] of run.places) pages.places.set(name, pages.height + top);
    append(
      sheets,
      html`${run.links.map(
        ({ to, left, top, width, height }) =>
          html`<a class="dxr-link" data-to="${to}" style="left:${left}px;top:${pages.height + top}px;width:${width}px;height:${height}px"></a>`,
      )}`,
    );
    pages.tops.push(...run.tops.map(top => pages.height + top));
    for (const { number, top } of run.paras) pages.paras.push({ number, top: pages.height + top });
    pages.width = run.width;
    pages.height += run.height;
    apply(isFit ? fitZoom() : zoom);
    await load(frame, run.markup(Math.round(pages.tops.length / run.progress)), signal);
    return frame;
  }
  async function addAll(runs: AsyncGenerator<Pages>) {
    const naming: [HTMLIFrameElement, Pages, guess: number][] = [];
    try {
      while (!signal.aborted) {
        const { value: run } = await runs.next();
        if (!run || signal.aborted) break;
        const frame = await add(run);
        if (run.namesTotal) naming.push([frame, run, Math.round(pages.tops.length / run.progress)]);
      }
      for (const [frame, run, guess] of naming)
        if (guess !== pages.tops.length && !signal.aborted)
          await load(frame, run.markup(pages.tops.length), signal);
    } catch (error) {
      if (!signal.aborted) onFailure?.(error);
    } finally {
      void runs.return(undefined);
    }
  }

  return {
    add,
    addAll,
    show() {
      sheets.classList.add('dxr-on');
      if (place?.zoom) setZoom(place.zoom);
      scrollBack(el, place?.scrolled);
    },
    handle: {
      destroy() {
        gone.abort();
        resized.disconnect();
        el.remove();
      },
      /** A factor, or as wide as the view. */
      setZoom,
      zoomIn: () => step(true),
      zoomOut: () => step(false),
      getZoom: () => zoom,
      pageCount: () => pages.tops.length,
      currentPage: () => page,
      place(): Place {
        const line = readLine();
        return {
          scrolled: scrolled(el),
          zoom: isFit ? 'fit' : zoom,
          para: el.scrollTop ? pages.paras.findLast(({ top }) => top <= line)?.number : 0,
        };
      },
    },
  };
}
