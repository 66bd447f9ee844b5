/** What the user wants to remember of a day; it stays on this computer. */
import { cut } from '../../shared/cut.ts';
import { fields, isText, list } from '../../shared/fields.ts';
import { recallValue, remember } from '../ui/storage.ts';
import { calDateKey, type Day } from './days.ts';
import { calendarChanged } from './view.ts';

const STORED = 'talvero-calendar-day-plan-v1';
export const MAX_PLAN_TITLE = 240;

export const CAL_PLAN_TYPES = ['note', 'talk', 'call', 'remember'] as const;
export type PlanType = (typeof CAL_PLAN_TYPES)[number];

export interface PlanItem {
  id: string;
  /** The key of its day. */
  date: string;
  type: PlanType;
  title: string;
  /** A linked person or group. */
  chatId: string | null;
  done: boolean;
  createdAt: number;
}

let calDayPlan = list(recallValue(STORED)).filter(isItem);

function isItem(value: unknown): value is PlanItem {
  const { id, date, title } = fields(value);
  return [id, date, title].every(text => isText(text) && text);
}

function calSavePlan(plan: PlanItem[]) {
  calDayPlan = plan;
  remember(STORED, JSON.stringify(plan));
  calendarChanged();
}

export function planOn(day: Day): PlanItem[] {
  const key = calDateKey(day);
  return calDayPlan.filter(({ date }) => date === key);
}
export const planItem = (id: string): PlanItem | undefined => calDayPlan.find(item => item.id === id);

export function addPlan(day: Day, item: Pick<PlanItem, 'type' | 'title' | 'chatId'>) {
  const createdAt = Date.now();
  const { type, title, chatId } = item;
  const added = { date: calDateKey(day), type, title: short(title), chatId, done: false, createdAt };
  calSavePlan([...calDayPlan, { id: crypto.randomUUID(), ...added }]);
}
const change = (id: string, to: (item: PlanItem) => Partial<PlanItem>) =>
  calSavePlan(calDayPlan.map(item => (item.id === id ? { ...item, ...to(item) } : item)));
export const renamePlan = (id: string, title: string) => change(id, () => ({ title: short(title) }));
export const tickPlan = (id: string) => change(id, ({ done }) => ({ done: !done }));
export const removePlan = (id: string) => calSavePlan(calDayPlan.filter(item => item.id !== id));

const short = (title: string) => cut(title.trim(), MAX_PLAN_TITLE);
