import assert from 'node:assert/strict';
import { test } from 'node:test';
import { collectMentions, mentionChoices, splitMentions, unfinishedMention } from './mentions.ts';

const ALL = 'Tất cả';
const member = (deviceId: string, name: string, apart = name) => ({ deviceId, name, apart });
const an = member('a', 'An');
const anh = member('b', 'Anh Thư');
const hoan = member('c', 'Trần Hoàn');
const me = member('me', 'Minh Châu');
const lans = [member('d', 'Lan', 'Lan 0FEE'), member('e', 'Lan', 'Lan 4587')];

for (const [text, offered] of [
  ['Chào @', `${ALL}, An, Anh Thư`],
  ['Chào @ANH', 'Anh Thư'],
  ['Chào @thu', 'Anh Thư'],
  ['Chào @tat', ALL],
  ['Chào @tất', ALL],
  ['Chào @An ', null],
  ['Chào @anh t', 'Anh Thư'],
  ['Chào @tất c', ALL],
  ['Chào @An ơi, thư', null],
  ['Chào @@th', 'Anh Thư'],
  ['Chào @x', null],
  ['Chào An', null],
] as const)
  test(`"${text}" offers ${offered ?? 'nobody'}`, () => {
    const choices = mentionChoices(text, [an, anh], ALL);
    const names = choices && [...(choices.everyone ? [ALL] : []), ...choices.members.map(one => one.name)];
    assert.equal(names?.join(', ') ?? null, offered);
  });

test('one other member alone is not everyone', () => {
  assert.deepEqual(mentionChoices('@', [an], ALL), { everyone: false, members: [an] });
});

test('a name that begins like the word comes before one that only holds it', () => {
  assert.deepEqual(mentionChoices('@an', [hoan, an], ALL)?.members, [an, hoan]);
});

test('a chosen name replaces only what is being written of it', () => {
  assert.equal(unfinishedMention('Hỏi @an rồi @th'), '@th');
  assert.equal(unfinishedMention('Hỏi @an rồi @anh t'), '@anh t');
});

for (const [text, ids] of [
  ['Không ai', undefined],
  ['@Tất cả đọc nhé', ['a', 'b', 'd', 'e']],
  ['Hỏi @An', ['a']],
  // The longer name begins with the shorter one.
  ['Hỏi @Anh Thư', ['b']],
  ['Hỏi @Lan 4587', ['e']],
  ['@An ơi, @Lan 0FEE và @Lan 4587', ['a', 'd', 'e']],
  ['Nhờ @Lan', ['d', 'e']],
  ['@thư ơi, gửi @lan nhé', ['b', 'd', 'e']],
  ['@tat ca: họp', ['a', 'b', 'd', 'e']],
  ['Thư gửi lan@thu.vn, @Thương, @châu', undefined],
] as const)
  test(`"${text}" mentions ${ids?.length ?? 0}`, () => {
    assert.deepEqual(collectMentions(text, [me, an, anh, ...lans], 'me', ALL), ids);
  });

test('a part of a name calls whoever alone has it', () => {
  const people = [
    ...['Nguyễn Thị Lan', 'Trần Thị Hoa', 'Trần Ngọc Lan', 'สมชาย ใจดี', 'An'],
    ...['Lê Anh Thư', 'Vũ Hùng', 'Vũ Hưng'],
  ].map(name => member(name, name));
  for (const [text, called] of [
    ['@hoa, @Lan', 'Trần Thị Hoa'],
    ['@Ngọc Lan ơi', 'Trần Ngọc Lan'],
    ['@trần', undefined],
    ['ฝาก@สมชายช่วยดู', 'สมชาย ใจดี'],
    ['@Anh Thư ơi', 'Lê Anh Thư'],
    ['@Hùng ơi', 'Vũ Hùng'],
    ['@hung ơi', undefined],
    ['@anh Hùng ơi, @chi Hoa', 'Trần Thị Hoa,Vũ Hùng'],
    ['@Chị hoa ơi', 'Trần Thị Hoa'],
    ['@Anh hoa cưới về rồi', 'Lê Anh Thư'],
    ['ฝาก@พี่สมชายช่วยดู', 'สมชาย ใจดี'],
    ['@Hòa ơi', undefined],
    ['https://clip.vn/@hoa/video, tat@tất cả', undefined],
  ] as const)
    assert.equal(collectMentions(text, people, 'me', ALL)?.join(), called, text);
});

test('a longer name calls nobody who is called as it begins', () => {
  const people = [
    'Minh',
    'Minh Anh',
    'Peter Hall',
    'Peter Hallam',
    'Anh',
    'Mai',
    'João da Silva Costa',
    'João Reis',
  ].map(name => member(name, name));
  for (const [text, called] of [
    ['@Minh Anh ơi', 'Minh Anh'],
    ['@Minh, hỏi @Minh Anh', 'Minh,Minh Anh'],
    ['@Minh anh Long đâu rồi?', 'Minh'],
    ['@minh anh ơi', 'Minh Anh'],
    ['@Minh\u00a0Anh gửi bảng giá rồi nhé', 'Minh'], // chosen from the list
    ['@Anh\u00a0Mai gửi chưa?', 'Anh'],
    ['@João da Silva, pode ver?', 'João da Silva Costa'],
    ['@Peter Hallam: welcome', 'Peter Hallam'],
    ['@Peter Hall', 'Peter Hall'],
  ] as const)
    assert.equal(collectMentions(text, people, 'me', ALL)?.join(), called, text);
});

test('whole names are told apart from the text around them', () => {
  assert.deepEqual(splitMentions('a@b @An Thư, @Anh@An', ['@An Thư', '@An']), [
    'a@b ',
    '@An Thư',
    ', ',
    '@An',
    'h',
    '@An',
    '',
  ]);
  assert.deepEqual(splitMentions('Chào', []), ['Chào']);
});
