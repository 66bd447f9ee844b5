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

/** What a model thinks aloud is no part of its answer. */
export const withoutThoughts = (answer: string): string =>
  answer.replace(/<think>[\s\S]*?<\/think>/g, '').trim();
