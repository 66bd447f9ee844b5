import { LONGEST_TEXT } from '../../../shared/office/limits.ts';
import { kid, parseTree, unesc, unx, type XmlElement } from '../../../shared/office/xml-tree.ts';
import type { BookEnv, TextRun } from '../types.ts';
import { parseFontNode } from './styles.ts';

export interface RichText {
  text: string;
  /** None when the whole text looks like its cell. */
  runs: TextRun[] | null;
}

const plain = (raw: string) => unx(raw).replace(/\r\n?/g, '\n').slice(0, LONGEST_TEXT);
const SIMPLE = /^\s*<(?:[\w.-]+:)?t(?:\s[^<>]*)?>([^<]*)<\/[^<>]*>\s*$/;

/** Reads what stands between the tags of a shared text, an inline text or a value. Phonetic readings are left out. */
export function parseSi(content: string, env: BookEnv): RichText {
  if (!content.includes('<')) return { text: plain(unesc(content)), runs: null };
  const simple = SIMPLE.exec(content)?.[1];
  if (simple !== undefined) return { text: plain(unesc(simple)), runs: null };
  const root = parseTree(content);
  const textOf = (node: XmlElement | undefined) => plain(node?.t ?? '');
  if (!kid(root, 'r'))
    return { text: textOf(kid(root, 't') ?? (root.k.length ? undefined : root)), runs: null };
  const runs = root.k
    .filter(({ n }) => n === 't' || n === 'r')
    .map(node => ({
      t: textOf(node.n === 't' ? node : kid(node, 't')),
      f: parseFontNode(kid(node, 'rPr'), env),
    }));
  const text = runs.map(({ t }) => t).join('');
  return { text, runs: runs.length === 1 && !runs[0]!.f ? null : runs };
}

/** The text of a comment, whose runs stand directly in it. */
export const textOfRuns = (node: XmlElement | undefined): string =>
  unx(
    (node?.k ?? [])
      .map(part => (part.n === 't' ? part : part.n === 'r' ? kid(part, 't') : undefined)?.t)
      .join(''),
  );
