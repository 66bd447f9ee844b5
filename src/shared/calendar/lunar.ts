/**
 * The Vietnamese lunar calendar, computed from sun and moon: a month begins on the day of the new moon, and the eleventh
 * month holds the winter solstice. Both are reckoned in Vietnam's time, whatever that of this computer is; elsewhere
 * the same new moon may fall on another day. Right for the years 1900 to 2100.
 */

export interface LunarDate {
  day: number;
  month: number;
  /** The Gregorian year in which the lunar one begins. */
  year: number;
  /** A thirteenth month; it has the number of the one before it. */
  leap: boolean;
}

/** Vietnam's clock is seven hours ahead. */
const TIME_ZONE = 7 / 24;
const SYNODIC_MONTH = 29.530588853;
/** The first new moon of 1900, from which months are counted. */
const FIRST_NEW_MOON = 2415021.076998695;

/** Days of the Julian count, which has no gaps; dates before 15 October 1582 are taken as Julian ones. */
export function jdFromDate(day: number, month: number, year: number): number {
  const a = Math.floor((14 - month) / 12);
  const y = year + 4800 - a;
  const inYears = day + Math.floor((153 * (month + 12 * a - 3) + 2) / 5) + 365 * y + Math.floor(y / 4);
  const jd = inYears - Math.floor(y / 100) + Math.floor(y / 400) - 32045;
  return jd < 2299161 ? inYears - 32083 : jd;
}

const radians = (degrees: number) => (degrees * Math.PI) / 180;
const sin = (degrees: number) => Math.sin(radians(degrees));

/** When the k-th new moon since 1900 happens, in days. */
function newMoon(k: number): number {
  const T = k / 1236.85;
  const T2 = T * T;
  const T3 = T2 * T;
  const mean =
    2415020.75933 +
    29.53058868 * k +
    0.0001178 * T2 -
    0.000000155 * T3 +
    0.00033 * sin(166.56 + 132.87 * T - 0.009173 * T2);
  const sun = 359.2242 + 29.10535608 * k - 0.0000333 * T2 - 0.00000347 * T3;
  const moon = 306.0253 + 385.81691806 * k + 0.0107306 * T2 + 0.00001236 * T3;
  const node = 21.2964 + 390.67050646 * k - 0.0016528 * T2 - 0.00000239 * T3;
  const correction =
    (0.1734 - 0.000393 * T) * sin(sun) +
    0.0021 * sin(2 * sun) -
    0.4068 * sin(moon) +
    0.0161 * sin(2 * moon) -
    0.0004 * sin(3 * moon) +
    0.0104 * sin(2 * node) -
    0.0051 * sin(sun + moon) -
    0.0074 * sin(sun - moon) +
    0.0004 * sin(2 * node + sun) -
    0.0004 * sin(2 * node - sun) -
    0.0006 * sin(2 * node + moon) +
    0.001 * sin(2 * node - moon) +
    0.0005 * sin(2 * moon + sun);
  // The Earth turns ever more slowly, so that clocks and sky drift apart.
  const drift =
    T < -11
      ? 0.001 + 0.000839 * T + 0.0002261 * T2 - 0.00000845 * T3 - 0.000000081 * T * T3
      : -0.000278 + 0.000265 * T + 0.000262 * T2;
  return mean + correction - drift;
}

const newMoonDay = (k: number): number => Math.floor(newMoon(k) + 0.5 + TIME_ZONE);

/** In which of the twelve equal parts of its yearly way the sun stands when a day begins. */
function sunSector(day: number): number {
  const T = (day - 0.5 - TIME_ZONE - 2451545) / 36525;
  const T2 = T * T;
  const M = 357.5291 + 35999.0503 * T - 0.0001559 * T2 - 0.00000048 * T * T2;
  const mean = 280.46645 + 36000.76983 * T + 0.0003032 * T2;
  const correction =
    (1.9146 - 0.004817 * T - 0.000014 * T2) * sin(M) +
    (0.019993 - 0.000101 * T) * sin(2 * M) +
    0.00029 * sin(3 * M);
  // The sun is seen where it was eight minutes ago; the leap month of 1938 hangs on that.
  const longitude = mean + correction - 0.00569;
  return Math.floor((longitude - 360 * Math.floor(longitude / 360)) / 30);
}

/** The first day of the eleventh lunar month of a Gregorian year. */
function eleventhMonth(year: number): number {
  const k = Math.floor((jdFromDate(31, 12, year) - 2415021) / SYNODIC_MONTH);
  const start = newMoonDay(k);
  return sunSector(start) >= 9 ? newMoonDay(k - 1) : start;
}

/** How many months after the eleventh the leap month comes: the first in which the sun stays in its part. */
function leapMonthAfter(eleventh: number): number {
  const k = Math.floor((eleventh - FIRST_NEW_MOON) / SYNODIC_MONTH + 0.5);
  let i = 1;
  let last: number;
  let sector = sunSector(newMoonDay(k + i));
  do {
    last = sector;
    i++;
    sector = sunSector(newMoonDay(k + i));
  } while (sector !== last && i < 14);
  return i - 1;
}

/** The lunar date of a Gregorian one; `month` counts from 1. */
export function solarToLunar(day: number, month: number, year: number): LunarDate {
  const date = jdFromDate(day, month, year);
  // A real month may begin a day later than the mean one.
  let k = Math.floor((date - FIRST_NEW_MOON) / SYNODIC_MONTH) + 1;
  let monthStart = newMoonDay(k);
  while (monthStart > date) monthStart = newMoonDay(--k);

  let from = eleventhMonth(year);
  let to = from;
  let lunarYear = year;
  if (from >= monthStart) from = eleventhMonth(year - 1);
  else {
    lunarYear = year + 1;
    to = eleventhMonth(year + 1);
  }
  const months = Math.floor((monthStart - from) / 29);
  const leapMonth = to - from > 365 ? leapMonthAfter(from) : Number.POSITIVE_INFINITY;
  const number = months + (months >= leapMonth ? 10 : 11);
  const lunarMonth = number > 12 ? number - 12 : number;
  if (lunarMonth >= 11 && months < 4) lunarYear--;
  return { day: date - monthStart + 1, month: lunarMonth, year: lunarYear, leap: months === leapMonth };
}
