import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AiTurn } from '../../../shared/bridge/assistant.ts';
import { questionOf, withoutThoughts } from './conversation.ts';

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
  assert.equal(withoutThoughts('<think>\nHm.\n</think>\n\nXin chào <think></think>'), 'Xin chào');
});
