import { keptAt } from '../maps.ts';

/**
 * Two people may write upon one text without knowing of each other. So a change names the lines that it adds or takes away;
 * the others are only what its author knew. Given the changes in their order, this answers the text after each: what others
 * have added stays, and what they took away doesn't come back. Older versions name no lines, and replace the whole text.
 */
export function followText(known = ''): (text: string, changed?: readonly string[]) => string {
  const gone = new Set<string>();
  return (text, changed = `${known}\n${text}`.split('\n')) => {
    const lines = text.split('\n');
    const written = new Set(lines);
    for (const line of changed)
      if (written.has(line)) gone.delete(line);
      else if (line.trim()) gone.add(line);

    /** What others have added, by the line that it followed. */
    const added = new Map<string, string[]>();
    let others = keptAt(added, '', () => []);
    let at = 0;
    let behind = others;
    for (const line of known.split('\n')) {
      if (!line.trim() || gone.has(line)) continue;
      if (written.has(line)) behind = keptAt(added, line, () => []);
      else behind.push(line);
    }
    const all: string[] = [];
    for (const line of lines) {
      const next = line ? added.get(line) : undefined;
      if (next) all.splice(at, 0, ...others);
      if (!gone.has(line)) all.push(line);
      if (next || gone.has(line)) at = all.length; // there stands what has replaced it
      if (!next) continue;
      others = next;
      added.delete(line);
    }
    all.splice(at, 0, ...others);
    known = all.join('\n');
    return known;
  };
}

/** The lines that only one of two texts has. */
export function changedLines(before: string, after: string): string[] {
  const old = new Set(before.split('\n'));
  const now = new Set(after.split('\n'));
  return [...[...old].filter(line => !now.has(line)), ...[...now].filter(line => !old.has(line))];
}
