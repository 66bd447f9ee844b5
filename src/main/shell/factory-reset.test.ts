import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createFactoryReset } from './factory-reset.ts';

test('a factory reset forgets the device and its messages, and nothing else', t => {
  const folder = mkdtempSync(join(tmpdir(), 'talvero-reset-'));
  t.after(() => rmSync(folder, { recursive: true }));
  for (const name of ['identity.json', 'jira.json', 'data.json.damaged-1'])
    writeFileSync(join(folder, name), '{}');
  mkdirSync(join(folder, 'embeddings.json')); // can't be deleted as a file
  let left: string[] = [];
  createFactoryReset({
    folder,
    store: { flush: () => writeFileSync(join(folder, 'data.json'), '{}') },
    platform: {
      relaunch: () => {
        left = readdirSync(folder);
      },
    },
  })();
  assert.deepEqual(left.sort(), ['embeddings.json', 'jira.json']);
});
