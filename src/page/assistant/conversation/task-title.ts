import { withoutSources } from '../../../shared/assistant.ts';
import { cut } from '../../../shared/cut.ts';

const LONGEST = 80;

/**
 * The first sentence of an answer, without its references to sources and the marks of its look. "You have two tasks:" only
 * leads to the first of them.
 */
export function taskTitleFromAnswer(answer: string): string {
  const lines = withoutSources(answer)
    .replace(/\*\*|`/g, '')
    .split(/[\r\n]+/);
  const said = lines
    .map(each => each.replace(/^\s*(?:(?:[-*•#]+|\d{1,2}[.)])\s+)?/, '').trim())
    .filter(each => each);
  const line = said.find(each => !each.endsWith(':')) ?? said[0] ?? '';
  const [sentence = ''] = line.split(/(?<=[.!?。])\s/);
  return sentence.length > LONGEST ? `${cut(sentence, LONGEST - 3).trimEnd()}…` : sentence;
}
