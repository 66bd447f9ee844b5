import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createCanvas } from '@napi-rs/canvas';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { createOcr } from './ocr.ts';

const application = process.env.TALVERO_BUILD!;
const data = join(application, 'assets/tessdata');
const folder = temporaryFolder();

/** A picture of these lines; without a ground it is transparent. */
function draw(name: string, lines: string[], { ink = '#111', ground = '' } = {}) {
  const canvas = createCanvas(900, 60 + lines.length * 50);
  const context = canvas.getContext('2d');
  context.fillStyle = ground || 'transparent';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.fillStyle = ink;
  context.font = '28px "Noto Sans", "DejaVu Sans", sans-serif';
  for (const [i, line] of lines.entries()) context.fillText(line, 30, 60 + i * 50);
  const path = join(folder, name);
  writeFileSync(path, name.endsWith('jpg') ? canvas.toBuffer('image/jpeg') : canvas.toBuffer('image/png'));
  return path;
}

function open(t: TestContext, langPath = data) {
  const ocr = createOcr({ application, langPath });
  t.after(ocr.dispose);
  return ocr;
}

test('Vietnamese and English are read from light and dark pictures, in the order asked', async t => {
  const ocr = open(t);
  const lines = ['Thành phần: chị Nguyễn Thị Hồng', 'Please reply before Friday'];
  const answers = await Promise.all([
    ocr.recognize(draw('clear.png', lines)),
    ocr.recognize(draw('đêm.jpg', lines, { ink: '#eee', ground: '#1b1d22' })),
    ocr.recognize(draw('empty.png', [], { ground: '#fff' })),
  ]);
  for (const answer of answers.slice(0, 2)) {
    assert.ok(answer.ok);
    assert.deepEqual(answer.text.split(/\n+/), lines);
    assert.ok(answer.confidence > 78 && answer.confidence <= 100, `${answer.confidence}`);
  }
  assert.deepEqual(answers[2], { ok: true, text: '', confidence: 0 });
});

test('what is no picture is refused, and the next one is read', async t => {
  const ocr = open(t);
  const damaged = join(folder, 'damaged.png');
  writeFileSync(damaged, Buffer.from('89504e470d0a1a0a0000000d4948445200000010000000100802', 'hex'));
  assert.deepEqual(await ocr.recognize(join(folder, 'gone.png')), { ok: false, error: 'ai.err.ocrNoImage' });
  assert.deepEqual(await ocr.recognize(damaged), { ok: false, error: 'ai.err.ocrFail' });
  const answer = await ocr.recognize(draw('after.png', ['Xin chào']));
  assert.equal(answer.ok && answer.text, 'Xin chào');
});

test('missing language data is told, and pictures are read once it is there', async t => {
  const langPath = join(folder, 'tessdata');
  mkdirSync(langPath);
  copyFileSync(join(data, 'eng.traineddata'), join(langPath, 'eng.traineddata'));
  const ocr = open(t, langPath);
  const picture = draw('later.png', ['Chào buổi sáng']);
  assert.deepEqual(await ocr.recognize(picture), { ok: false, error: 'ai.err.ocrData' });
  copyFileSync(join(data, 'vie.traineddata'), join(langPath, 'vie.traineddata'));
  const answer = await ocr.recognize(picture);
  assert.equal(answer.ok && answer.text, 'Chào buổi sáng');
});
