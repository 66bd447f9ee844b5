import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PDFDocument } from '@napi-rs/canvas';
import { withoutBrowser } from '../../../../test/kit/browser.ts';
import { openViewer } from '../../../../test/kit/viewer.ts';

function pdfOf(pages: number): Buffer {
  const pdf = new PDFDocument();
  for (let page = 1; page <= pages; page++) {
    const paper = pdf.beginPage(400, 600);
    paper.fillRect(0, 600 - page * 100, 400, page * 100); // the page's number as a height
    pdf.endPage();
  }
  return pdf.close();
}

test('a PDF is read by keyboard and wheel, page after page', { skip: withoutBrowser }, async t => {
  const { page, put, show } = await openViewer(t);
  await put('Hợp đồng.pdf', pdfOf(3));
  await show('Hợp đồng.pdf');
  const bar = page.locator('.fv-bar');
  const view = page.locator('.fv-pdf');
  const shows = (text: string) => bar.getByText(text, { exact: true }).waitFor();
  /** How many sixths of the page are black. */
  const height = (sixths: number) =>
    page.waitForFunction(sixths => {
      const canvas = document.querySelector<HTMLCanvasElement>('.fv-pdf canvas')!;
      const isBlack = (part: number) =>
        canvas.getContext('2d')!.getImageData(9, canvas.height * (1 - part / 6), 1, 1).data[0] === 0;
      return isBlack(sixths - 0.5) && !isBlack(sixths + 0.5);
    }, sixths);
  await page.evaluate(() => handle.goTo({ k: 'page', n: 3 }));
  await shows('Page 3/3');
  await page.evaluate(() => handle.goTo({ k: 'page', n: 1 }));
  await shows('Page 1/3');
  await height(1);
  const refusal = page.getByText("This part can't be filled in");
  await view.press('Control+c');
  assert.equal(await refusal.count(), 0);
  await view.press('A'); // as in a form
  await refusal.waitFor();

  // In the middle of a page the key is left to the browser, which scrolls.
  const isLeft = await view.evaluate(element =>
    element.dispatchEvent(new KeyboardEvent('keydown', { key: 'PageDown', cancelable: true })),
  );
  assert.ok(isLeft);
  await view.focus();
  await view.evaluate(element => element.scrollTo(0, element.scrollHeight));
  await page.keyboard.press('PageDown');
  await shows('Page 2/3');
  assert.equal(await view.evaluate(element => element.scrollTop), 0);

  // The wheel goes on, too, but past no page in one swing.
  const swing = (deltaY: number, from: number) =>
    view.evaluate(
      (element, { deltaY, from }) => {
        for (let timeStamp = from; timeStamp < from + 500; timeStamp += 100) {
          element.scrollTo(0, deltaY < 0 ? 0 : element.scrollHeight);
          const event = new WheelEvent('wheel', { deltaY, cancelable: true });
          element.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }));
        }
      },
      { deltaY, from },
    );
  await swing(-100, 1e9);
  await shows('Page 1/3');
  await swing(100, 2e9);
  await shows('Page 2/3');
  for (const key of ['ArrowRight', 'ArrowLeft', 'End']) await page.keyboard.press(key);
  await shows('Page 3/3');
  await height(3); // and not what was asked for before

  await shows('312%');
  for (let i = 0; i < 4; i++) await page.keyboard.press('Control++');
  await shows('500%');
  await page.keyboard.press('Control+0');
  await shows('312%');
  await page.setViewportSize({ width: 832, height: 600 });
  await shows('200%');

  assert.equal(page.workers().length, 1);
  await page.evaluate(() => handle.destroy());
  while (page.workers().length) await page.waitForTimeout(20);
});
