/** Search in a full index, and what the reading of documents costs the rest of the program. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createDocIndex } from '../../src/main/content/doc-index.ts';
import { extractText } from '../../src/main/content/extract/extract-text.ts';
import { saveIndex } from '../../src/main/content/index-files.ts';
import { createPassages } from '../../src/main/content/passages.ts';
import { IndexRecords } from '../../src/main/content/records.ts';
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
const random = (length: number) => Array.from({ length }, () => Math.random() - 0.5);

const records = new IndexRecords();
Object.assign(records, { embKey: key, dim: DIM });
const passages = createPassages(join(folder, 't'));
for (let i = 0; i < FILES; i++) {
  const id = i.toString(16).padStart(16, '0');
  const vectors = new Int8Array(PASSAGES * DIM).map(() => Math.random() * 255 - 127);
  const ones = new Float32Array(PASSAGES).fill(1);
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
  records.set({ ...about, status: 'ok', n: PASSAGES, locs, scales: ones, norms: ones, vectors });
  await passages.write(id, new Array(PASSAGES).fill(TEXT));
}
await saveIndex(folder, records);
writeFileSync(join(folder, 'settings.json'), JSON.stringify({ enabled: true, roots: [root.id] }));

const index = createDocIndex({
  dataDir,
  listFiles: async () => [],
  roots: async () => [root],
  check: async real => ({ real, rootId: root.id }),
  embedder: () => ({
    key,
    kind: 'builtin',
    embed: async texts => ({ ok: true, vectors: texts.map(() => random(DIM)) }),
  }),
  onStatus: () => {},
  extractWorker: join(process.env.TALVERO_BUILD!, 'main/text-worker.js'),
});

/** The least that such a search must do. */
async function allProducts() {
  const vector = Float32Array.from(random(DIM));
  let best = 0;
  for (const { vectors } of records.all())
    for (let at = 0; at < vectors.length; at += DIM) {
      let sum = 0;
      for (let i = 0; i < DIM; i++) sum += vector[i]! * vectors[at + i]!;
      best = Math.max(best, sum);
    }
  return best;
}
const search = () => index.search('tiền cọc văn phòng');
show('Search in 60,000 passages', await compare(9, search, allProducts), 'bare products', 'at most 5');

const documents = join(dataDir, 'documents');
mkdirSync(documents);
const paragraphs = Array.from({ length: 10_000 }, () => ({ t: 'p' as const, text: TEXT.slice(0, 300) }));
const bytes = Buffer.from(await buildStructuredDocx(paragraphs));
const path = join(documents, 'long.docx');
writeFileSync(path, bytes);
const read = await compare(
  5,
  () => index.extractFile(path),
  () => extractText(bytes, 'docx'),
);
show('Text of a document of 10,000 paragraphs', read, 'without a process', 'at most 2');
index.dispose();
