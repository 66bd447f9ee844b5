import type { WorkItem } from './assistant.ts';
import { fields, parsedJson, plainText } from './fields.ts';

const LONGEST_TITLE = 200;
const LONGEST_NAME = 80;
export const MOST_ITEMS = 8;

const SAID = { least: 8, most: 2_000 };

/** Times, days, and words of work in all five languages, which may stand inside longer ones. */
const TIMES = /\d{1,2}\s*[:h]\s*\d{0,2}|\d{1,2}\s*(?:h|giờ|am|pm)\b|\d{1,2}\/\d{1,2}/i;
const WORDS =
  /họp|hẹn|deadline|hạn|nộp|nhắc|lịch|giao\s*việc|mai|mốt|chiều|sáng|tối|tuần\s*sau|meeting|appointment|schedule|reminder|remind|due|tomorrow|tonight|task|submit|เมื่อ|ประชุม|นัด|rapat|tugas|reunião|tarefa/i;

/** Spares the AI the small talk. */
export function looksLikeWork(text: string): boolean {
  const said = text.trim().normalize('NFC');
  const isFit = said.length >= SAID.least && said.length <= SAID.most;
  return isFit && (TIMES.test(said) || WORDS.test(said));
}

/**
 * The tasks and events in a model's answer, whatever it wrote around them. Other things are left out. Null when it has told
 * nothing of the kind, not even that there are none.
 */
export function parseWorkItems(answer: string): WorkItem[] | null {
  const items = new Map<string, WorkItem>();
  const list = listIn(answer);
  if (!list) return null;
  for (const candidate of list) {
    const item = workItem(candidate);
    if (item) addItem(items, item);
    if (items.size === MOST_ITEMS) break;
  }
  return [...items.values()];
}

/** The first one of its kind with a title stays. */
export function addItem(items: Map<string, WorkItem>, item: WorkItem) {
  const key = `${item.type}|${item.title.toLowerCase()}`;
  if (!items.has(key)) items.set(key, item);
}

/** Models put JSON into a block of code, or a sentence before it. */
function listIn(answer: string): unknown[] | null {
  const text = /```(?:json)?(.*?)```/is.exec(answer)?.[1] ?? answer;
  const untilCut = `${between(text, '[', '}')}]`; // a long list may lack its end
  for (const json of [text, between(text, '{', '}'), between(text, '[', ']'), untilCut]) {
    const value = parsedJson(json);
    if (value === undefined) continue;
    const { items = [value] } = fields(value); // a single one may stand there alone
    const list = Array.isArray(value) ? value : items;
    if (Array.isArray(list)) return list;
  }
  return null;
}
const between = (text: string, first: string, last: string) =>
  text.slice(text.indexOf(first), text.lastIndexOf(last) + 1);

function workItem(candidate: unknown): WorkItem | null {
  const { type, title, at, assignee } = fields(candidate);
  if (type !== 'task' && type !== 'event') return null;
  const name = plainText(title).replace(/\s+/g, ' ').trim().slice(0, LONGEST_TITLE);
  return name
    ? {
        type,
        title: name,
        at: momentIn(plainText(at)),
        assignee: plainText(assignee).trim().slice(0, LONGEST_NAME) || null,
      }
    : null;
}

/** A day that exists, with its time if there is one. Models that know only the day write midnight, when no work is due. */
function momentIn(text: string): string | null {
  const [, day, time] = /^\s*(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d))?/.exec(text) ?? [];
  // The 30th of February would become a day of March.
  const date = new Date(`${day}T${time ?? '00:00'}`);
  if (date.getDate() !== Number(day?.slice(-2))) return null;
  return time && time !== '00:00' ? `${day}T${time}` : day!;
}
