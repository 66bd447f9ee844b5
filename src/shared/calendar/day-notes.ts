/** What a day is known for in Vietnam. The names stand as people there say them, in every language of the interface. */
import type { LunarDate } from './lunar.ts';

export interface DayNote {
  name: string;
  /** A day off, a traditional feast, a day in somebody's honour, or the new and the full moon. */
  type: 'official' | 'folk' | 'social' | 'monthly';
}
interface Holiday extends DayNote {
  month: number;
  day: number;
}

const holiday = (day: number, month: number, type: DayNote['type'], name: string): Holiday => ({
  month,
  day,
  name,
  type,
});

const SOLAR_HOLIDAYS = [
  holiday(1, 1, 'official', 'Tết Dương lịch'),
  holiday(14, 2, 'social', 'Valentine'),
  holiday(8, 3, 'social', 'Quốc tế Phụ nữ'),
  holiday(30, 4, 'official', 'Ngày Giải phóng miền Nam'),
  holiday(1, 5, 'official', 'Quốc tế Lao động'),
  holiday(1, 6, 'social', 'Quốc tế Thiếu nhi'),
  holiday(2, 9, 'official', 'Quốc khánh'),
  holiday(20, 10, 'social', 'Phụ nữ Việt Nam'),
  holiday(20, 11, 'social', 'Nhà giáo Việt Nam'),
  holiday(24, 12, 'social', 'Đêm Giáng sinh'),
  holiday(25, 12, 'social', 'Giáng sinh'),
];

const LUNAR_HOLIDAYS = [
  holiday(1, 1, 'official', 'Tết Nguyên Đán (Mùng 1)'),
  holiday(2, 1, 'official', 'Tết Nguyên Đán (Mùng 2)'),
  holiday(3, 1, 'official', 'Tết Nguyên Đán (Mùng 3)'),
  holiday(15, 1, 'folk', 'Rằm tháng Giêng (Tết Nguyên Tiêu)'),
  holiday(10, 3, 'official', 'Giỗ Tổ Hùng Vương'),
  holiday(15, 4, 'folk', 'Phật Đản'),
  holiday(5, 5, 'folk', 'Tết Đoan Ngọ'),
  holiday(15, 7, 'folk', 'Vu Lan'),
  holiday(15, 8, 'folk', 'Tết Trung Thu'),
  holiday(23, 12, 'folk', 'Ông Công Ông Táo'),
];

const MONTHLY: Partial<Record<number, string>> = { 1: 'Mùng 1 âm lịch', 15: 'Rằm (15 âm lịch)' };

/** The notes of a day, given by both of its dates. */
export function getDayNotes(solarDay: number, solarMonth: number, lunar: LunarDate): DayNote[] {
  const falls = (day: number, month: number) => (holiday: Holiday) =>
    holiday.day === day && holiday.month === month;
  const notes: DayNote[] = SOLAR_HOLIDAYS.filter(falls(solarDay, solarMonth));
  if (lunar.leap) return notes; // or a feast would come twice in a year
  notes.push(...LUNAR_HOLIDAYS.filter(falls(lunar.day, lunar.month)));
  const monthly = MONTHLY[lunar.day];
  if (monthly && !notes.some(isFeast)) notes.push({ name: monthly, type: 'monthly' });
  return notes;
}

/** What people celebrate or have a day off for. */
export const isFeast = ({ type }: DayNote): boolean => type === 'official' || type === 'folk';
