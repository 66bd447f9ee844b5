/** Search in a full index, and what the reading of documents costs the rest of the program. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { IndexedFile } from '../../src/main/content/deps.ts';
import { chunkSegments } from '../../src/main/content/extract/chunks.ts';
import { extractText } from '../../src/main/content/extract/extract-text.ts';
import { createDocIndex } from '../../src/main/content/index/doc-index.ts';
import { numbersOfAll } from '../../src/main/content/search/words.ts';
import { saveIndex } from '../../src/main/content/store/files.ts';
import { createPassages } from '../../src/main/content/store/passages.ts';
import { IndexRecords } from '../../src/main/content/store/records.ts';
import { fileId } from '../../src/main/library/paths.ts';
import { buildStructuredDocx } from '../../src/shared/office/write-docx.ts';
import { compare, show } from '../kit/measure.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const FILES = 200;
const PASSAGES = 300;
const DIM = 1024;
const TEXT = 'Hợp đồng thuê văn phòng tại Đà Nẵng, thời hạn ba năm, tiền cọc ba tháng. '.repeat(20);

const dataDir = temporaryFolder();
const folder = join(dataDir, 'fm-index');
const root = { id: 'documents', path: dataDir, enabled: true };
const key = 'builtin:a';

const records = new IndexRecords();
Object.assign(records, { embKey: key, dim: DIM });
const passages = createPassages(join(folder, 't'));
for (let i = 0; i < FILES; i++) {
  const id = i.toString(16).padStart(16, '0');
  const vectors = new Int8Array(PASSAGES * DIM).map(() => Math.random() * 255 - 127);
  const ones = new Array(PASSAGES).fill(1);
  const about = {
    id,
    path: `${id}.txt`,
    rootId: root.id,
    name: `${id}.txt`,
    ext: 'txt',
    size: 1,
    mtimeMs: 1,
    at: 1,
  };
  const locs = new Array(PASSAGES).fill(null);
  const texts = new Array(PASSAGES).fill(TEXT);
  const words = await numbersOfAll([about.name, ...texts], records.words);
  records.set({ ...about, status: 'ok', n: PASSAGES, locs, scales: ones, norms: ones, vectors, words });
  await passages.write(about, texts);
}
await saveIndex(folder, records, () => true);
writeFileSync(join(folder, 'settings.json'), JSON.stringify({ enabled: true, roots: [root.id] }));

const documents = join(dataDir, 'documents');
mkdirSync(documents);
const listed: IndexedFile[] = [];
const vector = Array.from({ length: DIM }, () => Math.random() - 0.5);
let hasModel = true;
const index = createDocIndex({
  dataDir,
  throttleMs: 0,
  library: {
    scan: async () => listed,
    getRoots: async () => [root],
    locate: async path => listed.find(file => file.path === path) ?? null,
  },
  embedder: () =>
    hasModel
      ? { key, kind: 'builtin', embed: async texts => ({ ok: true, vectors: texts.map(() => vector) }) }
      : { error: 'noModel' },
  onStatus: () => {},
  extractWorker: join(process.env.TALVERO_BUILD!, 'main/text-worker.js'),
});

const search = () => index.search('tiền cọc văn phòng');
async function searchByWords() {
  hasModel = false;
  await search();
  hasModel = true;
}
show(
  'Search in 60,000 passages',
  await compare(5, search, searchByWords),
  'by words alone',
  'at most 300 ms',
);

// The same documents over and over, each time as if somebody had just saved them.
const paragraphs = Array.from({ length: 10_000 }, () => ({ t: 'p' as const, text: TEXT.slice(0, 300) }));
const bytes = Buffer.from(await buildStructuredDocx(paragraphs));
for (let i = 0; i < 5; i++) {
  const path = join(documents, `${i}.docx`);
  writeFileSync(path, bytes);
  const about = { id: fileId(path), path, name: `${i}.docx`, ext: 'docx', rootId: root.id };
  listed.push({ ...about, size: bytes.length, mtimeMs: 0 });
}
async function indexAll() {
  for (const file of listed) file.mtimeMs++;
  index.kick();
  await index.idle();
}
async function readHere() {
  for (const _ of listed) {
    const text = await extractText(bytes, 'docx');
    if (text.ok) chunkSegments(text.segs);
  }
}
await index.clear();
await index.setRoots([root.id]);
await index.setEnabled(true);
show('Indexing five long documents', await compare(5, indexAll, readHere), 'reading here', 'at most 4');
index.dispose();
