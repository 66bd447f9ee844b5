/** Documents in the viewer, in a browser: how soon they're seen, and what a key costs. */
import { readFileSync } from 'node:fs';
import type { TestContext } from 'node:test';
import { PDFDocument } from '@napi-rs/canvas';
import { measureAsTest } from '../kit/measure.ts';
import { withoutBrowser } from '../kit/page.ts';
import { openViewer } from '../kit/viewer.ts';

const ROUNDS = 7;
const SENTENCE =
  'Căn cứ Nghị định số 30/2020/NĐ-CP ngày 05 tháng 3 năm 2020 của Chính phủ về công tác văn thư; ';
const MB = 1024 ** 2;

const show = (what: string, ms: number, goal: string) =>
  console.log(`${what.padEnd(52)}${ms.toFixed(1).padStart(7)} ms   goal ${goal}`);

function longPdf(pages: number): Buffer {
  const pdf = new PDFDocument({ title: 'Hồ sơ' });
  for (let page = 1; page <= pages; page++) {
    const canvas = pdf.beginPage(595, 842);
    canvas.font = '11px sans-serif';
    for (let line = 0; line < 45; line++) canvas.fillText(`${page}.${line} ${SENTENCE}`, 50, 60 + line * 16);
    pdf.endPage();
  }
  return pdf.close();
}
const fill = (line: (i: number) => string) => {
  const lines: string[] = [];
  for (let size = 0; size < 5 * MB - 400; size += Buffer.byteLength(lines.at(-1)!) + 1)
    lines.push(line(lines.length));
  return lines.join('\n');
};
const longText = () => fill(i => SENTENCE.slice(0, 20 + ((i * 7) % 70)));
const longCsv = () =>
  fill(i => `${i},"Phòng ${i % 40}",${i * 1000},"Rèm, vách kính",Khánh Huyền,20/10/2026,,đã duyệt`);

async function measure(t: TestContext) {
  const { page, put } = await openViewer(t);
  await put('a.pdf', longPdf(200));
  await put('a.txt', longText());
  await put('a.csv', longCsv());
  await page.route('**/bare.mjs', route =>
    route.fulfill({
      contentType: 'text/javascript',
      body: readFileSync('node_modules/pdfjs-dist/legacy/build/pdf.min.mjs', 'utf8'),
    }),
  );
  /** The best of several, since whatever else the machine does only adds; in turn, so that it meets all alike. */
  const fastest = (names: string[], rounds = ROUNDS) =>
    page.evaluate(
      async ([names, rounds]) => {
        const times = names.map(() => Number.POSITIVE_INFINITY);
        for (let round = 0; round < rounds; round++)
          for (const [i, name] of names.entries()) {
            const start = performance.now();
            const own: unknown = await (globalThis as any).works[name]();
            times[i] = Math.min(times[i]!, typeof own === 'number' ? own : performance.now() - start);
          }
        return times;
      },
      [names, rounds] as const,
    );
  await page.evaluate(() => {
    const painted = () => new Promise<void>(done => requestAnimationFrame(() => setTimeout(done)));
    /** Answers how long the page is at work, without its wait for the screen. */
    const press = async (change: () => void) => {
      let frame = 0;
      requestAnimationFrame(() => {
        frame = performance.now();
      });
      const start = performance.now();
      change();
      const changed = performance.now();
      await painted();
      return changed - start + performance.now() - frame;
    };
    const type = () => document.execCommand('insertText', false, 'a');
    let port: Worker | undefined;
    let pdf: any;
    let bare = 0;
    const works: Record<string, () => Promise<unknown>> = {
      pdf: () => showFile('a.pdf'),
      async turn() {
        const before = document.querySelector('canvas')!;
        document.querySelector<HTMLElement>('[data-go="1"]')!.click();
        while (before.isConnected) await painted();
      },
      async leaf() {
        for (let turned = 0; turned < 10; turned++) await works.turn!();
      },
      async bare() {
        const pdfjs = await import(/* a route of this test */ `${location.origin}/bare.mjs`);
        port?.terminate();
        port = new Worker('/pdf/pdf.worker.min.mjs', { type: 'module' });
        const worker = pdfjs.PDFWorker.create({ port });
        pdf = await pdfjs.getDocument({ data: shelf.get('a.pdf')!.data.slice(), worker }).promise;
        bare = 0;
        await works.bareTurn!();
      },
      async bareTurn() {
        const next = await pdf.getPage(++bare);
        const viewport = next.getViewport({ scale: (innerWidth - 32) / 595 });
        const canvas = document.createElement('canvas');
        [canvas.width, canvas.height] = [viewport.width, viewport.height];
        document.getElementById('viewer')!.append(canvas);
        await next.render({ canvas, viewport }).promise;
        canvas.remove();
      },
      async text() {
        await showFile('a.txt');
        await painted();
      },
      async field() {
        const field = document.createElement('textarea');
        field.value = new TextDecoder().decode(shelf.get('a.txt')!.data);
        document.getElementById('viewer')!.replaceChildren(field);
        await painted();
      },
      split: async () =>
        new TextDecoder()
          .decode(shelf.get('a.csv')!.data)
          .split('\n')
          .map(line => line.split(',')),
      key: () => press(type),
      async table() {
        await showFile('a.csv');
        await painted();
      },
      cell: () =>
        press(() => {
          const box = document.querySelector<HTMLTextAreaElement>('.fv-gedit')!;
          box.value = String(Math.random());
          box.dispatchEvent(new InputEvent('input', { bubbles: true }));
          box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
        }),
      frame: () => press(() => {}),
    };
    Object.assign(globalThis, { works });
  });

  const [pdf, bare] = await fastest(['pdf', 'bare']);
  show('First page of a PDF of 200 pages', pdf!, `<= 1.2 times the bare renderer: ${bare!.toFixed(1)} ms`);
  await page.evaluate(() => showFile('a.pdf'));
  // The renderer alone paints nothing on the screen. While it draws, the reader looks at the page.
  const [turn, leaf, bareTurn] = await fastest(['turn', 'leaf', 'bareTurn']);
  const bareGoal = `<= 100 ms (the bare renderer: ${bareTurn!.toFixed(1)} ms)`;
  show('Turning a page after a look at it', turn!, bareGoal);
  show('Each of ten pages turned without a pause', leaf! / 10, bareGoal);

  const [field] = await fastest(['field'], 2);
  const [text] = await fastest(['text']);
  show('A text of 5 MiB is seen', text!, `<= 300 ms (in the browser's own field: ${field!.toFixed(0)} ms)`);
  await page.evaluate(() => {
    document.querySelector('.fv-text')!.scrollTo({ top: 50_000, behavior: 'instant' });
    handle.setEditing(true); // writing begins in what is seen
  });
  const [key, frame] = await fastest(['key', 'frame']);
  show('A key in it', key!, `<= 50 ms (an empty frame: ${frame!.toFixed(1)} ms)`);

  const [table, split] = await fastest(['table', 'split']);
  show(
    'A CSV of 5 MiB is seen as a table',
    table!,
    `<= 500 ms (only split at its commas: ${split!.toFixed(0)} ms)`,
  );
  await page.evaluate(() => handle.setEditing(true));
  const [cell, empty] = await fastest(['cell', 'frame']);
  show('An edited cell of it', cell!, `<= 16 ms beyond an empty frame: ${empty!.toFixed(1)} ms`);
}

await measureAsTest('viewer', withoutBrowser, measure);
