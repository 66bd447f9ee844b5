/*
 * Reads real pictures with the built OCR worker and the language data of the build, so a finished
 * build has to be there. One picture file serves as the source, and draw derives a dark and an
 * empty one from it. Each test disposes of its engine at the end.
 */
import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { createOcr } from './ocr.ts';

/**
 * Must be set: without it the next line throws before any test runs.
 */
const application = process.env.TALVERO_BUILD!;
const data = join(application, 'assets/tessdata');
const folder = temporaryFolder();

/**
 * Relative to the working directory, so the tests have to start at the root of the project.
 */
const picture = 'test/files/two-lines.webp';
const TEXT = ['Thành phần: chị Nguyễn Thị Hồng', 'Please reply before Friday'];

/** Light on dark, as screenshots at night, or without any text. */
async function draw(name: string, { withText = true } = {}) {
  const image = await loadImage(picture);
  const canvas = createCanvas(image.width, image.height);
  const context = canvas.getContext('2d');
  context.fillStyle = '#fff';
  context.fillRect(0, 0, image.width, image.height);
  // Each colour is subtracted from white: black letters (0) become 255 and white paper (255)
  // becomes 0. Without the picture the canvas stays plain white.
  context.globalCompositeOperation = 'difference';
  if (withText) context.drawImage(image, 0, 0);
  const path = join(folder, name);
  writeFileSync(path, canvas.toBuffer('image/png'));
  return path;
}

test('Vietnamese and English are read from light and dark pictures, and what is no picture harms nothing', async t => {
  const ocr = createOcr({ application, langPath: data });
  t.after(ocr.dispose);
  const damaged = join(folder, 'damaged.png');
  writeFileSync(damaged, Buffer.from('89504e470d0a1a0a0000000d4948445200000010000000100802', 'hex'));
  assert.deepEqual(await ocr.recognize(join(folder, 'gone.png')), { ok: false, error: 'ai.err.ocrNoImage' });
  assert.deepEqual(await ocr.recognize(damaged), { ok: false, error: 'ai.err.ocrFail' });
  const pictures = [picture, await draw('đêm.png'), await draw('empty.png', { withText: false })];
  // All three are asked at once of the same engine, and each answer must still belong to its own
  // picture.
  const answers = await Promise.all(pictures.map(ocr.recognize));
  for (const answer of answers.slice(0, 2)) {
    assert.ok(answer.ok);
    // A line break left at the end of the text would add an empty third entry and fail here.
    assert.deepEqual(answer.text.split(/\n+/), TEXT);
    assert.ok(answer.confidence > 78 && answer.confidence <= 100, `${answer.confidence}`);
  }
  // Finding no text is a success, not an error.
  assert.deepEqual(answers[2], { ok: true, text: '', confidence: 0 });
});

test('missing language data is told, and pictures are read once it is there', async t => {
  const langPath = join(folder, 'tessdata');
  mkdirSync(langPath);
  // English alone isn't enough, as both languages are needed for each picture.
  copyFileSync(join(data, 'eng.traineddata'), join(langPath, 'eng.traineddata'));
  const ocr = createOcr({ application, langPath });
  t.after(ocr.dispose);
  assert.deepEqual(await ocr.recognize(picture), { ok: false, error: 'ai.err.ocrData' });
  copyFileSync(join(data, 'vie.traineddata'), join(langPath, 'vie.traineddata'));
  // The same `ocr` as before, so a failed start must not stick.
  assert.ok((await ocr.recognize(picture)).ok);
});
