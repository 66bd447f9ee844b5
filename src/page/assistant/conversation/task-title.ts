import { cut } from '../../../shared/cut.ts';

const LONGEST = 80;

/** The first sentence of an answer, without its references to sources and the marks of its look. */
export function taskTitleFromAnswer(answer: string): string {
  const lines = answer.replace(/ ?\[\d+\]|\*\*|`/g, '').split(/[\r\n]+/);
  const line = lines.map(each => each.replace(/^\s*(?:[-*•#]+\s+)?/, '').trim()).find(each => each) ?? '';
  const [sentence = ''] = line.split(/(?<=[.!?。])\s/);
  return sentence.length > LONGEST ? `${cut(sentence, LONGEST - 3).trimEnd()}…` : sentence;
}
