/** What the issues of a sprint add up to, and in which column of the board each stands. */
import type { JiraColumn, JiraSprint, SprintIssue } from '../../../shared/jira.ts';
import { DAY_MS } from '../../../shared/units.ts';

export type SprintHealth = 'ahead' | 'onTrack' | 'atRisk' | 'behind' | 'overdue' | 'notStarted' | 'unknown';

interface Share {
  count: number;
  done: number;
  points: number;
  pointsDone: number;
}
export interface SprintFigures extends Share {
  /** Work is measured by points as soon as any issue has some. */
  usePoints: boolean;
  pctDone: number;
  /** How much of the sprint's time is over; nothing without dates. */
  timePct?: number;
  daysLeft?: number;
  health: SprintHealth;
  /** Those with most issues first; the name of unassigned ones is empty. */
  byAssignee: (Share & { name: string })[];
}

const percent = (part: number, whole: number): number => (whole ? Math.round((part / whole) * 100) : 0);

function add(share: Share, { statusCat, points = 0 }: SprintIssue) {
  share.count++;
  share.points += points;
  if (statusCat !== 'done') return;
  share.done++;
  share.pointsDone += points;
}
const nothing = (): Share => ({ count: 0, done: 0, points: 0, pointsDone: 0 });

export function sprintFigures(
  issues: readonly SprintIssue[],
  sprint: Pick<JiraSprint, 'start' | 'end'> | null,
  now: number,
): SprintFigures {
  const whole = nothing();
  const people = new Map<string, Share & { name: string }>();
  for (const issue of issues) {
    const name = issue.assignee ?? '';
    if (!people.has(name)) people.set(name, { name, ...nothing() });
    add(whole, issue);
    add(people.get(name)!, issue);
  }
  const usePoints = whole.points > 0;
  const pctDone = usePoints ? percent(whole.pointsDone, whole.points) : percent(whole.done, whole.count);
  return {
    ...whole,
    usePoints,
    pctDone,
    ...schedule(pctDone, sprint, now),
    byAssignee: [...people.values()].sort((a, b) => b.count - a.count || a.name.localeCompare(b.name)),
  };
}

/** A day that has begun counts as a whole one. */
export const daysUntil = (end: number, now: number): number => Math.max(0, Math.ceil((end - now) / DAY_MS));

/** Compares how much is done with how much time is over. */
function schedule(
  pctDone: number,
  sprint: Pick<JiraSprint, 'start' | 'end'> | null,
  now: number,
): Pick<SprintFigures, 'timePct' | 'daysLeft' | 'health'> {
  const { start, end } = sprint ?? {};
  if (!start || !end || end <= start) return { health: 'unknown' };
  const timePct = Math.min(100, Math.max(0, percent(now - start, end - start)));
  const daysLeft = daysUntil(end, now);
  const ahead = pctDone - timePct;
  let health: SprintHealth = 'behind';
  if (now < start) health = 'notStarted';
  else if (now > end) health = pctDone >= 100 ? 'onTrack' : 'overdue';
  else if (ahead >= 10) health = 'ahead';
  else if (ahead >= -10) health = 'onTrack';
  else if (ahead >= -25) health = 'atRisk';
  return { timePct, daysLeft, health };
}

/** `other` holds the issues whose status no column has. */
export function columnize(columns: readonly JiraColumn[], issues: readonly SprintIssue[]) {
  const filled = columns.map(column => ({ ...column, issues: [] as SprintIssue[] }));
  const other: SprintIssue[] = [];
  for (const issue of issues)
    (filled.find(({ statusIds }) => statusIds.includes(issue.statusId))?.issues ?? other).push(issue);
  return { columns: filled, other };
}
