/**
 * A list of 100,000 × 20 cells in the viewer, from opening it to the saved edit, and scrolled with 50 conditional formats.
 * Beside it the spreadsheet library only reads the file, the browser only compresses its sheet, and a page only fills as
 * many plain boxes with text.
 */
import type { TestContext } from 'node:test';
import { build } from 'esbuild';
import { openZip } from '../../src/shared/office/zip.ts';
import { bigWorkbook, COLUMNS } from '../kit/big-workbook.ts';
import { withoutBrowser } from '../kit/browser.ts';
import { measureAsTest } from '../kit/measure.ts';
import { memoryOf } from '../kit/page-memory.ts';
import { openViewer } from '../kit/viewer.ts';

const ROWS = 100_000;
const ROUNDS = 4;
/** How often each movement is made. */
const STEPS = 40;

/** Scales, bars, signs, comparisons, and rules that count in a whole column. */
const RULES = Array.from({ length: 50 }, (_, i) => {
  const column = String.fromCharCode(65 + (i % COLUMNS));
  const ends = '<cfvo type="min"/><cfvo type="max"/>';
  const thirds =
    '<cfvo type="percent" val="0"/><cfvo type="percent" val="33"/><cfvo type="percent" val="67"/>';
  const rule = [
    `type="colorScale" priority="${i}"><colorScale>${ends}<color rgb="FFF8696B"/><color rgb="FF63BE7B"/></colorScale>`,
    `type="dataBar" priority="${i}"><dataBar>${ends}<color rgb="FF638EC6"/></dataBar>`,
    `type="iconSet" priority="${i}"><iconSet>${thirds}</iconSet>`,
    `type="cellIs" operator="greaterThan" dxfId="0" priority="${i}"><formula>25000000</formula>`,
    `type="expression" dxfId="0" priority="${i}"><formula>COUNTIF($${column}:$${column},$${column}1)&gt;99</formula>`,
  ][i % 5];
  return `<conditionalFormatting sqref="${column}1:${column}${ROWS}"><cfRule ${rule}</cfRule></conditionalFormatting>`;
});

interface Result {
  ms: number;
  /** The longest time for which the page could do nothing else. */
  block: number;
}

