/** Word files in the browser: opening a long one, going into edit mode, and saving one changed word. */
import type { TestContext } from 'node:test';
import {
  buildZip,
  contentTypes,
  type PackagePart,
  relationships,
} from '../../src/shared/office/package-parts.ts';
import { withoutBrowser } from '../kit/browser.ts';
import { openDemo } from '../kit/demo.ts';
import { measureAsTest, median } from '../kit/measure.ts';

declare const ui: any;

const ROUNDS = 5;
const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const SENTENCE =
  'Bên A bàn giao mặt bằng cho Bên B theo đúng thời hạn và hiện trạng đã thống nhất trong hợp đồng này. ';

/** Every tenth paragraph has a table below it, as contracts do. */
function paragraphs(count: number, sentences: number): string {
  const run = (look: string, text: string) =>
    `<w:r><w:rPr><w:rFonts w:ascii="Times New Roman" w:hAnsi="Times New Roman"/>${look}<w:sz w:val="26"/></w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
  const cell = (text: string) =>
    `<w:tc><w:tcPr><w:tcW w:w="3000" w:type="dxa"/></w:tcPr><w:p>${run('', text)}</w:p></w:tc>`;
  const table = `<w:tbl><w:tblPr/><w:tblGrid><w:gridCol w:w="3000"/><w:gridCol w:w="3000"/></w:tblGrid>${`<w:tr>${cell('Hạng mục')}${cell('Số lượng')}</w:tr>`.repeat(3)}</w:tbl>`;
  return Array.from(
    { length: count },
    (_, i) =>
      `<w:p w:rsidR="00A1"><w:pPr><w:spacing w:after="120"/><w:jc w:val="both"/></w:pPr>${run('<w:b/>', `Điều ${i + 1}. `)}${run('', SENTENCE.repeat(sentences))}</w:p>${sentences > 1 && i % 10 === 9 ? table : ''}`,
  ).join('');
}
const docx = (body: string, others: PackagePart[] = []) =>
  buildZip([
    contentTypes([['word/document.xml', 'wordprocessingml.document.main']]),
    relationships('_rels/.rels', [['r1', 'officeDocument', 'word/document.xml']]),
    ['word/document.xml', `<w:document ${W}><w:body>${body}</w:body></w:document>`],
    ...others,
  ]);

const show = (what: string, ms: number, baseline: string, goal: string) =>
  console.log(`${what.padEnd(50)}${ms.toFixed(0).padStart(6)} ms   ${baseline}   goal ${goal}`);

async function measure(t: TestContext) {
  const page = await openDemo(t, [
    'viewer/docx/pages.ts',
    'viewer/docx/editor/editor.ts',
    'viewer/docx/check-xml.ts',
    '../shared/office/docx/package.ts',
    '../shared/office/zip.ts',
    '../../node_modules/docx-preview/dist/docx-preview.mjs',
  ]);
  await page.evaluate(() => {
    const host = document.createElement('div');
    host.style.cssText = 'position:fixed;inset:0;overflow:auto;z-index:1000';
    document.body.append(host);
    const painted = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    const time = async (work: () => Promise<unknown>) => {
      host.replaceChildren();
      await painted();
      const start = performance.now();
      await work();
      return performance.now() - start;
    };
    Object.assign(globalThis, { host, painted, time });
  });

  const long = await docx(paragraphs(700, 5));
  const opening = await page.evaluate(
    async ([bytes, rounds]) => {
      const { host, painted, time } = globalThis as any;
      const file = Uint8Array.from(bytes);
      const times = { first: [] as number[], whole: [] as number[], bare: [] as number[], pages: 0 };
      for (let round = 0; round <= rounds; round++) {
        let view: any;
        times.first.push(
          await time(async () => {
            view = await ui.renderPages(host, file);
            await painted();
          }),
        );
        view.destroy();
        times.whole.push(
          await time(async () => {
            view = await ui.renderPages(host, file);
            await view.whole;
          }),
        );
        times.pages = view.pageCount();
        view.destroy();
        times.bare.push(
          await time(async () => {
            await ui.renderAsync(file, host, undefined, { useBase64URL: true });
            await painted();
          }),
        );
      }
      return times;
    },
    [[...long], ROUNDS] as const,
  );
  const bare = median(opening.bare.slice(1));
  const baseline = `the layout library alone ${bare.toFixed(0)} ms`;
  show(`${opening.pages} pages: shown`, median(opening.first.slice(1)), baseline, '<= 1.3 times');
  show(`${opening.pages} pages: the last one laid out`, median(opening.whole.slice(1)), baseline, '(none)');

  const many = await docx(paragraphs(20_000, 1));
  const longest = await page.evaluate(
    async bytes => {
      const { host, painted } = globalThis as any;
      const tasks = [0];
      new PerformanceObserver(list => {
        for (const { duration } of list.getEntries()) tasks.push(duration);
      }).observe({ type: 'longtask' });
      const { analysis } = await ui.openDocx(Uint8Array.from(bytes));
      host.replaceChildren();
      await painted();
      tasks.length = 1;
      const editor = ui.createParaEditor(analysis.paragraphs, () => {});
      host.append(editor.el);
      while (host.querySelectorAll('.fv-dx-p').length < 20_000) await painted();
      await painted();
      editor.destroy();
      return Math.max(...tasks);
    },
    [...many],
  );
  show('20,000 paragraphs in edit mode, longest task', longest, '(0: none above 50 ms)', '<= 100 ms');

  // Noise stands for photos, which don't shrink.
  const photo = new Uint8Array(4.8 * 1024 ** 2).map(() => Math.random() * 256);
  const heavy = await docx(paragraphs(2500, 5), [['word/media/photo.bin', photo]]);
  const saving = await page.evaluate(
    async ([bytes, rounds]) => {
      const { time } = globalThis as any;
      const file = Uint8Array.from(bytes);
      const known = await ui.openDocx(file);
      const items = known.analysis.paragraphs.map((para: any) => ({
        src: para.idx,
        texts: para.parts.map((part: any) => part.text),
      }));
      items[1000].texts[0] += ' sửa';
      const times = { ours: [] as number[], bare: [] as number[] };
      for (let round = 0; round <= rounds; round++) {
        times.ours.push(await time(() => ui.saveDocx(file, items, { known, validateXml: ui.checkXml })));
        times.bare.push(
          await time(async () => {
            const zip = ui.openZip(file);
            const main = zip.entry('word/document.xml');
            await ui.rewrite(zip, new Map([[main.name, await zip.text(main)]]));
          }),
        );
      }
      return times;
    },
    [[...heavy], ROUNDS] as const,
  );
  const repack = median(saving.bare.slice(1));
  show(
    '5 MiB, one changed word: checked and packed',
    median(saving.ours.slice(1)),
    `unpacking and packing the text ${repack.toFixed(0)} ms`,
    '<= 2 times',
  );
}

await measureAsTest('Word files', withoutBrowser, measure);
