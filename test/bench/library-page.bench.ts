/** How soon the page has the last list of 50,000 documents after a start, in a real browser. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { libraryOperations } from '../../src/main/library/operations.ts';
import { Chrome, findBrowser } from '../../src/main/platform/browser/chrome.ts';
import { openBarePage } from '../kit/bare-page.ts';
import { openLibrary } from '../kit/library.ts';
import { compare, show } from '../kit/measure.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const desk = openLibrary({ after() {} });
const files = Array.from({ length: 50_000 }, (_, at) => {
  const name = `Báo cáo tháng ${at}.docx`;
  const dir = join(desk.documents, `Phòng ${at % 20}`, `Hồ sơ ${at % 1000}`);
  const fixed = { ext: 'docx', cat: 'doc', rootId: 'documents', dir };
  return {
    id: '0123456789abcdef',
    path: join(dir, name),
    name,
    size: at,
    mtimeMs: 1.7e12 + at / 7,
    ...fixed,
  };
});
const cache = join(desk.dataDir, 'fm-cache.json');
mkdirSync(desk.dataDir);
writeFileSync(cache, JSON.stringify({ version: 1, scannedAt: 1, truncated: false, files }));

const operations = libraryOperations({
  library: desk.library,
  store: { getById: () => undefined },
  chatFiles: { placeOf: async () => null, pathOf: async () => null, editedTs: async () => null },
});
const link = await openBarePage({ 'fm.getCached': operations.getCached });
// Not Playwright, which has the browser repeat everything that comes in from the network.
const browser = new Chrome(findBrowser()!, temporaryFolder(), ['--headless=new', 'about:blank']);
const { targetId } = await browser.send('Target.createTarget', {
  url: `${link.origin}/#token=${link.token}`,
});
const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
async function evaluate(expression: string) {
  const options = { expression, awaitPromise: true, returnByValue: true };
  const { result, exceptionDetails } = await browser.send('Runtime.evaluate', options, sessionId);
  if (exceptionDetails) throw new Error(exceptionDetails.exception.description);
  return result.value;
}
while (!(await evaluate('!!globalThis.talvero'))) await pause(50);

show(
  'the last list of 50,000 documents reaches the page',
  await compare(
    9,
    () => evaluate('talvero.fm.getCached().then(({ files }) => files.length)'),
    async () => JSON.parse(await readFile(cache, 'utf8')),
  ),
  'reading and parsing its file',
  'at most 500 ms',
);
await browser.end();
link.close();
