/** Time spent on work, as people type and read it. A day has eight hours, and a week five days. */
import { MAX_LOG_SEC, MIN_LOG_SEC } from '../../../shared/jira.ts';

const SECONDS = { w: 144_000, d: 28_800, h: 3_600, m: 60 };
const PIECE = /(\d+(?:\.\d+)?)\s*([wdhm])/g;

const wholeMinutes = (seconds: number): number => Math.round(seconds / 60);

/** Seconds of "1h 30m", "1,5h" or "1:30"; null for anything else, and for more or less than Jira's work log takes. */
export function parseDuration(typed: string): number | null {
  const text = typed
    .trim()
    .toLowerCase()
    .replace(/,(?=\d)/g, '.')
    .replace(/\band\b|[,;]/g, ' ');
  const clock = /^(\d{1,3}):([0-5]?\d)$/.exec(text);
  let seconds = clock ? Number(clock[1]) * SECONDS.h + Number(clock[2]) * SECONDS.m : 0;
  if (!clock) {
    if (text.replace(PIECE, '').trim()) return null;
    for (const [, number, unit] of text.matchAll(PIECE))
      seconds += Number(number) * SECONDS[unit as keyof typeof SECONDS];
  }
  const rounded = wholeMinutes(seconds) * 60;
  return rounded >= MIN_LOG_SEC && rounded <= MAX_LOG_SEC ? rounded : null;
}

/** In hours and minutes only, so that nobody wonders how long a day is. */
export function durationText(seconds: number | undefined): string {
  const minutes = seconds && seconds > 0 && Number.isFinite(seconds) ? wholeMinutes(seconds) : 0;
  const hours = Math.floor(minutes / 60);
  return [hours && `${hours}h`, minutes % 60 && `${minutes % 60}m`].filter(Boolean).join(' ') || '0m';
}
