import assert from 'node:assert/strict';
import { readFileSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { vectorOf } from '../../../test/kit/ai-server.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import type { DocIndexStatus } from '../../shared/bridge/content.ts';
import { buildStructuredDocx } from '../../shared/office/write-docx.ts';
import { extOf, fileId } from '../library/paths.ts';
import type { DocEmbedder, DocIndexDeps, IndexedFile, NoEmbedder } from './deps.ts';
import { createDocIndex } from './doc-index.ts';

/** Knows common words: texts that share some are near each other. */
const embedder = (key = 'builtin:a'): DocEmbedder => ({
  key,
  kind: 'builtin',
  embed: async texts => ({ ok: true, vectors: texts.map(vectorOf) }),
});

/** An index over one root, whose documents are those that lie in it. */
async function openIndex(
  t: TestContext,
  documents: Record<string, string | Uint8Array>,
  more: Partial<DocIndexDeps> = {},
) {
  const dataDir = temporaryFolder();
  const root = { id: 'documents', path: join(dataDir, 'documents'), enabled: true };
  await mkdir(root.path);
  const path = (name: string) => join(root.path, name);
  const files = new Map<string, IndexedFile>();
  /** Returns the library's news of the document. */
  function write(name: string, content: string | Uint8Array) {
    writeFileSync(path(name), content);
    const { size, mtimeMs } = statSync(path(name));
    const file = {
      id: fileId(path(name)),
      path: path(name),
      name,
      ext: extOf(name),
      size,
      mtimeMs,
      rootId: root.id,
    };
    files.set(name, file);
    return file;
  }
  for (const [name, content] of Object.entries(documents)) write(name, content);

  const heard: DocIndexStatus[] = [];
  const desk = {
    ...{ dataDir, root, path, files, write, heard },
    embedder: embedder() as DocEmbedder | NoEmbedder,
    open() {
      const index = createDocIndex({
        ...{ dataDir, throttleMs: 0, onStatus: status => heard.push(status) },
        listFiles: async () => files.values(),
        roots: async () => [root],
        check: async real =>
          [...files.values()].some(file => file.path === real) ? { real, rootId: root.id } : null,
        embedder: () => desk.embedder,
        extractWorker: join(process.env.TALVERO_BUILD!, 'main/text-worker.js'),
        ...more,
      });
      t.after(index.dispose);
      return index;
    },
  };
  return desk;
}

test('documents are found by what they say, and the index knows them again after a start', async t => {
  const docx = await buildStructuredDocx([
    { t: 'p', text: 'Hợp đồng thuê nhà tại Đà Nẵng, tiền cọc ba tháng' },
  ]);
  const desk = await openIndex(t, {
    'thuê nhà.docx': docx,
    'menu.txt': 'Phở bò, bún chả, cà phê sữa đá',
    'empty.txt': ' \n ',
    'broken.pdf': 'no pdf',
    'old.rtf': '{}',
  });
  const index = desk.open();
  assert.equal(index.status().enabled, false);
  assert.ok(
    (await index.setEnabled(true)).ok && (await index.setRoots(['documents', 'documents', 'other'])).ok,
  );
  await index.idle();

  const { files, chunks, skipped, errors, roots, problems } = index.status();
  assert.deepEqual(
    { files, chunks, skipped, errors, roots },
    { files: 2, chunks: 2, skipped: 2, errors: 1, roots: ['documents'] },
  );
  assert.deepEqual(problems, [{ name: 'broken.pdf', reason: 'corrupt' }]);
  assert.equal(desk.heard.at(-1)!.running, false);

  const found = await index.search('tien coc o da nang');
  assert.ok(found.ok && found.mode === 'semantic');
  const [hit] = found.results;
  assert.equal(hit?.name, 'thuê nhà.docx');
  assert.deepEqual(
    hit.hl.map(([from, to]) => hit.snippet.slice(from, to)),
    ['Đà', 'Nẵng', 'tiền', 'cọc'],
  );
  index.dispose();

  let asked = 0;
  desk.embedder = {
    ...embedder(),
    embed: async texts => (asked++, { ok: true, vectors: texts.map(vectorOf) }),
  };
  const again = desk.open();
  again.kick();
  await again.idle();
  assert.equal(asked, 0);
  assert.equal(again.status().files, 2);
  const same = await again.search('tien coc o da nang', { withText: true });
  assert.ok(same.ok && same.results[0]?.text?.startsWith('Hợp đồng'));
});
