import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { openLibrary } from '../../../test/kit/library.ts';
import { checkRecv } from './gate.ts';
import { createRecords } from './list/records.ts';
import { createNewFiles } from './new-files.ts';

const KILLS = 5;
const SIZE = 1_000_000;
const isWhole = (text: string) => text.length === SIZE && text === text[0]!.repeat(SIZE);

/** Another process running this file: saves a document and makes new ones beside it, without end. */
async function write(folder: string) {
  const { library } = openLibrary(
    { after() {} },
    {},
    {
      dataDir: join(folder, 'data'),
      builtinRoots: () => [{ id: 'documents', path: join(folder, 'documents') }],
    },
  );
  const path = join(folder, 'documents/a.txt');
  const newFiles = createNewFiles({ toFile: createRecords(() => []).toFile, add() {} });
  const source = await checkRecv(path);
  for (let i = 0; ; i++) {
    const text = String.fromCharCode(97 + (i % 26)).repeat(SIZE);
    const now = await library.stat(path);
    if (!now.ok || !(await library.writeText(path, text, now.mtimeMs)).ok) throw new Error('not saved');
    if (i % 5 === 0) await newFiles.writeBeside(source, `${process.pid}`, 'txt', Buffer.from(text));
    console.log(i);
  }
}

if (process.argv[2] === 'write') await write(process.argv[3]!);
else
  test('a process killed while it saves leaves only whole documents and versions', async t => {
    const { folder, documents, dataDir } = openLibrary(t, { 'a.txt': 'a'.repeat(SIZE) });
    for (let kill = 0; kill < KILLS; kill++) {
      const writer = spawn(process.execPath, [fileURLToPath(import.meta.url), 'write', folder], {
        stdio: ['ignore', 'pipe', 'inherit'],
        env: { ...process.env, NODE_OPTIONS: '' },
      });
      await once(writer.stdout, 'data');
      await pause(Math.random() * 60);
      writer.kill('SIGKILL');
      await once(writer, 'close');
      for (const at of [documents, join(dataDir, 'fm-backup')])
        for (const name of readdirSync(at).filter(name => !name.startsWith('.') && !name.endsWith('.src')))
          assert.ok(isWhole(readFileSync(join(at, name), 'utf8')), name);
    }
    assert.ok(readdirSync(documents).length > KILLS);
  });
