/**
 * A list of 100,000 × 20 cells from its bytes to cells that can be drawn, beside the spreadsheet library in the same
 * browser, and beside LibreOffice.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import { openZip } from '../../src/shared/office/zip.ts';
import { bigWorkbook } from '../kit/big-workbook.ts';
import { testBrowser } from '../kit/browser.ts';
import { NO_LIBRE_OFFICE, officeConverts } from '../kit/libre-office.ts';
import { memoryOf } from '../kit/page-memory.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const ROWS = 100_000;
const ROUNDS = 5;

const SCRIPTS = {
  reader: `
    import { openBook } from './src/page/sheets/reader/book.ts';
    window.open = async bytes => (await (await openBook(bytes)).loadSheet(0)).cells.count;`,
  library: `
    import { read } from '@e965/xlsx';
    window.open = async bytes => read(bytes, { dense: true, cellNF: true }).Sheets['Một']['!data'].length;`,
};

const folder = temporaryFolder();
const bytes = await bigWorkbook(ROWS);
const unpacked = openZip(bytes).entries.reduce((sum, { size }) => sum + size, 0);
const files = new Map<string, Uint8Array | string>([['/big.xlsx', bytes]]);
for (const [name, contents] of Object.entries(SCRIPTS)) {
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: process.cwd() },
    bundle: true,
    format: 'esm',
    write: false,
  });
  files.set(`/${name}.js`, outputFiles[0]!.text);
  files.set(`/${name}`, `<!doctype html><script type="module" src="/${name}.js"></script>`);
}
const server = createServer((request, response) => {
  const type = request.url!.endsWith('.js') ? 'text/javascript' : 'text/html';
  // The reader starts a worker, which is a file of the built page.
  const built = join(process.env.TALVERO_BUILD!, 'page', request.url!);
  response
    .writeHead(200, { 'Content-Type': type })
    .end(files.get(request.url!) ?? (existsSync(built) ? readFileSync(built) : ''));
});
await new Promise<void>(done => void server.listen(0, '127.0.0.1', done));
const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

interface Result {
  ms: number;
  /** The longest time for which the page could do nothing else. */
  block: number;
  /** The most that the page's process ever took, in bytes. */
  memory: number;
}

async function open(name: keyof typeof SCRIPTS): Promise<Result> {
  const browser = await chromium.launch({ executablePath: testBrowser! });
  const page = await browser.newPage();
  await page.goto(`${address}/${name}`);
  const before = await memoryOf(page);
  const { ms, block } = await page.evaluate(async () => {
    const bytes = new Uint8Array(await (await fetch('/big.xlsx')).arrayBuffer());
    let block = 0;
    let last = performance.now();
    // Messages would come more often, but what they leave behind soon outweighs the workbook.
    const look = () => {
      block = Math.max(block, performance.now() - last);
      last = performance.now();
    };
    const clock = setInterval(look);
    await new Promise(done => setTimeout(done, 50));
    block = 0;
    const start = performance.now();
    await (window as unknown as { open(bytes: Uint8Array): Promise<number> }).open(bytes);
    const ms = performance.now() - start;
    look();
    clearInterval(clock);
    return { ms, block };
  });
  const memory = (await memoryOf(page)) - before;
  await browser.close();
  return { ms, block, memory };
}

/** The least of each figure, since whatever else the machine does only adds. */
async function best(name: keyof typeof SCRIPTS): Promise<Result> {
  const results: Result[] = [];
  for (let round = 0; round < ROUNDS; round++) results.push(await open(name));
  const least = (figure: keyof Result) => Math.min(...results.map(result => result[figure]));
  return { ms: least('ms'), block: least('block'), memory: least('memory') };
}

const ours = await best('reader');
const library = await best('library');
let office = Number.NaN;
if (!NO_LIBRE_OFFICE) {
  writeFileSync(join(folder, 'big.xlsx'), bytes);
  const start = performance.now();
  await officeConverts('csv', { 'big.xlsx': bytes });
  office = performance.now() - start;
}
server.close().closeAllConnections();
console.log(
  `Open ${ROWS} × 20 cells: ${ours.ms.toFixed()} ms, the spreadsheet library ${library.ms.toFixed()} ms (at most a third), LibreOffice ${office.toFixed()} ms; longest block ${ours.block.toFixed()} ms (at most 50), the library's ${library.block.toFixed()} ms; memory ${(ours.memory / unpacked).toFixed(1)} × the unpacked text (at most 5), the library's ${(library.memory / unpacked).toFixed(1)} ×`,
);
