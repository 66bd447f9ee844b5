import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { Block, ChatLog, type Entry } from './chat-log.ts';
import { EntryIndex } from './entry-index.ts';

test('every entry is found by its id, whatever came and went', () => {
  const index = new EntryIndex();
  const known = new Map<string, Entry>();
  const block = new Block(new ChatLog('an'));
  for (let step = 0; step < 20_000; step++) {
    const id = `${(step * 7919) % 3_001}`;
    if (step % 3) {
      const entry = { message: { id } as StoredMessage, block };
      index.set(entry);
      known.set(id, entry);
    } else assert.equal(index.delete(id), known.delete(id));
    const other = `${step % 3_001}`;
    assert.equal(index.get(other), known.get(other));
  }
  assert.ok(known.size > 1_000);
});
