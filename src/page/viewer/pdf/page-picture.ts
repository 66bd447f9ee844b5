import type { PDFDocumentProxy, PDFPageProxy, RenderTask } from 'pdfjs-dist';
import { pageZoom } from '../../ui/zoom.ts';

/** The canvas stays within this; a page that needs more is drawn more coarsely. */
const MAX_PIXELS = 16 * 1024 ** 2;
const MIN_RATIO = 0.5;

/** A page that is being drawn. */
export class PagePicture {
  scale = 1;
  private task: RenderTask | null = null;
  private isOver = false;
  /** The canvas has its size. */
  readonly laidOut: Promise<void>;
  readonly drawn: Promise<void>;

  /** `scaleOf` is asked with the width that the page has by itself. */
  constructor(
    pdf: PDFDocumentProxy,
    readonly number: number,
    readonly canvas: HTMLCanvasElement,
    scaleOf: (width: number) => number,
  ) {
    const page = pdf.getPage(number);
    this.laidOut = page.then(page => {
      this.scale = scaleOf(page.getViewport({ scale: 1 }).width);
      if (!this.isOver) this.begin(page);
    });
    this.drawn = this.laidOut.then(() => this.task?.promise);
    // Nobody may be waiting for a page that was drawn ahead.
    this.drawn.catch(() => {});
  }

  private begin(page: PDFPageProxy) {
    const { canvas } = this;
    const viewport = page.getViewport({ scale: this.scale });
    const { width, height } = viewport;
    const finest = Math.max(MIN_RATIO, Math.sqrt(MAX_PIXELS / (width * height)));
    const ratio = Math.min((devicePixelRatio || 1) * pageZoom(), finest);
    canvas.width = Math.floor(width * ratio);
    canvas.height = Math.floor(height * ratio);
    canvas.style.width = `${Math.floor(width)}px`;
    canvas.style.height = `${Math.floor(height)}px`;
    const inPixels = canvas.width / width;
    this.task = page.render({ canvas, viewport, transform: [inPixels, 0, 0, inPixels, 0, 0] });
    const cleanUp = () => void page.cleanup();
    this.task.promise.then(cleanUp, cleanUp);
  }

  /** Another page may have the canvas then. */
  stop() {
    this.isOver = true;
    this.task?.cancel();
  }
  /** Without this the memory of the canvas would stay for a while. */
  free() {
    this.stop();
    this.canvas.width = this.canvas.height = 0;
  }
}
