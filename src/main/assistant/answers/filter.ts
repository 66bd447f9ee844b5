/** What a question limits its answer to: a time, and people. Fixed rules read it, at once and without a model. */
import { fold } from '../../../shared/fold.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { foldText } from '../../content/search/fold.ts';
import { type Entity, matchEntities, wordsOf } from './names.ts';

interface TimeRange {
  from: number;
  /** The first moment behind it. */
  to: number;
  label: string;
  /** What else the question says. */
  topic: string;
}
export interface AssistantFilter {
  from?: number;
  to?: number;
  timeLabel?: string;
  chatIds?: string[];
  names?: string[];
}

/**
 * The words without their marks, with a space around each, so that a phrase is found only as whole words. Thai has no
 * spaces between them.
 */
export const phraseOf = (text: string): string => ` ${wordsOf(fold(text)).join(' ')} `;

const SOME_DAYS =
  / (?:(?<before>\d{1,3}) (?:ngay|days?) (?:qua|gan day|past|last|(?<ago>truoc|ago))|(?:last|past) (?<after>\d{1,3}) days?) /;

export function parseTimeRange(question: string, now = Date.now()): TimeRange | null {
  const asked = ` ${question.normalize().replace(/\s+/g, ' ')} `;
  // Without their marks "tôi qua" would be "tối qua", and "đem qua" the same as "đêm qua".
  const phrase = foldText(asked.replace(/tôi|đem/gi, '---')).replace(/[^\p{L}\p{M}\p{N}]/gu, ' ');
  const without = ({ 0: words, index }: RegExpExecArray) =>
    `${asked.slice(0, index)} | ${asked.slice(index + words.length)}`;
  const today = new Date(now);
  const [year, month, date] = [today.getFullYear(), today.getMonth(), today.getDate()];
  // Local midnights: where clocks are set forward and back, not every day has 24 hours.
  const day = (offset: number) => new Date(year, month, date + offset).getTime();
  const monday = date - ((today.getDay() + 6) % 7);
  const week = (offset: number) => new Date(year, month, monday + 7 * offset).getTime();
  const firstOf = (offset: number) => new Date(year, month + offset).getTime();

  const ranges: [phrases: RegExp, from: number, to: number, label: string][] = [
    [/ (hom kia|day before yesterday|anteontem|kemarin lusa) |เมื่อวานซืน/, day(-2), day(-1), 'hôm kia'],
    [
      / (hom qua|(?:trua|chieu|toi|dem|khuya) qua|yesterday|last night|ontem|kemarin|tadi malam|semalam) |เมื่อวาน|เมื่อคืน/,
      day(-1),
      day(0),
      'hôm qua',
    ],
    [
      / (hom nay|(?:sang|trua|chieu|toi|dem) nay|today|this (?:morning|afternoon|evening)|tonight|hoje|esta (?:manha|tarde|noite)|hari ini|(?:pagi|siang|sore|malam) ini|tadi (?:pagi|siang|sore)) |วันนี้|เช้านี้|เมื่อเช้า|บ่ายนี้|เย็นนี้|คืนนี้/,
      day(0),
      day(1),
      'hôm nay',
    ],
    [
      / (tuan (?:truoc|roi|vua roi)|last week|semana passada|minggu lalu) |สัปดาห์ที่แล้ว/,
      week(-1),
      week(0),
      'tuần trước',
    ],
    [/ (tuan nay|this week|esta semana|minggu ini) |สัปดาห์นี้/, week(0), week(1), 'tuần này'],
    [
      / (thang (?:truoc|roi|vua roi)|last month|mes passado|bulan lalu) |เดือนที่แล้ว/,
      firstOf(-1),
      firstOf(0),
      'tháng trước',
    ],
    [/ (thang nay|this month|este mes|bulan ini) |เดือนนี้/, firstOf(0), firstOf(1), 'tháng này'],
  ];
  for (const [phrases, from, to, label] of ranges) {
    const found = phrases.exec(phrase);
    if (found) return { from, to, label, topic: without(found) };
  }

  const days = SOME_DAYS.exec(phrase);
  if (days) {
    const some = days.groups!;
    const count = Math.min(Number(some.before ?? some.after), 365);
    // "3 days ago" may mean that very day, which isn't among the last three.
    const first = some.ago ? count : Math.max(count - 1, 0);
    return { from: day(-first), to: day(1), label: `${count || 1} ngày qua`, topic: without(days) };
  }
  const lately = / (gan day|tuan qua|recently|recent|recentemente|baru baru ini) |ช่วงนี้/.exec(phrase);
  return lately && { from: day(-6), to: day(1), label: 'gần đây (7 ngày)', topic: without(lately) };
}

export function parseQuery(question: string, entities: Entity[], now?: number): AssistantFilter {
  const time = parseTimeRange(question, now);
  const named = matchEntities(time?.topic ?? question, entities);
  return {
    ...(time && { from: time.from, to: time.to, timeLabel: time.label }),
    ...(named.length && { chatIds: named.map(({ id }) => id), names: named.map(({ name }) => name) }),
  };
}

export const hasFilter = ({ from, chatIds }: AssistantFilter): boolean => from !== undefined || !!chatIds;

export function matchesFilter(message: StoredMessage, { from, to, chatIds }: AssistantFilter): boolean {
  const time = placeTs(message);
  if (from !== undefined && to !== undefined && (time < from || time >= to)) return false;
  return !chatIds || chatIds.includes(message.peerId) || chatIds.includes(message.from ?? '');
}

const BROWSING =
  / (tom tat|tong hop|co gi|moi nhat|tin nhan|nhan gi|noi gi|bao gi|gui gi|giao viec|summari[sz]e|summary|recap|catch up|what s new|any news|messages?|assigned|resuma|resumo|mensage(m|ns)|tarefas|ringkas|pesan|tugas) |สรุป|ข้อความ|มอบหมาย/;
/** Whether a question wants to know what there is, without a topic of its own. */
export const looksLikeBrowse = (question: string): boolean => BROWSING.test(phraseOf(question));

const JOINING =
  /^\s*(?:(?:(?:thế|the|vậy|vay) )?(?:còn|con)|và|va|and|(?:what|how) about|e|dan|kalau|bagaimana dengan)\s|^\s*แล้ว|(?:th[ìi] sao|ล่ะ)(?=[\s?.!]*$)/iu;
/** "And Bình?" asks the same of somebody or something else, which is answered here; any other question stays as it is. */
export const withoutJoining = (question: string): string => question.replace(JOINING, ' ');
