/*
 * Checks that loading a sheet of 5000 rows in a browser page starts exactly one worker and gives
 * the same cells as loading it in Node. One copy of the workbook gets a broken byte, and a route
 * hands out either copy by file name. `read` opens the named file in the page, counts the workers
 * made while the sheet loads, and returns plain data or the error's code for comparison.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bigWorkbook } from '../../../../test/kit/big-workbook.ts';
import { openDemo } from '../../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { buildPackage, openZip } from '../../../shared/office/zip.ts';
import { openBook } from './book.ts';

const skip = withoutBrowser;

test('a large sheet is read beside the page, with the same result', { skip }, async t => {
  const bytes = await bigWorkbook(5000);
  const zip = openZip(bytes);
  const torn = buildPackage(
    zip.entries.map(entry => {
      const isSheet = entry.name.includes('sheet1.xml') && !entry.name.includes('_rels');
      // `with` copies the packed bytes, so the intact workbook isn't touched, and `^ 255` flips
      // every bit, so the byte surely differs from before.
      return isSheet ? { ...entry, packed: entry.packed.with(5000, entry.packed[5000]! ^ 255) } : entry;
    }),
  );
  const page = await openDemo(t, ['sheets/reader/book.ts']);
  await page.route('**/*.xlsx', route =>
    route.fulfill({ body: Buffer.from(route.request().url().includes('torn') ? torn : bytes) }),
  );
  const read = (file: string) =>
    page.evaluate(async name => {
      const { openBook: open } = (globalThis as unknown as { ui: { openBook: typeof openBook } }).ui;
      const book = await open(new Uint8Array(await (await fetch(name)).arrayBuffer()));
      const NativeWorker = Worker;
      let workers = 0;
      // Put in place after `open`, so that only workers started by `loadSheet` count.
      globalThis.Worker = class extends NativeWorker {
        constructor(...args: ConstructorParameters<typeof Worker>) {
          super(...args);
          workers++;
        }
      };
      try {
        const { cells } = await book.loadSheet(0);
        return {
          workers,
          count: cells.count,
          row: Array.from({ length: 20 }, (_, i) => cells.value(cells.from(4999, 0) + i)),
        };
      } catch (error) {
        return { workers, fault: (error as { code: string }).code };
      } finally {
        globalThis.Worker = NativeWorker;
      }
    }, file);
  const { cells } = await (await openBook(bytes)).loadSheet(0);
  const row = Array.from({ length: 20 }, (_, i) => cells.value(cells.from(4999, 0) + i));
  assert.deepEqual(await read('big.xlsx'), { workers: 1, count: 100_000, row });
  assert.deepEqual(await read('torn.xlsx'), { workers: 1, fault: 'damaged' });
});
