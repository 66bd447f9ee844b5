/** Which passages of documents an answer may rest on, and how the model and the user see them. */
import type { AiSource, DocLoc } from '../../../shared/assistant.ts';
import type { DocSearchHit } from '../../../shared/bridge/content.ts';
import { cut } from '../../../shared/cut.ts';
import { categoryOf } from '../../../shared/file-formats.ts';
import { ENOUGH } from '../../content/search/ranking.ts';
import { makeSnippet } from '../../content/search/snippet.ts';
import { wordsIn } from '../../content/search/words.ts';
import { phraseOf } from './filter.ts';

const DOC_MIN_COS = 0.42;
/** Models differ in how near unrelated texts are, so the best passage sets the mark. */
const DOC_BAND = 0.08;
export const DOC_MAX = 5;
const DOC_PER_FILE = 2;
/** Of all passages together; a small model has no room for more. */
const DOC_CTX_CHARS = 3_200;
const HEAD_CHARS = 300;
const SNIPPET_CHARS = 160;

/** Rather nothing than a wrong source. */
export function selectDocHits(hits: DocSearchHit[]): DocSearchHit[] {
  const near = Math.max(DOC_MIN_COS, ...hits.map(({ cos }) => cos - DOC_BAND));
  const isTrusted = ({ cos, lex, isNamed }: DocSearchHit) => isNamed || lex >= ENOUGH || cos >= near;
  const perFile = new Map<string, number>();
  return hits
    .filter(isTrusted)
    .sort((a, b) => b.score - a.score)
    .filter(({ fileId }) => {
      const count = (perFile.get(fileId) ?? 0) + 1;
      perFile.set(fileId, count);
      return count <= DOC_PER_FILE;
    })
    .slice(0, DOC_MAX);
}

function docLocEn(loc: DocLoc | null): string {
  if (!loc) return '';
  if (loc.k === 'sheet') return `sheet ${loc.name || loc.n}`;
  const isRange = loc.n2 !== undefined && loc.n2 > loc.n;
  return isRange ? `${loc.k}s ${loc.n}-${loc.n2}` : `${loc.k} ${loc.n}`;
}

/** One line, in which nothing passes for the number of another one. */
export const quoted = (text: string, length: number): string =>
  text
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, length)
    .replace(/\[(\d+)\]/g, '($1)');

/**
 * As the model sees them. The answer is mostly in the best one, which comes first: it stands there whole, with what its
 * document begins with. Each other one has half of the room that is left, and the last all of it.
 */
export function docContextLines(hits: DocSearchHit[], question: string): string[] {
  let room = DOC_CTX_CHARS;
  return hits.map((hit, i) => {
    const place = [`document "${quoted(hit.name, 255).replaceAll('"', "'")}"`, docLocEn(hit.loc)];
    const head = i === 0 || categoryOf(hit.name) === 'sheet' ? quoted(hit.head ?? '', HEAD_CHARS) : '';
    const asked = withoutWordsOf(`${hit.name} ${head}`, question);
    const isBetween = i > 0 && i < hits.length - 1;
    const { snippet } = makeSnippet(hit.text ?? hit.snippet, asked, isBetween ? room / 2 : room);
    room -= snippet.length;
    const text = snippet.includes(head) ? snippet : `${head} … ${snippet.replace(/^… /, '')}`;
    return `(${place.filter(Boolean).join(', ')}) ${quoted(text, text.length)}`;
  });
}

/** Of a question, what isn't true of the whole document anyway: that tells where the answer stands in it. */
function withoutWordsOf(head: string, question: string): string {
  const known = new Set(wordsIn(head));
  const rest = question.replace(/[\p{L}\p{M}\p{N}]+/gu, word =>
    wordsIn(word).every(part => known.has(part)) ? '|' : word,
  );
  return /[\p{L}\p{N}]/u.test(rest) ? rest : question;
}

export const snippetOf = (text: string) => cut(text, SNIPPET_CHARS);

export const docSourceRef = ({ fileId, path, name, loc, snippet }: DocSearchHit): AiSource => ({
  msgId: `doc:${fileId}`,
  peerId: '',
  snippet: snippetOf(snippet),
  doc: { fileId, path, name, loc },
});

const ABOUT_DOCUMENTS =
  /tai lieu|van ban|hop dong|bien ban|slide|bang tinh|document|contract|spreadsheet|docx|xlsx|pptx| (file|tep|sheet|pdf) | trang \d/;
export const looksLikeDocQuestion = (question: string): boolean => ABOUT_DOCUMENTS.test(phraseOf(question));
