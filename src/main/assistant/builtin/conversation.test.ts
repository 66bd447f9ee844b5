import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AiTurn } from '../../../shared/bridge/assistant.ts';
import { questionOf, withinRoom, withoutThoughts } from './conversation.ts';

const user = (content: string): AiTurn => ({ role: 'user', content });
const model = (content: string): AiTurn => ({ role: 'assistant', content });

test('the model is asked the last turn, after a conversation in which both spoke in turn', () => {
  for (const [why, messages, text, history] of [
    ['a first question', [user(' A ')], 'A', []],
    ['a question that was never answered', [user('A'), user('B')], 'B', []],
    ['an answer before', [user('A'), model('X'), user('B')], 'B', ['user A', 'model X']],
    [
      'several turns of one side',
      [user('A'), user('B'), model('X'), model('Y'), user('C')],
      'C',
      ['user A\nB', 'model X\nY'],
    ],
    ['no question at the end', [user('A'), model('X')], 'A\nX', []],
    ['blank turns between', [user('A'), model(' '), { role: 'system', content: 'S' }, user('B')], 'B', []],
  ] as const) {
    const question = questionOf({ messages: [...messages] });
    assert.deepEqual(
      { text: question?.text, history: question?.history.map(({ by, text }) => `${by} ${text}`) },
      { text, history },
      why,
    );
  }
  assert.equal(questionOf({ messages: [{ role: 'system', content: 'S' }, user(' ')] }), null);
  assert.equal(questionOf({ messages: [null, { role: 'user' }] as unknown as AiTurn[] }), null);
});

test('whoever wants JSON says so to the model', () => {
  assert.equal(questionOf({ system: 'S', messages: [user('A')] })?.system, 'S');
  assert.match(questionOf({ system: 'S', messages: [user('A')], json: true })!.system, /^S\n.*JSON/);
});

test('what a model thinks aloud is no part of its answer', () => {
  for (const [answer, said] of [
    ['<think>\nHm.\n</think>\n\nXin chào <think></think>', 'Xin chào'],
    ['Hm.\n</think>\nXin chào', 'Xin chào'],
    ['<think>Hm', ''],
    ['<thinking>Hm</thinking>[THINK]Hm[/THINK]Xin chào', 'Xin chào'],
    ['Hm.</reasoning>Xin chào', 'Xin chào'],
    ['The tag <think> begins it', 'The tag <think> begins it'],
  ])
    assert.equal(withoutThoughts(answer!), said);
});

test('of a long conversation the model sees what is asked, and the newest turns', () => {
  const words = (text: string) => text.split(' ').filter(Boolean);
  const tokens = {
    count: (text: string) => words(text).length,
    end: (text: string, count: number) => words(text).slice(-count).join(' '),
  };
  const history = ['A', 'X '.repeat(50), 'B', 'Y'].map((text, i) => ({
    by: i % 2 ? ('model' as const) : ('user' as const),
    text,
  }));
  const seen = (text: string, room: number) => {
    const kept = withinRoom({ system: 'S', history, text }, room, tokens);
    return [kept.text, kept.history.map(({ text }) => text[0]).join('')];
  };
  assert.deepEqual(seen('one two', 200), ['one two', 'AXBY']);
  assert.deepEqual(seen('one two', 50), ['one two', 'BY']);
  assert.deepEqual(seen('one two', 20), ['one two', '']);
  assert.deepEqual(seen(`${'context '.repeat(90)}the question`, 11), ['the question', '']);
});
