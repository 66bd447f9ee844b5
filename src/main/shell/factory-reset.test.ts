import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { createFactoryReset } from './factory-reset.ts';

test('a factory reset forgets the device, its messages and its shares, and nothing else', async () => {
  const folder = temporaryFolder();
  const files = ['identity.json', 'jira.json', 'data.json.damaged-1', 'share.json', 'share-log.1.jsonl'];
  for (const name of files) writeFileSync(join(folder, name), '{}');
  for (const name of ['thumbs/previews', 'share-tmp/an']) mkdirSync(join(folder, name), { recursive: true });
  mkdirSync(join(folder, 'embeddings.json')); // can't be deleted as a file
  let left: string[] = [];
  await createFactoryReset({
    folder,
    chat: { handOverGroups: async () => {} },
    store: { flush: () => writeFileSync(join(folder, 'data.json'), '{}') },
    platform: {
      relaunch: () => {
        left = readdirSync(folder);
      },
    },
  })();
  assert.deepEqual(left.sort(), ['embeddings.json', 'jira.json']);
});
