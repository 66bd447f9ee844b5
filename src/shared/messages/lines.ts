import { addTo } from '../maps.ts';

/**
 * Two people may write upon one text without knowing of each other. So a change names the lines that it took away: what else it lacks
 * somebody has added meanwhile, and that stays behind the line it followed. Older versions name none, and replace the whole text.
 */
export function textAfter(known: string, text: string, gone?: readonly string[]): string {
  if (!gone) return text;
  const lines = text.split('\n');
  const [kept, dropped] = [new Set(lines), new Set(gone)];
  const added = new Map<string, string[]>();
  let before = '';
  for (const line of known.split('\n')) {
    if (!line.trim() || dropped.has(line)) continue;
    if (kept.has(line)) before = line;
    else addTo(added, before, line);
  }
  if (!added.size) return text;
  const behind = (line: string) => {
    const others = added.get(line) ?? [];
    added.delete(line);
    return others;
  };
  return [...behind(''), ...lines.flatMap(line => [line, ...behind(line)])].join('\n');
}

/** The lines of a text that another one hasn't. */
export function goneLines(before: string, after: string): string[] {
  const kept = new Set(after.split('\n'));
  return before.split('\n').filter(line => line.trim() && !kept.has(line));
}
