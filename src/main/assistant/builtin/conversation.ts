import type { AiChatRequest } from '../../../shared/bridge/assistant.ts';
import { fields } from '../../../shared/fields.ts';

/** A question as the model takes it: after an answer of its own, or the first. */
export interface Question {
  system: string;
  /** User and model in turn, ending with the model. */
  history: { by: 'user' | 'model'; text: string }[];
  text: string;
}

const ONLY_JSON = '\nRespond with ONLY a valid JSON object, no markdown, no extra text.';

/** Null when nobody asks anything. */
export function questionOf({ system = '', messages, json }: AiChatRequest): Question | null {
  const turns = messages
    .map(message => {
      const { role, content } = fields(message);
      return { role, text: typeof content === 'string' ? content : '' };
    })
    .filter(({ role, text }) => role !== 'system' && text.trim());
  const last = turns.at(-1);
  if (!last) return null;
  const question = { system: json ? system + ONLY_JSON : system, history: [] };
  if (last.role !== 'user')
    return {
      ...question,
      text: turns
        .map(({ text }) => text)
        .join('\n')
        .trim(),
    };
  return { ...question, history: alternating(turns.slice(0, -1)), text: last.text.trim() };
}

/** Models know only conversations in which both speak in turn, and answer after their own last words. */
function alternating(turns: { role: unknown; text: string }[]): Question['history'] {
  const history: Question['history'] = [];
  for (const { role, text } of turns) {
    const by = role === 'user' ? 'user' : 'model';
    const last = history.at(-1);
    if (last?.by === by) last.text += `\n${text}`;
    else history.push({ by, text });
  }
  if (history.at(-1)?.by === 'user') history.pop();
  return history;
}

/** How a model counts. */
export interface Tokens {
  count(text: string): number;
  /** The end of a text, so many tokens long. */
  end(text: string, count: number): string;
}
/** What a model puts around each turn, at most. */
const AROUND_TURN = 8;

/**
 * As much of a conversation as a model can see at once: what is asked now, which stands at the end of a long text, and the
 * turns before it, the newest first.
 */
export function withinRoom(question: Question, room: number, { count, end }: Tokens): Question {
  let left = room - count(question.system) - AROUND_TURN;
  const text = count(question.text) > left ? end(question.text, left) : question.text;
  left -= count(text) + AROUND_TURN;
  const { history } = question;
  let first = history.length;
  // Each question with its answer, since a conversation begins with the user.
  for (; first >= 2; first -= 2) {
    for (const turn of history.slice(first - 2, first)) left -= count(turn.text) + AROUND_TURN;
    if (left < 0) break;
  }
  return { ...question, text, history: history.slice(first) };
}

/** What a model thinks aloud is no part of its answer. */
export const withoutThoughts = (answer: string): string =>
  answer
    .replace(/<(think|thinking|reasoning)>.*?<\/\1>|\[THINK\].*?\[\/THINK\]/gs, '')
    .replace(/^.*?(<\/(think|thinking|reasoning)>|\[\/THINK\])/s, '') // Some servers open it themselves.
    .replace(/^\s*(<(think|thinking|reasoning)>|\[THINK\]).*/s, '') // It had no time for more.
    .trim();
