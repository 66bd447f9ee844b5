/** Shows the pages of a DOCX file: they scroll, zoom and tell which one is read. */
import './pages.css';
import { layOut } from './layout.ts';
import type { Pages } from './measure.ts';

export interface DocxViewHandle {
  el: HTMLElement;
  destroy(): void;
  /** A factor, or as wide as the view. */
  setZoom(zoom: number | 'fit'): void;
  zoomIn(): void;
  zoomOut(): void;
  fit(): void;
  getZoom(): number;
  isFit(): boolean;
  pageCount(): number;
  /** Counted from 1. */
  currentPage(): number;
  goToPage(page: number): void;
}
export interface PagesOptions {
  title?: string;
  onZoom?(zoom: number, isFit: boolean): void;
  onPage?(page: number, count: number): void;
}

const SMALLEST = 0.25;
const LARGEST = 4;
const STEPS = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4];
const WHEEL = 1.1;
const MAX_BYTES = 25 * 1024 * 1024;
const LAYOUT_MS = 30_000;
const LOAD_MS = 8000;

/** Rejects when the file can't be laid out; the container is as it was then. */
export async function renderPages(
  container: HTMLElement,
  bytes: Uint8Array,
  options: PagesOptions = {},
): Promise<DocxViewHandle> {
  if (!bytes.length) throw new Error('empty');
  if (bytes.length > MAX_BYTES) throw new Error('too large');
  const pages = await within(LAYOUT_MS, layOut(bytes));
  const view = createView(container, pages, options);
  await view.shown;
  return view.handle;
}

async function within<T>(ms: number, work: Promise<T>): Promise<T> {
  let timer = 0;
  const late = new Promise<never>((_, reject) => {
    timer = window.setTimeout(() => reject(new Error('timeout')), ms);
  });
  try {
    return await Promise.race([work, late]);
  } finally {
    clearTimeout(timer);
  }
}

function createView(container: HTMLElement, pages: Pages, { title = 'docx', onZoom, onPage }: PagesOptions) {
  const el = document.createElement('div');
  el.className = 'dxr-scroll';
  el.tabIndex = 0;
  const sizer = document.createElement('div');
  sizer.className = 'dxr-sizer';
  const frame = document.createElement('iframe');
  frame.className = 'dxr-frame';
  frame.title = title;
  // No permission at all: no scripts, no forms, no way out of the frame.
  frame.setAttribute('sandbox', '');
  frame.referrerPolicy = 'no-referrer';
  frame.style.width = `${pages.width}px`;
  frame.style.height = `${pages.height}px`;
  sizer.append(frame);
  el.append(sizer);
  container.append(el);

  let zoom = 1;
  let isFit = true;
  let page = 0;
  let pending = 0;
  const gone = new AbortController();
  const { signal } = gone;

  const bounded = (value: number) => Math.min(LARGEST, Math.max(SMALLEST, value || 1));
  const fitZoom = () => bounded(Math.min(1, Math.max(120, el.clientWidth - 2) / pages.width));

  /** The page at the line where one reads. */
  function updatePage() {
    const line = (el.scrollTop + Math.min(el.clientHeight * 0.35, 240)) / zoom;
    let now = 1;
    while (now < pages.tops.length && pages.tops[now]! <= line + 1) now++;
    if (now === page) return;
    page = now;
    onPage?.(page, pages.tops.length);
  }
  function apply(next: number) {
    // What stands at the top left stays there.
    const [left, top] = [el.scrollLeft / zoom, el.scrollTop / zoom];
    zoom = next;
    sizer.style.width = `${Math.round(pages.width * zoom)}px`;
    sizer.style.height = `${Math.round(pages.height * zoom)}px`;
    frame.style.transform = `scale(${zoom})`;
    el.scrollTo({ left: left * zoom, top: top * zoom, behavior: 'instant' });
    onZoom?.(zoom, isFit);
    updatePage();
  }
  function setZoom(value: number | 'fit') {
    if (signal.aborted) return;
    isFit = value === 'fit';
    apply(value === 'fit' ? fitZoom() : bounded(value));
  }
  const step = (up: boolean) =>
    setZoom((up ? STEPS.find(at => at > zoom + 0.005) : STEPS.findLast(at => at < zoom - 0.005)) ?? zoom);

  el.addEventListener(
    'scroll',
    () => {
      pending ||= requestAnimationFrame(() => {
        pending = 0;
        updatePage();
      });
    },
    { signal },
  );
  el.addEventListener(
    'wheel',
    event => {
      if (!event.ctrlKey) return;
      event.preventDefault();
      setZoom(event.deltaY < 0 ? zoom * WHEEL : zoom / WHEEL);
    },
    { signal, passive: false },
  );
  el.addEventListener(
    'keydown',
    event => {
      if (!(event.ctrlKey || event.metaKey) || event.altKey) return;
      if ('+='.includes(event.key)) step(true);
      else if ('-_'.includes(event.key)) step(false);
      else if (event.key === '0') setZoom('fit');
      else return;
      event.preventDefault();
    },
    { signal },
  );
  // With Control held the wheel must reach this page instead of the frame.
  const reachFrame = (reach: boolean) => frame.classList.toggle('dxr-through', !reach);
  addEventListener('keydown', event => event.key === 'Control' && reachFrame(false), {
    signal,
    capture: true,
  });
  addEventListener('keyup', () => reachFrame(true), { signal, capture: true });
  addEventListener('blur', () => reachFrame(true), { signal });
  let width = el.clientWidth;
  const resized = new ResizeObserver(() => {
    if (el.clientWidth === width) return;
    width = el.clientWidth;
    if (isFit) setZoom('fit');
    else updatePage();
  });
  resized.observe(el);
  setZoom('fit');

  const address = URL.createObjectURL(pages.markup);
  const shown = new Promise<void>(resolve => {
    frame.addEventListener('load', () => resolve(), { once: true });
    setTimeout(resolve, LOAD_MS);
  }).then(() => {
    URL.revokeObjectURL(address);
    frame.classList.add('dxr-on');
    if (isFit) setZoom('fit');
  });
  frame.src = address;

  const handle: DocxViewHandle = {
    el,
    destroy() {
      if (signal.aborted) return;
      gone.abort();
      cancelAnimationFrame(pending);
      resized.disconnect();
      el.remove();
    },
    setZoom,
    zoomIn: () => step(true),
    zoomOut: () => step(false),
    fit: () => setZoom('fit'),
    getZoom: () => zoom,
    isFit: () => isFit,
    pageCount: () => pages.tops.length,
    currentPage: () => Math.max(1, page),
    goToPage(number) {
      const index = Math.min(pages.tops.length, Math.max(1, Math.round(number) || 1)) - 1;
      el.scrollTop = Math.max(0, pages.tops[index]! * zoom - 12);
    },
  };
  return { handle, shown };
}
