import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import type { AiChatRequest } from '../../shared/bridge/assistant.ts';

/** The texts that AI was given; it answers with their first letters, or with a text that has stars itself. */
const asked: string[] = [];
/** Who waits for an answer that doesn't come. */
const silent = new Map<string, () => void>();
Object.assign((globalThis as any).talvero, {
  ai: {
    chatCancel: async (streamId: string) => silent.get(streamId)!(),
    async chatStream(streamId: string, { messages }: AiChatRequest) {
      const { content } = messages[0]!;
      if (!content) await new Promise<void>(resolve => silent.set(streamId, resolve));
      asked.push(content);
      const text = content.includes('*') ? content : ` **${content[0]}** `;
      return { ok: true, text, ...(content.startsWith('c') && { isCut: true }) };
    },
  },
});
const { aiHasAnswered, aiState } = await import('../shell/ai-readiness.ts');
const { isInOwnLanguage, toTranslate } = await import('./writing/language.ts');
const { nothingYet, write, writtenHtml } = await import('./written.ts');

const lines = ['a', 'b', 'c'].map(letter => letter.repeat(800));
const nobody = () => {};

test('what is in the window’s language needs no translation', () => {
  const texts = {
    vi: 'Phiếu thu số 12: đã nhận đủ tiền hàng tháng 3',
    en: 'Please return the signed form to the office by Friday',
    id: 'Mohon kembalikan formulir ini ke kantor dengan tanda tangan',
    pt: 'Favor devolver o formulário assinado no escritório até sexta',
    th: 'กรุณาส่งแบบฟอร์ม ที่ลงนามแล้ว คืนสำนักงาน',
  };
  for (const locale of Object.keys(texts))
    for (const [language, text] of Object.entries(texts))
      assert.equal(isInOwnLanguage(text, locale), language === locale, `${language} for ${locale}`);
  assert.equal(isInOwnLanguage('AnPhu-T7', 'en'), false);
});

test('the AI stops writing what nobody wants any more', async () => {
  const unwanted = nothingYet();
  const written = write(unwanted, [{ messages: [{ role: 'user', content: '' }] }], nobody);
  unwanted.stop!();
  await written;
  assert.equal(unwanted.stop, undefined);
  asked.length = 0;
});

test('a server that has translated something can be reached, whatever was before', async () => {
  aiHasAnswered({ ok: false, error: 'ai.err.network' });
  await write(nothingYet(), toTranslate('abc'), nobody);
  assert.equal(aiState.failure, null);
  asked.length = 0;
});

test('headings and bold words lose their marks, and passwords keep them', async () => {
  const translation = nothingYet();
  await write(translation, toTranslate('## Kho\n**Wi-Fi:** Ab**1**c # 5'), nobody);
  assert.equal(translation.text, 'Kho\nWi-Fi: Ab**1**c # 5');
  asked.length = 0;
});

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
