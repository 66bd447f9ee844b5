/** The issues of a sprint in the columns that their board has in Jira. */
import type { SprintData, SprintIssue } from '../../../shared/jira.ts';
import { isOverdue } from '../../../shared/messages/tasks.ts';
import { prioChip } from '../../chat/cards/task.ts';
import { fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { renderRows } from '../../ui/rows.ts';
import { t } from '../../ui/texts.ts';
import { hub } from '../hub.ts';
import { jiraAsTask } from '../hub-task.ts';
import { setUpLanes } from '../lanes.ts';
import { jiraAvatar, rowAttributes } from '../rows.ts';
import { taskDayText } from '../times.ts';
import { isSending } from './actions.ts';
import { jiraConfig } from './jira.ts';
import { sprintData, sprintMoveIssue } from './sprint.ts';
import { columnize } from './sprint-figures.ts';

export const setUpSprintLanes = (root: HTMLElement) =>
  setUpLanes(root, 'text/jira-key', (taskId, { dataset }) => {
    const column = sprintData()?.columns[Number(dataset.lane)];
    if (column) void sprintMoveIssue(taskId, column);
  });

interface Lane {
  name: string;
  issues: readonly SprintIssue[];
  /** Without a status that a card could get, it takes none. */
  takes: boolean;
}
let lanes: Lane[] = [];

function lanesOf({ columns, issues }: SprintData): Lane[] {
  const user = jiraConfig?.user;
  const wanted = hub.sprintMine && user ? issues.filter(({ assignee }) => assignee === user) : issues;
  const board = columnize(columns, wanted);
  const found = board.columns.map(({ name, statusIds, issues }) => ({
    name,
    issues,
    takes: statusIds.length > 0,
  }));
  if (board.other.length) found.push({ name: t('jira.sprintOther'), issues: board.other, takes: false });
  return found;
}

/** The cards come with `drawCards`, once these are in the page. */
export function lanesHtml(data: SprintData): Html {
  lanes = lanesOf(data);
  const sum = ({ issues }: Lane) => fmtCount(issues.reduce((all, { points = 0 }) => all + points, 0));
  return html`
    <div class="task-lanes" id="sprintLanes" role="listbox" tabindex="0" aria-label="${t('jira.sprint')}" aria-activedescendant="issue-${hub.selected}">${lanes.map(
      (lane, i) => html`
        <section class="task-lane" ${lane.takes && html`data-lane="${i}"`} role="group" aria-label="${lane.name}">
          <h3><span class="ellipsis" title="${lane.name}">${lane.name}</span><span class="meta">${[
            fmtCount(lane.issues.length),
            data.pointsField && sum(lane),
          ]
            .filter(Boolean)
            .join(' · ')}</span></h3>
          <div class="task-cards"></div>
        </section>`,
    )}</div>`;
}

const NONE = new Map([['none', html`<p class="meta" data-key="none">${t('taskhub.laneEmpty')}</p>`]]);

export function drawCards() {
  for (const [i, cards] of document.querySelectorAll('#sprintLanes .task-cards').entries()) {
    const { issues } = lanes[i]!;
    renderRows(
      cards,
      issues.length ? new Map(issues.map(issue => [jiraAsTask(issue).taskId, card(issue)])) : NONE,
    );
  }
}

function card(issue: SprintIssue): Html {
  const task = jiraAsTask(issue);
  const { key, summary, points, assignee, subtasks, doneSubtasks = 0, due } = issue;
  return html`
    <div class="card task-card sprint-card ${task.status} ${isSending('move', key) && 'moving'}" draggable="true"
      ${rowAttributes(task, { isSelected: task.taskId === hub.selected, isChosen: null, list: 'issue' })}>
      <span class="task-facts meta"><span class="chip">${key}</span>${prioChip(task)}${
        points !== undefined &&
        html`<span class="badge neutral" title="${t('jira.points')}">${fmtCount(points)}</span>`
      }</span>
      <span class="task-title" title="${summary}">${summary}</span>
      <span class="task-facts meta">${jiraAvatar(assignee)}${
        subtasks &&
        html`<span title="${t('jira.subtasks')}">${t('jira.sprintSub', { done: doneSubtasks, total: subtasks.length })}</span>`
      }${due && html`<span class="sprint-due ${isOverdue(task) && 'overdue'}">${taskDayText(due)}</span>`}</span>
    </div>`;
}
