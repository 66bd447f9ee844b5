import assert from 'node:assert/strict';
import { test } from 'node:test';
import { message } from '../../../../test/kit/store.ts';
import type { DocSearchHit } from '../../../shared/bridge/content.ts';
import { HOUR_MS } from '../../../shared/units.ts';
import { buildAssistantContext } from './context.ts';

const NOW = new Date(2026, 10, 15, 9, 30).getTime();

/** What the model and the user get to see when these messages and passages are found. */
async function contextOf(
  question: string,
  {
    n = 100,
    messages = [],
    passages = 0,
    isBlind = false,
    passage = {},
    texts = [],
  }: {
    n?: number;
    messages?: { s?: number; z?: number }[];
    passages?: number;
    isBlind?: boolean;
    passage?: Partial<DocSearchHit>;
    /** What was written so many hours ago; the newest comes first. */
    texts?: [hours: number, text: string, by?: string][];
  },
) {
  const found = messages.map(({ s = 0.5, z = 3 }, i) => ({
    s,
    z,
    n,
    m: message({ id: `m${i + 1}`, text: `Tin ${i + 1}`, ts: NOW }),
  }));
  const log = texts.map(([hours, text, senderName]) =>
    message({ text, senderName, ts: NOW - hours * HOUR_MS }),
  );
  const results = Array.from({ length: passages }, (_, i) => {
    const fileId = `d${i + 1}`;
    return {
      fileId,
      name: fileId,
      loc: null,
      cos: 0.6,
      lex: 0,
      score: 1,
      snippet: `Đoạn ${i + 1}`,
      ...passage,
    } as DocSearchHit;
  });
  const context = await buildAssistantContext(
    {
      store: {
        getPeers: () => [{ deviceId: 'yen', name: 'Trần Hải Yến' }] as never,
        getGroups: () => [],
        embeddings: { load: async () => {}, search: () => found },
        texts: () => log,
        recentTexts: (takes, limit) => log.filter(takes).slice(0, limit),
        getEvents: () => [],
        getTasks: () => [],
        getById: () => undefined,
      },
      ai: {
        leavesOffice: () => false,
        embed: async () => (isBlind ? { ok: false, error: 'ai.err.http' } : { ok: true, vectors: [[1]] }),
      },
      self: 'me',
      issues: [],
      names: { chatName: () => '', peerName: (_, claimed = '') => claimed },
      docs: {
        enabled: true,
        sendContent: true,
        search: async () => ({ ok: true, mode: 'semantic', results, indexedFiles: passages }),
      },
    },
    question,
    { now: NOW },
  );
  return {
    sources: context!.sources.map(({ msgId }) => msgId).join(' '),
    told: context!.userContent,
    hint: context!.hint,
  };
}

test('an answer cites messages and passages by the numbers that the model saw', async () => {
  const { sources, told } = await contextOf('Kho', { messages: [{}, {}, {}, {}], passages: 4 });
  assert.equal(sources, 'm1 m2 m3 doc:d1 doc:d2 doc:d3');
  const lines = told.match(/^\[\d+\].*(Tin|Đoạn) \d/gm)!;
  assert.deepEqual(
    lines.map(line => line.replace(/\(.*\) /, '')),
    ['[1] Tin 1', '[2] Tin 2', '[3] Tin 3', '[4] Đoạn 1', '[5] Đoạn 2', '[6] Đoạn 3'],
  );
  assert.equal((await contextOf('Kho', { passages: 4 })).sources, 'doc:d1 doc:d2 doc:d3 doc:d4');
});

test('of a document that the question names the whole passage is read', async () => {
  const text = `${'Điều khoản chung. '.repeat(80)}Tổng cộng 178 triệu.`;
  const ask = (isNamed: boolean) =>
    contextOf('HĐ-2024/123 bao nhiêu?', { passages: 2, passage: { fileId: 'd', cos: 0.1, text, isNamed } });
  assert.ok((await ask(true)).told.includes('178 triệu'));
  assert.equal((await ask(false)).sources, '');
});

