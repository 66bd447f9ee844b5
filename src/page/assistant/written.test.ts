import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import type { AiChatRequest } from '../../shared/bridge/assistant.ts';

/** The texts that AI was given; it answers with their first letters. */
const asked: string[] = [];
Object.assign((globalThis as any).talvero, {
  ai: {
    async chatStream(_: string, { messages }: AiChatRequest) {
      const { content } = messages[0]!;
      asked.push(content);
      return { ok: true, text: ` ${content[0]} `, ...(content.startsWith('c') && { isCut: true }) };
    },
  },
});
const { aiState } = await import('../shell/ai-readiness.ts');
const { toTranslate } = await import('./writing/language.ts');
const { nothingYet, write, writtenHtml } = await import('./written.ts');

const lines = ['a', 'b', 'c'].map(letter => letter.repeat(800));
const nobody = () => {};

test('the built-in AI translates a long text part by part, as long as somebody wants it', async () => {
  aiState.mode = 'builtin';
  const whole = nothingYet();
  await write(whole, toTranslate(lines.join('\n')), nobody);
  assert.deepEqual([asked.splice(0), whole.text, whole.isWriting], [lines, 'a\nb\nc', false]);
  assert.match(String(writtenHtml(whole, '')), /The end is missing/);

  await write(nothingYet(), toTranslate(lines.join('\n')), nobody, () => !asked.length);
  assert.deepEqual(asked.splice(0), lines.slice(0, 1));

  aiState.mode = 'cloud';
  const text = lines.join('\n\n');
  await write(nothingYet(), toTranslate(text), nobody);
  assert.deepEqual(asked, [text]);
});
