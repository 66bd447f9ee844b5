import * as pdfjs from 'pdfjs-dist';
import { inTime } from '../../ui/in-time.ts';

/** Where the build puts what the renderer loads by itself. */
const FOLDER = '/pdf';
const OPENING_LIMIT_MS = 30_000;
/** Pictures beyond this are left out; they would take gigabytes. */
const MAX_PICTURE = 128 * 1024 ** 2;

/** What an ending document still complains of is no longer of interest. */
const ignore = () => {};

/** Each document is parsed in a worker of its own, which ends with it. */
export async function openPdf(data: Uint8Array) {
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
  const failed = new Promise<never>((_, reject) => {
    port.addEventListener('error', event => reject(new Error(event.message)));
  });
  try {
    return { pdf: await inTime(OPENING_LIMIT_MS, Promise.race([task.promise, failed])), close };
  } catch (error) {
    close();
    throw error;
  }
}
