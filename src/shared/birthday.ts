/** Birthdays travel as "25-12" or "25-12-1990". */
interface Birthday {
  day: number;
  month: number;
  year: number | null;
}

const LONGEST_MONTHS = [31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31];
const OLDEST_YEARS = 120;

export function parseBday(text: string | null | undefined): Birthday | null {
  const match = /^(\d{1,2})-(\d{1,2})(?:-(\d{4}))?$/.exec(text ?? '');
  return (
    match && { day: Number(match[1]), month: Number(match[2]), year: match[3] ? Number(match[3]) : null }
  );
}

export function bdayToday(text: string | null | undefined, today = new Date()): boolean {
  const bday = parseBday(text);
  return !!bday && bday.day === today.getDate() && bday.month === today.getMonth() + 1;
}

/** Whether a person can have this birthday; 29 February always counts, as it comes back every year. */
export function isBday(text: string, today = new Date()): boolean {
  const bday = parseBday(text);
  if (!bday || bday.day < 1 || bday.day > (LONGEST_MONTHS[bday.month - 1] ?? 0)) return false;
  const age = today.getFullYear() - (bday.year ?? today.getFullYear());
  return age >= 0 && age <= OLDEST_YEARS;
}
