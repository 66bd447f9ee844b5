import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { message } from '../../../../test/kit/store.ts';
import { LOCALES } from '../../../shared/texts.ts';
import { looksLikeBrowse, matchesFilter, parseQuery, parseTimeRange } from './filter.ts';
import { matchEntities } from './names.ts';
import { looksLikeDocQuestion } from './passages.ts';
import { asksForPlans } from './plans.ts';

/** A Sunday. */
const NOW = new Date(2026, 10, 15, 9, 30).getTime();
const day = (month: number, date: number) => new Date(2026, month - 1, date).getTime();

const times: [question: string, from: number, to: number, label: string][] = [
  ['Hôm nay có gì mới?', day(11, 15), day(11, 16), 'hôm nay'],
  ["Show me today's messages", day(11, 15), day(11, 16), 'hôm nay'],
  ['Sáng nay có ai nhắn gì không?', day(11, 15), day(11, 16), 'hôm nay'],
  ['Tối qua Bình gửi gì', day(11, 14), day(11, 15), 'hôm qua'],
  ['toi qua binh gui gi', day(11, 14), day(11, 15), 'hôm qua'],
  ['Tuần rồi chốt giá bao nhiêu?', day(11, 2), day(11, 9), 'tuần trước'],
  ['hom qua Binh noi gi', day(11, 14), day(11, 15), 'hôm qua'],
  ['What came the day before yesterday?', day(11, 13), day(11, 14), 'hôm kia'],
  ['last week', day(11, 2), day(11, 9), 'tuần trước'],
  ['Tuần này phải làm gì', day(11, 9), day(11, 16), 'tuần này'],
  ['tháng trước', day(10, 1), day(11, 1), 'tháng trước'],
  ['this month', day(11, 1), day(12, 1), 'tháng này'],
  ['3 ngày qua', day(11, 13), day(11, 16), '3 ngày qua'],
  ['last 3 days', day(11, 13), day(11, 16), '3 ngày qua'],
  ['Bình nói gì 3 ngày trước?', day(11, 12), day(11, 16), '3 ngày qua'],
  ['0 days ago', day(11, 15), day(11, 16), '1 ngày qua'],
  ['past 500 days', new Date(2025, 10, 16).getTime(), day(11, 16), '365 ngày qua'],
  ['gần đây', day(11, 9), day(11, 16), 'gần đây (7 ngày)'],
];
test('reads the time that a question speaks of', () => {
  for (const [question, from, to, label] of times) {
    const { topic: _, ...range } = parseTimeRange(question, NOW)!;
    assert.deepEqual(range, { from, to, label }, question);
  }
  for (const question of [
    'Ai giữ chìa khoá?',
    '3 ngày quan trọng nhất',
    'Ai nhắn tôi qua email?',
    'Ai đem qua kho?',
    'todays',
    '',
  ])
    assert.equal(parseTimeRange(question, NOW), null, question);
});

const office = [
  { id: 'binh', name: 'Trần Văn Bình' },
  { id: 'tin', name: 'Lê Tín' },
  { id: 'tien', name: 'Phạm Minh Tiến' },
  { id: 'hoa', name: 'Nguyễn Thị Hoà' },
  { id: 'lan1', name: 'Vũ Lan' },
  { id: 'lan2', name: 'Đỗ Thị Lan' },
  { id: 'an', name: 'Hoàng An' },
  { id: 'may', name: 'PC-Kho Dung' },
  { id: 'ketoan', name: 'Phòng Kế toán' },
  { id: 'mark', name: 'Marketing' },
  { id: 'will', name: 'Will' },
  { id: 'hoa2', name: 'Lê Hoa' },
  { id: 'thu', name: 'Ngô Thị Thu' },
  { id: 'quy', name: 'Đinh Văn Quý' },
  { id: 'tuan', name: 'Hồ Tuấn' },
  { id: 'mai', name: 'Nguyễn Thị Mai' },
  { id: 'trong', name: 'Lê Văn Trọng' },
];
const named: [question: string, ids: string][] = [
  ['Hôm qua Bình nói gì?', 'binh'],
  ['hom qua binh noi gi', 'binh'],
  ['BÌNH đã gửi báo giá chưa', 'binh'],
  ['Chị Hòa nhắn gì', 'hoa'],
  ['Có tin nhắn nào mới không?', ''], // not Tín
  ['Tín nói gì?', 'tin'],
  ['Tiến độ dự án thế nào?', ''], // not Tiến
  ['Tiến báo tiến độ chưa?', 'tien'],
  ['Nội dung họp hôm qua', ''], // not Dung
  ['Dung gửi gì', 'may'],
  ['hoa nhan gi', ''], // Hoà or Hoa
  ['Doanh thu quý 3 bao nhiêu?', ''], // neither Thu nor Quý
  ['Thu báo doanh thu chưa?', 'thu'],
  ['tuan truoc co gi moi', ''], // not Tuấn
  ['tuan noi gi tuan truoc', 'tuan'],
  ['Lan nói gì?', ''], // there are two
  ['Vũ Lan nói gì?', 'lan1'],
  ['An nói gì?', ''], // too short to be sure
  ['hoang an noi gi', 'an'],
  ['phong ke toan co gi moi', 'ketoan'],
  ['Kế toán có gì mới', 'ketoan'],
  ['Marketing và Bình bàn gì', 'binh mark'],
  ['Hợp đồng với Bình Minh trị giá bao nhiêu?', ''], // companies
  ['Thái Bình giao hàng chưa?', ''],
  ['Bình, Dung họp chưa?', 'binh may'],
  ['Nhờ Bình gửi Văn Tiến báo giá', 'binh'],
  ['BÌNH MINH GỬI GÌ', ''],
  ['có gì mới về sao mai', ''],
  ['đã thanh toán cho bình minh chưa', ''],
  ['minh tiến gửi gì', 'tien'], // some are called by two names
  ['mai nói gì', 'mai'],
  ['chị mai kho nhắn gì', 'mai'],
  ['tin nhắn của mai tuần trước', 'mai'],
  ['mai có họp không', ''], // tomorrow
  ['mai mấy giờ họp', ''],
  ['trọng lượng bao nhiêu', ''],
  ['Tin nhắn của Công ty', ''],
  ['Xem Tiến độ dự án', ''],
  ['what did binh say', 'binh'],
  ['pesan dari binh', 'binh'],
  ['mensagens do binh', 'binh'],
  ['Will it rain?', ''],
  ['', ''],
];
test('reads whom a question names, and takes no everyday word for a name', () => {
  for (const [question, ids] of named)
    assert.equal((parseQuery(question, office, NOW).chatIds ?? []).join(' '), ids, question);
});