test('a passage is read with what its document begins with', async () => {
  const row = { name: 'phép.csv', text: 'NV0088,Linh,9', head: 'Mã NV,Họ tên,Ngày phép' };
  const { told } = await contextOf('Linh còn mấy ngày phép?', { passages: 2, passage: row });
  assert.equal(told.match(/\) Mã NV,Họ tên,Ngày phép … NV0088,Linh,9\n/g)?.length, 2);

  // Of the others there are only parts, chosen by what isn't said in the whole document anyway.
  const filler = 'Hai bên thực hiện đúng các phụ lục. ';
  const clause = {
    name: 'Hợp đồng thuê kho Sao Mai.docx',
    text: `Hợp đồng thuê kho Sao Mai. ${filler.repeat(40)}Chậm thì phạt 0,3%. ${filler.repeat(20)}Hết.`,
    head: 'Số: 017',
  };
  const of = await contextOf('Hợp đồng thuê kho Sao Mai phạt bao nhiêu?', { passages: 5, passage: clause });
  const lines = of.told.match(/^\[\d\].*/gm)!;
  assert.match(lines[0]!, /\) Số: 017 … Hợp đồng thuê kho .* phạt 0,3%.* Hết\.$/);
  for (const line of lines.slice(1)) assert.match(line, /\) … (?!.*Hết).* phạt 0,3%/);
  assert.ok(of.told.length < 4_500);
});

test('only messages that stand out tell something', async () => {
  const cases: [
    why: string,
    question: string,
    n: number,
    messages: { s?: number; z?: number }[],
    sources: string,
  ][] = [
    [
      'few messages',
      'Kho',
      11,
      [
        { s: 0.35, z: 0 },
        { s: 0.34, z: 9 },
      ],
      'm1',
    ],
    ['nothing stands out', 'Kho', 12, [{ s: 0.9, z: 2.2 }, { z: 2 }], ''],
    ['one stands out', 'Kho', 12, [{ s: 0.2, z: 2.3 }, { z: 1.5 }, { z: 1.4 }], 'm1 m2'],
    ['among those of a day', 'Kho hôm nay', 12, [{ z: 1.6 }, { z: 1.4 }], 'm1'],
    ['many', 'Kho', 12, Array(7).fill({}), 'm1 m2 m3 m4 m5'],
  ];
  for (const [why, question, n, messages, sources] of cases)
    assert.equal((await contextOf(question, { n, messages })).sources, sources, why);
});

test('words find what was said, also where the AI only writes', async () => {
  const texts: [number, string, string?][] = [
    ...Array.from({ length: 90 }, (_, i): [number, string] => [
      i,
      i % 2 ? 'Xong chưa em' : `Gửi hợp đồng ${i}`,
    ]),
    [17, 'Sáng mai 11h họp toàn công ty ở phòng lớn nhé mọi người'],
    [300, 'HĐ-2024/017 khách ký rồi'],
    [300, 'HĐ-2024/018 khách chưa ký'],
    [400, 'Số tài khoản cô Yến là 0071000987654'],
    [600, 'Trọng lượng mỗi kiện không quá 25 kg, quá là hãng bay tính thêm tiền đấy em nhé'],
  ];
  for (const [question, answer] of [
    ['Hôm nay họp lúc mấy giờ?', /^Context:\n\[1\] \(16:30 14.11\) Sáng mai 11h họp/],
    ['Số tài khoản cô Yến?', /0071000987654/],
    ['Trọng lượng kiện hàng tối đa?', /25 kg/],
    ['Hợp đồng 017 ký chưa?', /^Context:\n\[1\] [^\n]*017[^\n]*\n\nQuestion/],
    ['Hợp đồng 019 ký chưa?', /^\(No matching context/],
    ['Thời tiết Hà Nội thế nào?', /^\(No matching context/],
  ] as const)
    assert.match((await contextOf(question, { texts, isBlind: true })).told, answer);

  // "Yến Sào" is a company, and what Yến has written is hers though she doesn't say so.
  texts.push([500, 'Bên Yến Sào báo giá 2 triệu'], [501, 'STK: 19034567', 'Trần Hải Yến']);
  for (const question of ['yen sao bao gia bao nhieu', 'Tóm tắt tin nhắn về yến sào', 'yến sào có gì mới'])
    assert.match((await contextOf(question, { texts })).told, /^Context:\n.*2 triệu/, question);
  assert.match((await contextOf('stk yen', { texts })).told, /^Context:\n.*19034567/);

  const vector = { texts, messages: [{}] };
  assert.doesNotMatch((await contextOf('Hợp đồng 017 ký chưa?', vector)).told, /Tin 1/);
});

test('where the AI only writes, an answer without sources tells why', async () => {
  const messages = [{}];
  const blind = await contextOf('Kho', { messages, isBlind: true });
  assert.deepEqual([blind.sources, blind.hint], ['', 'noSearch']);
  assert.equal((await contextOf('Kho', { messages, isBlind: true, passages: 1 })).hint, undefined);
  assert.equal((await contextOf('Kho', {})).hint, 'docsNotFound');
  assert.equal((await contextOf('Tóm tắt tin nhắn hôm nay', {})).hint, undefined);
});
