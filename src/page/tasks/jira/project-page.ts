/** One project of Jira: its figures, boards, spent time and people, and below them its issues. */
import type { JiraBoard, JiraIssue, JiraSprint, ProjectOverview } from '../../../shared/jira.ts';
import { figure, searchWell, segments } from '../../ui/controls.ts';
import { emptyState } from '../../ui/empty.ts';
import { fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { on, whenQuiet } from '../../ui/on.ts';
import { renderRows } from '../../ui/rows.ts';
import { t } from '../../ui/texts.ts';
import { typed } from '../../ui/typed.ts';
import { changeHub, hub } from '../hub.ts';
import { jiraAsTask } from '../hub-task.ts';
import { ROW_HEIGHT, type RowLook, taskHubRow } from '../rows.ts';
import { openJiraIssueModal } from './create.ts';
import { durationText } from './durations.ts';
import { failed, refreshButton, staleLine, waiting, workload } from './page-parts.ts';
import {
  chooseIssues,
  issueState,
  overviewState,
  type ProjectTab,
  projectView,
  readMore,
  reloadProject,
} from './project.ts';
import { projectName } from './project-list.ts';
import { spentHtml } from './spent.ts';
import { chooseSprint } from './sprint.ts';
import { daysUntil } from './sprint-figures.ts';
import './project-page.css';

/** The search begins once the user has stopped typing. */
const REST_MS = 400;
const search = whenQuiet((field: HTMLInputElement) => {
  // The text is read after the pause, so the search takes what the field holds by then, not what
  // it held at the first key.
  const query = typed(field);
  // A field that has left the page during the pause must not start a search. An unchanged query is
  // skipped too, as `chooseIssues` would throw away the list and the selection for the same
  // result.
  if (field.isConnected && query !== projectView.query) chooseIssues({ query });
}, REST_MS);

/**
 * Called once, before any page is drawn. The listeners sit on the root that the pages are drawn
 * into, so they also serve buttons that come with a later draw. The other Jira pages share this
 * root and the `data-reload` attribute, hence the `#projectPage` before it.
 */
export function setUpProject(root: HTMLElement) {
  on(root, 'click', {
    '#projectPage [data-reload]': reloadProject,
    '#projectsBack': () => changeHub({ page: 'projects', selected: null }),
    '#projectCreate': () => openJiraIssueModal(projectView.key),
    '[data-sprint]': ({ dataset }) => {
      // The button carries only ids, as text, while `chooseSprint` takes the whole board. It is
      // looked up in the current overview, and if it is no longer there, the click does nothing.
      const held = overviewState.answer?.overview.boards.find(
        ({ board }) => board.id === Number(dataset.board),
      );
      if (held) chooseSprint(held.board, Number(dataset.sprint));
    },
    '[data-tab]': ({ dataset }) => {
      const tab = dataset.tab as ProjectTab;
      // A click on the open tab changes nothing; otherwise it would drop the list and begin again
      // at its first page.
      if (tab !== projectView.tab) chooseIssues({ tab });
    },
    '#projectMore': readMore,
  });
  on(root, 'input', { '#projIssueSearch': field => search(field as HTMLInputElement) });
}

/**
 * Draws from two readings that finish or fail on their own: the overview here, the issues in
 * `issuesHtml`. Either can be shown while the other is still on its way.
 */
export function projectPage(): Html {
  const { key } = projectView;
  const { answer, busy, error } = overviewState;
  const overview = error ? undefined : answer?.overview; // old figures would pass for new ones
  // The name comes from the overview, else from the list of projects, else it is the key itself.
  const name = overview?.project.name ?? projectName(key);
  const lead = overview?.project.lead;
  // An error that both readings share, such as a network that is down, is told once, by the issues
  // below. An error of the overview alone gets its line here. After an error no spinner is shown,
  // as nothing may be on its way.
  return html`
    <div class="jira-page" id="projectPage" data-key="project ${key}" aria-busy="${String(busy)}">
      <header class="task-top">
        <div>
          <p class="section-label ellipsis"><button class="jira-crumb" id="projectsBack">${t('jira.projects')}</button> › ${key}</p>
          <h1 title="${name}">${name}</h1>
          ${lead && html`<p class="meta ellipsis" title="${lead}">${t('jira.projLead', { name: lead })}</p>`}
        </div>
        <div class="project-acts">
          <button class="button solid" id="projectCreate">${icon('plus', 16)}${t('jira.newIssue')}</button>
          ${refreshButton(busy || issueState.busy)}
        </div>
      </header>
      ${error && error !== issueState.error && staleLine(error)}
      ${overview ? overviewHtml(overview) : !error && waiting(t('jira.projLoading'))}
      ${issuesHtml()}
    </div>`;
}

function overviewHtml(overview: ProjectOverview): Html {
  const { total, sampled, byCat, overdue, unassigned, mine, time, boards, byAssignee } = overview;
  // The note on the sample appears only if fewer issues were looked at than there are, say 500 of
  // 1,200. Spent time needs an estimate or logged work above zero, and people need at least one
  // entry, which `peopleHtml` relies on.
  return html`
    <dl class="card figures task-figures">
      ${figure(total, t('jira.projOpen'))}${figure(byCat.indeterminate, t('taskhub.inProgress'))}
      ${figure(overdue, t('taskhub.overdue'), overdue ? 'overdue' : '')}${figure(unassigned, t('jira.sprintUnassigned'))}
      ${figure(mine, t('jira.projMine'))}
    </dl>
    ${
      sampled < total &&
      html`<p class="meta">${t('jira.projSampled', { n: fmtCount(sampled), total: fmtCount(total) })}</p>`
    }
    <section class="card jira-summary">
      <div><h2 class="section-label">${t('jira.projSprints')}</h2>
        ${boards.length ? boards.map(boardHtml) : html`<p class="meta">${t('jira.projNoBoards')}</p>`}</div>
      <div><h2 class="section-label">${t('jira.logwork')}</h2>
        ${time.estimate || time.spent ? spentHtml(time) : html`<p class="meta">${t('jira.projNoTime')}</p>`}</div>
      <div><h2 class="section-label">${t('jira.sprintWorkload')}</h2>
        ${byAssignee.length ? peopleHtml(byAssignee) : html`<p class="meta">${t('jira.noneShort')}</p>`}</div>
    </section>`;
}

/**
 * `data-board` and `data-sprint` are what the click handler in `setUpProject` reads back, so both
 * sides must change together. A sprint without an end is called active instead of getting a count
 * of days.
 */
const boardHtml = ({ board, sprints }: { board: JiraBoard; sprints: readonly JiraSprint[] }): Html => html`
  <div>
    <p class="ellipsis" title="${board.name}">${board.name}</p>
    ${
      sprints.length
        ? sprints.map(
            ({ id, name, end }) => html`
              <button class="button small project-sprint" data-board="${board.id}" data-sprint="${id}" title="${name}">
                ${icon('rocket', 14)}<span class="ellipsis">${name}</span>
                <small>${end ? timeLeft(end) : t('jira.sprintStateActive')}</small></button>`,
          )
        : html`<p class="meta">${t('jira.projNoActiveSprint')}</p>`
    }
  </div>`;

/** Jira's sprints run until somebody ends them. */
function timeLeft(end: number): string {
  const n = daysUntil(end, Date.now());
  // Zero days left reads as overdue, not as a count of 0.
  return n ? t('jira.sprintDaysLeft', { n }) : t('jira.sprintHealth.overdue');
}

function peopleHtml(people: ProjectOverview['byAssignee']): Html {
  // Shows the first eight at most. The first person's count is the full width of the bars, so the
  // list must not be empty and must start with the largest count: 12 and 3 give bars of 100 % and
  // 25 %. A larger count further down would overflow its bar.
  return workload(
    people.slice(0, 8).map(({ name, count, spent }) => ({
      name,
      count,
      text: [fmtCount(count), spent > 0 && durationText(spent)].filter(Boolean).join(' · '),
    })),
    people[0]!.count,
  );
}

function issuesHtml(): Html {
  const { tab, query } = projectView;
  const { answer, busy, error } = issueState;
  // Jira's `invalidInput` for the backlog gets a text of its own. In other cases `undefined` lets
  // `staleLine` and `failed` fall back on their default text for the error.
  const why = error === 'invalidInput' && tab === 'backlog' ? t('jira.projBacklogUnsupported') : undefined;
  // An earlier answer stays in view with the error above it; without one, the error or the spinner
  // takes its place. The button for more compares `until`, not the number of rows, with the total:
  // an issue met on two pages is listed once, so 200 read places may give 199 rows.
  return html`
    <section class="card project-issues">
      <header>
        ${segments('tab', ['open', 'backlog'], tab, value => t(value === 'open' ? 'jira.projTabOpen' : 'jira.projTabBacklog'))}
        ${searchWell('projIssueSearch', t('jira.projIssueSearch'), { value: query })}
        <span class="meta">${answer && t('jira.items', { n: fmtCount(answer.total) })}</span>
      </header>
      ${answer && error && staleLine(error, why)}
      ${answer ? rowsHtml(answer.issues) : error ? failed(error, why) : waiting(t('jira.loading'))}
      ${
        answer &&
        answer.until < answer.total &&
        html`<button class="button" id="projectMore" ${busy && 'disabled'}>${t('jira.projMore', {
          n: fmtCount(answer.issues.length),
          total: fmtCount(answer.total),
        })}</button>`
      }
    </section>`;
}

/** The rows come with `drawIssues`, once this is in the page. */
const rowsHtml = ({ length }: readonly JiraIssue[]): Html =>
  length
    ? html`<div id="projectRows" role="listbox" tabindex="0" aria-label="${t('jira.items', { n: fmtCount(length) })}" aria-activedescendant="issue-${hub.selected}" style="height: ${length * ROW_HEIGHT}px"></div>`
    : emptyState({ icon: 'list-todo', title: t('taskhub.emptyTitle') });

/**
 * Has to run after `projectPage` is rendered, as `drawJiraPage` does it. `rowsHtml` makes
 * `projectRows` only for an answer with issues, so on an empty, failed or loading list this
 * returns early, and past that check the answer is there.
 */
export function drawIssues() {
  const root = document.getElementById('projectRows');
  if (!root) return;
  // Each row is keyed by its task id and placed by its index: the third stands at 2 ×
  // `ROW_HEIGHT`. `rowsHtml` sets the height of the list from the same constant and the number of
  // issues, so the two must agree.
  const rows = issueState.answer!.issues.map((issue, i): [string, Html] => {
    const task = jiraAsTask(issue);
    const look: RowLook = { isSelected: task.taskId === hub.selected, isChosen: null, list: 'issue' };
    return [task.taskId, taskHubRow(task, look, i * ROW_HEIGHT)];
  });
  // The keys let `renderRows` match rows with those already in the page, so they have to be
  // unique; `readPages` sees to that by collecting issues by key.
  renderRows(root, new Map(rows));
}
