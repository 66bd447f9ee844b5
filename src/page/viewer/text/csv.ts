/** Comma-separated values, read and written so that a cell nobody touched keeps its exact characters. */

export interface CsvCell {
  v: string;
  /** How the cell stands in the text, quotes and all; missing once it was edited. */
  raw?: string;
}

const DELIMITERS = [',', ';', '\t', '|'] as const;
const QUOTE = 34;
const LINE_FEED = 10;
const SAMPLE_CHARS = 65_536;
const SAMPLE_LINES = 30;

/**
 * The sign that parts most lines into equally many cells; at a tie the one that is named first above. Commas that all
 * stand between digits, or before a blank, part nothing where another sign does.
 */
export function detectDelimiter(text: string): string {
  const lines: number[][] = [];
  let counts = DELIMITERS.map(() => 0);
  let inQuotes = false;
  let hasPartingComma = false;
  for (let i = 0; i < Math.min(text.length, SAMPLE_CHARS) && lines.length < SAMPLE_LINES; i++) {
    const sign = text[i]!;
    if (sign === '"') inQuotes = !inQuotes;
    if (inQuotes) continue;
    const candidate = (DELIMITERS as readonly string[]).indexOf(sign);
    if (candidate >= 0) counts[candidate]!++;
    if (sign === ',' && !isWithinCell(text, i)) hasPartingComma = true;
    if (sign !== '\n') continue;
    lines.push(counts);
    counts = DELIMITERS.map(() => 0);
  }
  if (lines.length < SAMPLE_LINES && counts.some(Boolean)) lines.push(counts);

  let best: string = DELIMITERS[0];
  let bestScore = 0;
  DELIMITERS.forEach((delimiter, i) => {
    if (delimiter === ',' && !hasPartingComma) return;
    const found = lines.map(line => line[i]!).filter(Boolean);
    if (!found.length || found.length < lines.length / 2) return;
    const alike = new Map<number, number>();
    for (const count of found) alike.set(count, (alike.get(count) ?? 0) + 1);
    const score = Math.max(...alike.values()) * 1000 + found.length;
    if (score > bestScore) [best, bestScore] = [delimiter, score];
  });
  return best;
}

const isWithinCell = (text: string, comma: number) =>
  text[comma + 1] === ' ' || /^\d,\d$/.test(text.slice(Math.max(0, comma - 1), comma + 2));

/** Malformed text is taken as it stands. `trailing` tells that the text ends with a line feed. */
export function parseCsv(text: string, d: string): { rows: CsvCell[][]; trailing: boolean } {
  const rows: CsvCell[][] = [];
  if (!text) return { rows, trailing: false };
  const delimiter = d.charCodeAt(0);
  let row: CsvCell[] = [];
  let at = 0;
  for (;;) {
    const start = at;
    let quoted: string | null = null;
    if (text.charCodeAt(at) === QUOTE) {
      do {
        at = text.indexOf('"', at + 1);
        if (at < 0) at = text.length; // never closed: the rest is the cell
      } while (text.charCodeAt(at + 1) === QUOTE && ++at);
      quoted = text.slice(start + 1, at).replaceAll('""', '"');
      at = Math.min(at + 1, text.length);
    }
    const rest = at;
    let sign = text.charCodeAt(at);
    while (at < text.length && sign !== delimiter && sign !== LINE_FEED) sign = text.charCodeAt(++at);
    const raw = text.slice(start, at);
    row.push({ v: quoted === null ? raw : quoted + text.slice(rest, at), raw });

    at++;
    if (sign === delimiter && at < text.length) continue;
    if (sign === delimiter) row.push({ v: '', raw: '' }); // the text ends with a delimiter
    rows.push(row.slice()); // a list that grew holds room for many more
    if (at >= text.length) return { rows, trailing: sign === LINE_FEED };
    row = [];
  }
}

export function csvField({ v, raw }: CsvCell, d: string): string {
  if (raw !== undefined) return raw;
  return v.includes(d) || /["\n\r]/.test(v) ? `"${v.replaceAll('"', '""')}"` : v;
}

export const serializeCsv = (rows: CsvCell[][], trailing: boolean, d: string): string =>
  rows.map(row => row.map(cell => csvField(cell, d)).join(d)).join('\n') + (trailing ? '\n' : '');
