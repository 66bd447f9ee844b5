import type { JiraIssue, ProjectFigures } from './jira.ts';
import { keptAt } from './maps.ts';

const MAX_ASSIGNEES = 30;

/** By their letters' numbers, so that the order is the same on every computer. */
export const byName = (a: { name: string }, b: { name: string }) =>
  a.name < b.name ? -1 : Number(a.name > b.name);

/** What the issues of a Jira project add up to. */
export function summarizeProject(
  issues: readonly JiraIssue[],
  myName: string | undefined,
  now: number,
): ProjectFigures {
  const byCat = { new: 0, indeterminate: 0, done: 0 };
  const time = { estimate: 0, spent: 0, remaining: 0 };
  const assignees = new Map<string, ProjectFigures['byAssignee'][number]>();
  let overdue = 0;
  for (const { statusCat, due, assignee: name = '', time: times } of issues) {
    byCat[statusCat]++;
    if (due !== undefined && due < now && statusCat !== 'done') overdue++;
    for (const part of ['estimate', 'spent', 'remaining'] as const) time[part] += times?.[part] ?? 0;
    const assignee = keptAt(assignees, name, () => ({ name, count: 0, spent: 0 }));
    assignee.count++;
    assignee.spent += times?.spent ?? 0;
  }
  return {
    byCat,
    overdue,
    unassigned: assignees.get('')?.count ?? 0,
    mine: (myName && assignees.get(myName)?.count) || 0,
    time,
    byAssignee: [...assignees.values()]
      .sort((a, b) => b.count - a.count || byName(a, b))
      .slice(0, MAX_ASSIGNEES),
  };
}