async function measure(t: TestContext) {
  const { page, put } = await openViewer(t);
  const bytes = await bigWorkbook(ROWS);
  const zip = openZip(bytes);
  const unpacked = zip.entries.reduce((sum, { size }) => sum + size, 0);
  await put('big.xlsx', bytes);
  await put('rules.xlsx', await bigWorkbook(ROWS, RULES.join('')));
  const { outputFiles } = await build({
    stdin: {
      contents: `import { read } from '@e965/xlsx'; window.readWithLibrary = bytes => read(bytes, { dense: true });`,
      resolveDir: process.cwd(),
    },
    bundle: true,
    write: false,
  });
  await page.evaluate(STEPS => {
    const painted = () => new Promise<void>(done => requestAnimationFrame(() => setTimeout(done)));
    const field = () => document.querySelector<HTMLTextAreaElement>('.xr-edit')!;
    const press = (key: string) =>
      field().dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    /** The longest frame of all, 0 when none took more than 50 ms: the browser doesn't tell of others. */
    const longestFrame = async (step: (i: number) => void) => {
      const frames: PerformanceEntry[] = [];
      const watch = new PerformanceObserver(list => void frames.push(...list.getEntries()));
      watch.observe({ type: 'long-animation-frame' });
      const start = performance.now();
      for (let i = 1; i <= STEPS; i++) {
        step(i);
        await new Promise(done => setTimeout(done, 33)); // as fast as a key that is held down
      }
      await new Promise(done => setTimeout(done, 100)); // the browser tells later
      watch.disconnect();
      const own = frames.filter(({ startTime }) => startTime >= start);
      return Math.max(0, ...own.map(({ duration }) => duration));
    };
    // The kit's own copy of the file is no work of the viewer.
    api.readBinary = async name => ({ ok: true, ...shelf.get(name)! });
    const works: Record<string, () => Promise<unknown>> = {
      async open() {
        await showFile('big.xlsx');
        await painted();
      },
      rules: () => showFile('rules.xlsx'),
      async edit() {
        handle.setEditing(false);
        await painted();
        const start = performance.now();
        handle.setEditing(true);
        await painted();
        return performance.now() - start;
      },
      async save() {
        field().value = String(Math.random());
        field().dispatchEvent(new InputEvent('input', { bubbles: true }));
        press('Enter');
        const { writeBinary } = api;
        const start = performance.now();
        let written = 0;
        api.writeBinary = (...file) => {
          written = performance.now() - start;
          return writeBinary!(...file);
        };
        const saving = handle.save();
        await painted();
        document.querySelector<HTMLElement>('.fv-banner button')?.click(); // the first save asks
        await saving;
        api.writeBinary = writeBinary;
        return written;
      },
      roll: () => longestFrame(i => void document.querySelector('.xr-vp')!.scrollTo(0, 400_000 + i * 60)),
      page: () => longestFrame(() => press('PageDown')),
      select: () => longestFrame(() => press('ArrowUp')),
      async boxes() {
        const host = document.createElement('div');
        host.style.cssText = 'position:fixed;inset:0;overflow:clip;background:#fff;z-index:2000';
        document.body.append(host);
        const most = await longestFrame(i => {
          const boxes = Array.from({ length: 800 }, (_, k) => {
            const place = `left:${(k % 20) * 64}px;top:${Math.floor(k / 20) * 20}px;width:64px;height:20px`;
            return `<div style="position:absolute;${place}">${i * k}</div>`;
          });
          host.innerHTML = boxes.join('');
        });
        host.remove();
        return most;
      },
      compress: () => {
        const { data } = shelf.get('sheet1.xml')!;
        const packed = new Blob([data as BlobPart])
          .stream()
          .pipeThrough(new CompressionStream('deflate-raw'));
        return new Response(packed).arrayBuffer();
      },
      library: async () => void (globalThis as any).readWithLibrary(shelf.get('big.xlsx')!.data),
    };
    const measured = async (name: string): Promise<Result> => {
      let [block, last] = [0, performance.now()];
      // Messages would come more often, but what they leave behind soon outweighs the workbook.
      const look = () => {
        const now = performance.now();
        block = Math.max(block, now - last);
        last = now;
      };
      const clock = setInterval(look);
      const start = performance.now();
      const own = await works[name]!();
      const ms = typeof own === 'number' ? own : performance.now() - start;
      look();
      clearInterval(clock);
      return { ms, block };
    };
    Object.assign(globalThis, { measured });
  }, STEPS);

  const once = (name: string): Promise<Result> =>
    page.evaluate(name => (globalThis as any).measured(name), name);
  /** The least of several, since whatever else the machine does only adds. */
  const least = async (name: string, rounds = ROUNDS): Promise<Result> => {
    const results: Result[] = [];
    for (let round = 0; round < rounds; round++) results.push(await once(name));
    return {
      ms: Math.min(...results.map(({ ms }) => ms)),
      block: Math.min(...results.map(({ block }) => block)),
    };
  };
  const show = (what: string, { ms }: Result, goal: string, rest = '') =>
    console.log(`${what.padEnd(38)}${ms.toFixed().padStart(6)} ms   goal ${goal}${rest}`);
  const longest = ({ block }: Result, most: number) =>
    `; longest task ${block.toFixed()} ms, goal <= ${most}`;

  const before = await memoryOf(page);
  const open = await least('open');
  const edit = await least('edit');
  const save = await least('save');
  await once('rules');
  // From the first frame on, since people feel each.
  const turn = await once('page');
  const roll = await once('roll');
  const select = await once('select');
  const memory = (await memoryOf(page)) - before;
  const boxes = await once('boxes');
  await put('sheet1.xml', await zip.bytes(zip.entry('xl/worksheets/sheet1.xml')!));
  const compress = await least('compress', 2);
  const script = { contentType: 'text/javascript', body: outputFiles[0]!.text };
  await page.route('**/library.js', route => route.fulfill(script));
  await page.addScriptTag({ url: '/library.js' });
  const library = await least('library', 2);

  show(
    'First rows of 100,000 × 20 cells',
    open,
    `<= a third of the library's ${library.ms.toFixed()} ms`,
    longest(open, 50),
  );
  show('Into edit mode', edit, '<= 200 ms');
  const frames = (what: string, { ms }: Result) => {
    const of = (ms: number) => (ms ? `${ms.toFixed()} ms` : 'none');
    console.log(
      `${`Frames above 50 ms: ${what}`.padEnd(38)}${of(ms).padStart(9)}   goal none (800 plain boxes: ${of(boxes.ms)})`,
    );
  };
  frames('scrolling', roll);
  frames('turning pages', turn);
  frames('choosing cells', select);
  const goal = `<= 1.5 times compressing the same sheet alone, ${compress.ms.toFixed()} ms`;
  show('One edit is written', save, goal, longest(save, 100));
  console.log(`Memory ${(memory / unpacked).toFixed(1)} × the unpacked text, goal <= 5`);
}

await measureAsTest('sheets', withoutBrowser, measure);
