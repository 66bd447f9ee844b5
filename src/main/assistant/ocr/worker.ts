/** A program of its own that reads the text of pictures; `ocr.ts` asks it. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createCanvas, type Image, loadImage } from '@napi-rs/canvas';
import createCore from 'tesseract.js-core/tesseract-core-simd-lstm.js';
import { performTasks } from '../../engine-process.ts';
import { failed } from '../failed.ts';
import type { OcrAnswer, OcrQuestion } from './ocr.ts';

const LANGUAGES = ['vie', 'eng'];
const NEURAL_ENGINE = 1;
/** Finds columns and tables. Otherwise a page counts as one block, and nothing is read of a table. */
const FIND_BLOCKS = '3';

async function openEngine(langPath: string) {
  const core = await createCore({ printErr() {} }); // it tells of every picture's resolution
  for (const file of LANGUAGES.map(language => `${language}.traineddata`))
    core.FS.writeFile(file, await readFile(join(langPath, file)));
  const reader = new core.TessBaseAPI();
  if (reader.Init(null, LANGUAGES.join('+'), NEURAL_ENGINE)) throw new Error('damaged language data');
  reader.SetVariable('tessedit_pageseg_mode', FIND_BLOCKS);
  return { core, reader };
}

/** The engine reads letters best that are twice as large as on screens. Larger pictures come from cameras and scanners. */
const SCREEN_PIXELS = 4_000_000;

/** The one form that the engine takes of every picture: upright, grey, and white where it was transparent. */
function greyPicture(image: Image): Buffer {
  const scale = image.width * image.height > SCREEN_PIXELS ? 1 : 2;
  const width = image.width * scale;
  const height = image.height * scale;
  const context = createCanvas(width, height).getContext('2d');
  context.fillStyle = '#fff';
  context.fillRect(0, 0, width, height);
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, 0, width, height);
  const colors = context.getImageData(0, 0, width, height).data;
  const head = Buffer.from(`P5 ${width} ${height} 255\n`);
  const picture = Buffer.alloc(head.length + width * height);
  head.copy(picture);
  for (let from = 0, to = head.length; to < picture.length; from += 4)
    picture[to++] = (colors[from]! * 77 + colors[from + 1]! * 150 + colors[from + 2]! * 29) >> 8;
  return picture;
}

let engine: ReturnType<typeof openEngine> | undefined;

performTasks(async ({ path, langPath }: OcrQuestion): Promise<OcrAnswer> => {
  engine ??= openEngine(langPath);
  const opened = await engine.catch(() => null);
  if (!opened) {
    engine = undefined;
    return failed('ocrData');
  }
  const image = await loadImage(path).catch(() => null);
  if (!image) return failed('ocrFail');
  opened.core.FS.writeFile('/input', greyPicture(image));
  opened.reader.SetImageFile(1, 0);
  opened.reader.Recognize(null);
  const confidence = Math.round(opened.reader.MeanTextConf()) || 0;
  return { ok: true, text: opened.reader.GetUTF8Text().trim(), confidence };
});
