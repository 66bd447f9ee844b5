import { RenderingCancelledException } from 'pdfjs-dist';
import { html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { on, whenQuiet } from '../../ui/on.ts';
import { append, render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import type { FormatCtx, FormatHandle } from '../contract.ts';
import { loadingSign } from '../loading-sign.ts';
import { unreadable } from '../refusals.ts';
import { scrollBack, scrolled } from '../scroll-back.ts';
import { openPdf } from './open.ts';
import { PagePicture } from './page-picture.ts';

const FIT_MIN = 0.1;
const FIT_MAX = 4;
const ZOOM_MIN = 0.25;
const ZOOM_MAX = 5;
const ZOOM_STEP = 1.25;
const MARGIN = 32;
const MIN_WIDTH = 100;
const DRAWN_UNSEEN_MS = 300;
const RESIZE_WAIT_MS = 120;
const RESIZE_FROM = 4;
/** A wheel that rests for so long has ended its swing. */
const WHEEL_REST_MS = 150;

const within = (least: number, value: number, most: number) => Math.max(least, Math.min(most, value));
const SMALL = { size: 18 as const };

/** One page at a time, as wide as the view until the user zooms. */
export async function buildPdf(ctx: FormatCtx, data: Uint8Array): Promise<FormatHandle | undefined> {
  const { pdf, close } = await openPdf(data).catch(error => {
    throw unreadable(error, 'pdf');
  });
  if (ctx.stale()) {
    close();
    return;
  }
  const total = pdf.numPages;
  let page = Math.min(ctx.place?.page ?? 1, total);
  let zoom = ctx.place?.zoom ?? 'fit';
  let scale = 1;
  let lastWidth = 0;
  let seen: PagePicture | undefined;
  /** What is to be seen next; it may be already. */
  let coming: PagePicture | undefined;
  /** The page that will probably be asked for next is drawn while the user reads. */
  let ahead: PagePicture | undefined;
  let direction = 1;
  /** That of the page before; new memory for each takes longer than what is drawn in it. */
  let spare: HTMLCanvasElement | undefined;

  const view = document.createElement('div');
  view.className = 'fv-pdf';
  view.tabIndex = 0;
  ctx.body.replaceChildren(view);

  function drawBar() {
    const disabled = (is: boolean) => (is ? html`disabled` : html``);
    render(
      ctx.barLeft,
      html`
        ${iconButton('chevron-left', t('fm.viewer.prevPage'), html`data-go="-1" data-steps ${disabled(page <= 1)}`, SMALL)}
        <span class="fv-bar-text">${t('fm.viewer.page', { cur: page, total })}</span>
        ${iconButton('chevron-right', t('fm.viewer.nextPage'), html`data-go="1" data-steps ${disabled(page >= total)}`, SMALL)}
        ${iconButton('zoom-out', t('fm.viewer.zoomOut'), html`data-zoom="-1" data-steps`, SMALL)}
        <span class="fv-bar-text">${Math.round(scale * 100)}%</span>
        ${iconButton('zoom-in', t('fm.viewer.zoomIn'), html`data-zoom="1" data-steps`, SMALL)}`,
    );
  }

  function drawPage(number: number) {
    const room = Math.max(MIN_WIDTH, view.clientWidth - MARGIN);
    const canvas = spare ?? document.createElement('canvas');
    spare = undefined;
    return new PagePicture(pdf, number, canvas, width =>
      zoom === 'fit' ? within(FIT_MIN, room / width, FIT_MAX) : zoom,
    );
  }

  /** The page before stays until the new one is drawn, or takes long. */
  async function show(next: PagePicture) {
    if (coming !== seen) coming?.free();
    if (ahead !== next) ahead?.free();
    ahead = undefined;
    coming = next;
    lastWidth = view.clientWidth;
    const isOld = () => coming !== next || ctx.stale();
    const place = () => {
      if (isOld() || seen === next) return;
      view.replaceChildren(next.canvas);
      seen?.stop();
      spare = seen?.canvas;
      seen = next;
    };
    let late: ReturnType<typeof setTimeout> | undefined;
    try {
      await next.laidOut;
      if (isOld()) return;
      scale = next.scale;
      drawBar();
      late = setTimeout(() => {
        place();
        // A scan is blank until its picture is there.
        if (!isOld()) append(view, loadingSign());
      }, DRAWN_UNSEEN_MS);
      await next.drawn;
      place();
      if (!isOld()) drawAhead();
    } catch (error) {
      if (error instanceof RenderingCancelledException) return;
      if (!isOld()) ctx.notice('error', ctx.errText(unreadable(error, 'pdf')));
    } finally {
      clearTimeout(late);
      view.querySelector('.fv-loading')?.remove();
    }
  }
  const draw = () => show(drawPage(page));
  function drawAhead() {
    const next = page + direction;
    if (next >= 1 && next <= total) ahead = drawPage(next);
  }

  function goTo(wanted: number, isToEnd = false) {
    const next = within(1, wanted, total);
    if (next === page) return;
    direction = Math.sign(next - page);
    page = next;
    view.scrollTop = isToEnd ? view.scrollHeight : 0;
    const isReady = ahead?.number === page && view.clientWidth === lastWidth;
    void (isReady ? show(ahead!) : draw());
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
  let wheeledAt = 0;
  /** Only a swing that begins at the edge of a page turns it: none goes past a page that nobody has seen. */
  view.addEventListener('wheel', event => {
    const { deltaX, deltaY, timeStamp } = event;
    const isNew = timeStamp - wheeledAt > WHEEL_REST_MS;
    wheeledAt = timeStamp;
    if (!isNew || event.ctrlKey || Math.abs(deltaY) <= Math.abs(deltaX)) return;
    const isBack = deltaY < 0;
    if (!(isBack ? isAtTop() : isAtEnd())) return;
    event.preventDefault(); // the new page would be scrolled by it
    goTo(page + Math.sign(deltaY), isBack);
  });
  on(ctx.barLeft, 'click', {
    '[data-go]': button => goTo(page + Number(button.dataset.go)),
    '[data-zoom="1"]': zoomIn,
    '[data-zoom="-1"]': zoomOut,
  });

  const drawSoon = whenQuiet(draw, RESIZE_WAIT_MS);
  const resized = new ResizeObserver(() => {
    const { clientWidth } = view; // none while it's out of sight
    if (clientWidth && zoom === 'fit' && Math.abs(clientWidth - lastWidth) >= RESIZE_FROM) drawSoon();
  });
  function destroy() {
    drawSoon.stop();
    resized.disconnect();
    for (const picture of [seen, coming, ahead]) picture?.free();
    if (spare) spare.width = 0;
    coming = undefined;
    close();
  }

  await draw();
  if (ctx.stale()) {
    destroy();
    return;
  }
  scrollBack(view, ctx.place?.scrolled);
  resized.observe(view);
  const place = () => ({ page, zoom, scrolled: scrolled(view) });
  return { readOnly: true, place, goTo: ({ n }) => goTo(n), destroy };
}
