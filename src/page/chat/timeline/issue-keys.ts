/** Keys of the issue tracker in message texts, such as "KHO-12". */
import { signal } from '../../ui/signal.ts';

interface KnownIssue {
  key: string;
  project: string;
  status: string;
  summary: string;
}

let issues: ReadonlyMap<string, KnownIssue> = new Map();
let projects: ReadonlySet<string> = new Set();

/** Other keys are chips than before. */
export const keysChanged = signal();

/** Only keys of these issues' projects become chips; without issues none do. */
export function setKnownIssues(list: readonly KnownIssue[]) {
  const before = projects;
  issues = new Map(list.map(issue => [issue.key, issue]));
  projects = new Set(list.map(issue => issue.project));
  if (projects.size !== before.size || [...projects].some(project => !before.has(project))) keysChanged();
}

const KEY = /([A-Z][A-Z0-9_]{1,39})-\d{1,9}(?![\p{L}\p{N}_-])/uy;
const WORD_SIGN = /[\p{L}\p{N}_-]/u;

/** The issue key that stands at this place of a text. */
export function issueKeyAt(text: string, at: number): string | undefined {
  if (!projects.size || (at > 0 && WORD_SIGN.test(text[at - 1]!))) return undefined;
  KEY.lastIndex = at;
  const match = KEY.exec(text);
  return match && projects.has(match[1]!) ? match[0] : undefined;
}

export const knownIssue = (key: string): KnownIssue | undefined => issues.get(key);