test('a message lies in the time and the chats of a question', () => {
  const filter = parseQuery('Hôm qua Bình nói gì?', office, NOW);
  assert.deepEqual([filter.timeLabel, filter.names], ['hôm qua', ['Trần Văn Bình']]);
  const yesterday = day(11, 14);
  const cases: [why: string, fields: Parameters<typeof message>[0], isIn: boolean][] = [
    ['received', { ts: yesterday }, true],
    ['own, in the same chat', { ts: yesterday, out: true }, true],
    ['in a group', { ts: yesterday, peerId: 'ketoan', from: 'binh' }, true],
    ['of somebody else', { ts: yesterday, peerId: 'ketoan', from: 'tin' }, false],
    ['of today', { ts: day(11, 15) }, false],
    ['of a computer whose clock is wrong', { ts: day(1, 1), heardTs: yesterday }, true],
    ['of such a one, and late', { ts: day(1, 1), lateTs: yesterday }, true],
  ];
  for (const [why, given, isIn] of cases) assert.equal(matchesFilter(message(given), filter), isIn, why);
});

test('tells what a question is after', () => {
  for (const question of ['Tóm tắt hôm nay', "What's new?", 'summarise', 'Bình nhắn gì'])
    assert(looksLikeBrowse(question), question);
  for (const question of ['Giá thuê kho bao nhiêu', 'Who has the messenger?'])
    assert(!looksLikeBrowse(question), question);
  for (const question of ['Hợp đồng thuê kho', 'ở trang 3', 'the PDF', 'timesheet.xlsx'])
    assert(looksLikeDocQuestion(question), question);
  for (const question of ['profile của Bình', 'trang phục', 'timesheet'])
    assert(!looksLikeDocQuestion(question), question);
});

test('a meeting is none of the words that begin alike', () => {
  for (const question of ['Mai họp mấy giờ?', 'mai hop may gio', 'Tôi còn việc gì?', 'What are my tasks?'])
    assert(asksForPlans(question), question);
  for (const question of ['Giá trị hợp đồng?', 'Hop dong thue kho', 'Quy định giờ làm việc', 'Eventually?'])
    assert(!asksForPlans(question), question);
});

test('what the assistant suggests to ask is understood in every language', () => {
  for (const locale of LOCALES) {
    const texts = JSON.parse(readFileSync(`locales/${locale}/assistant.json`, 'utf8'));
    const [today, recently, soon] = [1, 2, 3].map(n => texts[`ai.chip${n}`]);
    assert.equal(parseTimeRange(today, NOW)?.label, 'hôm nay', today);
    assert.equal(parseTimeRange(recently, NOW)?.label, 'gần đây (7 ngày)', recently);
    assert(asksForPlans(recently) && asksForPlans(soon), recently);
    assert(!asksForPlans(today), today);
    for (const question of [today, recently]) {
      assert(looksLikeBrowse(question), question);
      assert.deepEqual(matchEntities(question, office), [], question);
    }
  }
});
