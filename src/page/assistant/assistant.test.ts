import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';

const { taskTitleFromAnswer } = await import('./conversation/task-title.ts');
const { belowAnswer } = await import('./conversation/below-answer.ts');
const { gpuText, sizeText } = await import('./settings/model-rows.ts');
const { aiStatus } = await import('./settings/status.ts');
const { aiState } = await import('../shell/ai-readiness.ts');

const LONG = `${'việc '.repeat(20)}này`;
for (const [answer, title] of [
  ['Send the report [1]. Then call Dat.', 'Send the report.'],
  ['\n[1] Meeting is at 9h. Bring the report.', 'Meeting is at 9h.'],
  ['- **Duyệt phiếu chi** trước 17:00 [12]\n- Gọi cho An', 'Duyệt phiếu chi trước 17:00'],
  ['Huy và Đạt giao cho bạn:\n\n- Ký phiếu PC-117 [1]\n- Gọi cho An', 'Ký phiếu PC-117'],
  ['Bạn có hai việc:\n1. **Gọi cho An** [2]\n2. Nộp báo cáo', 'Gọi cho An'],
  ['Version 2.5 is ready', 'Version 2.5 is ready'],
  [LONG, `${LONG.slice(0, 77).trimEnd()}…`],
  [`${'x'.repeat(76)}👍👍👍`, `${'x'.repeat(76)}…`],
  [' [1]\n', ''],
] as const)
  test(`a task made of "${answer.slice(0, 20).trim()}"`, () =>
    assert.equal(taskTitleFromAnswer(answer), title));

const both = { gen: true, embed: true };
for (const [mode, { builtin = both, localUrl = '', cloudUrl = '' }, look, text] of [
  ['off', {}, 'off', 'ai.stOff'],
  ['builtin', {}, 'ok', 'ai.stReadyBuiltin'],
  ['builtin', { builtin: { gen: false, embed: true } }, 'warn', 'ai.stNeedModel'],
  ['builtin', { builtin: { gen: true, embed: false } }, 'warn', 'ai.stNeedModel'],
  ['local', { cloudUrl: 'https://c' }, 'warn', 'ai.stNeedUrl'],
  ['local', { localUrl: 'http://l' }, 'ok', 'ai.stReadyLocal'],
  ['local', { localUrl: 'https://ai.example/v1' }, 'ok', 'ai.stReadyCloud'],
  ['cloud', { localUrl: 'http://l' }, 'warn', 'ai.stNeedUrl'],
  ['cloud', { cloudUrl: 'https://c' }, 'ok', 'ai.stReadyCloud'],
] as [typeof aiState.mode, { builtin?: typeof both; localUrl?: string; cloudUrl?: string }, string, string][])
  test(`the status is ${text} with ${mode}`, () => {
    const endpoints = { localUrl, cloudUrl, cloudKeySet: false };
    assert.deepEqual(aiStatus({ ...aiState, mode, builtin, endpoints }), { look, text });
  });

test('sizes are told as people know them', () => {
  assert.deepEqual([508, 1023, 1120, 5417].map(sizeText), ['508 MB', '1023 MB', '1.1 GB', '5.3 GB']);
  const gpu = (vramMB: number) => gpuText({ backend: 'vulkan', name: 'Iris', vramMB });
  assert.deepEqual([gpu(6144), gpu(6000)], ['Iris 6 GB', 'Iris 5.9 GB']);
});

test('what a colleague wrote stands below an answer as text, under the number that the answer gives it', () => {
  const below = (more: object) =>
    String(
      belowAnswer({
        id: 'm',
        peerId: 'ai:chat:1',
        ts: 1,
        out: false,
        kind: 'text',
        text: 'Có',
        ...more,
      } as StoredMessage),
    );
  const doc = { fileId: 'f', path: '/a', name: '<i>a</i>.pdf', loc: { k: 'page' as const, n: 3 } };
  const shown = below({
    aiSources: [
      { msgId: 'a', peerId: 'p', snippet: '<img src=x>' },
      { msgId: 'doc:f', peerId: '', snippet: '"b"', doc },
    ],
  });
  assert.match(
    shown,
    /\[1\].*&lt;img src=x&gt;.*\[2\].*&lt;i&gt;a&lt;\/i&gt;\.pdf<\/b> · Page 3 &quot;b&quot;/s,
  );
  assert.match(
    below({ aiPart: { used: 59, total: 1300, from: new Date().setHours(15, 25) } }),
    /newest 59 of 1,300 were read, from 15:25 on/,
  );
  assert.match(below({ aiHint: 'noSearch' }), /can&#39;t search.*data-answer="settings"/s);
  assert.doesNotMatch(below({ aiHint: 'of a later version' }), /answer-hint/);
  assert.equal(below({ out: true }), 'false');
  assert.equal(below({ peerId: 'an' }), 'false');
});
