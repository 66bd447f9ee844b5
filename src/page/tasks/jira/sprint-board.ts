/** The sprint of a board: how it goes, and how much each one has to do. */
import type { JiraSprint, SprintData } from '../../../shared/jira.ts';
import { emptyState } from '../../ui/empty.ts';
import { dayMonth, fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { openMenu } from '../../ui/menu.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { choiceButton, switchButton } from '../buttons.ts';
import { changeHub, hub } from '../hub.ts';
import { failed, pageHead, refreshButton, staleLine, waiting, workload } from './page-parts.ts';
import {
  boardData,
  boardList,
  boards,
  chooseSprint,
  loadSprint,
  shownBoard,
  shownSprint,
  sprintData,
  sprintState,
} from './sprint.ts';
import { type SprintFigures, type SprintHealth, sprintFigures } from './sprint-figures.ts';
import { lanesHtml, setUpSprintLanes } from './sprint-lanes.ts';
import './sprint-board.css';

export function setUpSprint(root: HTMLElement) {
  on(root, 'click', {
    '#sprintBoard': button =>
      openMenu(
        boards().map(board => ({
          text: board.name,
          checked: board.id === shownBoard()?.id,
          run: () => chooseSprint(board),
        })),
        button,
      ),
    '#sprintChoice': button =>
      openMenu(
        (boardData()?.sprints ?? []).map(sprint => ({
          text: sprintText(sprint),
          checked: sprint.id === shownSprint()?.id,
          run: () => chooseSprint(shownBoard()!, sprint.id),
        })),
        button,
      ),
    '#sprintMine': () => changeHub({ sprintMine: !hub.sprintMine }),
    '#sprintPage [data-reload]': () => loadSprint(true),
  });
  setUpSprintLanes(root);
}

const sprintText = ({ name, state }: JiraSprint): string =>
  `${name} · ${t(state === 'active' ? 'jira.sprintStateActive' : 'jira.sprintStateFuture')}`;

export function sprintPage(): Html {
  if (!sprintData()) void loadSprint();
  const isBusy = boardList.busy || sprintState.busy;
  return html`
    <div class="jira-page" id="sprintPage" aria-busy="${String(isBusy)}">
      ${pageHead(t('jira.sprint'), t('jira.sprintSubtitle'))}
      ${boards().length > 0 && tools(isBusy)}
      ${content(isBusy)}
    </div>`;
}

function tools(isBusy: boolean): Html {
  const sprint = shownSprint();
  const text = sprint ? sprintText(sprint) : t(boardData() ? 'jira.sprintNone' : 'jira.sprint');
  const look = 'jira-choice';
  return html`
    <div class="task-tools">
      ${choiceButton('sprintBoard', 'square-kanban', { about: t('jira.board'), text: shownBoard()!.name, look })}
      ${choiceButton('sprintChoice', 'rocket', { about: t('jira.sprint'), text, look, isOff: !boardData()?.sprints.length })}
      ${switchButton('sprintMine', 'user', t('jira.sprintOnlyMine'), hub.sprintMine)}
      ${refreshButton(isBusy)}
    </div>`;
}

function content(isBusy: boolean): Html {
  const data = sprintData();
  const error = boardList.error ?? sprintState.error;
  const why = error === 'notFound' ? t('jira.sprintNoAgile') : undefined;
  if (!data) {
    if (isBusy) return waiting(t('jira.sprintLoading'));
    if (error) return failed(error, why);
    return emptyState({ icon: 'rocket', title: t('jira.sprintNone'), text: t('jira.sprintNoBoards') });
  }
  return html`
    ${error && staleLine(error, why)}
    ${
      data.sprint
        ? sprintHtml(data, data.sprint)
        : emptyState({ icon: 'rocket', title: t('jira.sprintNone'), text: t('jira.sprintNoneHint') })
    }`;
}

/** The most issues of a sprint that the back end asks for. */
const MOST = 200;

function sprintHtml(data: SprintData, sprint: JiraSprint): Html {
  const { issues, total } = data;
  const isPart = total > issues.length && total > MOST;
  return html`
    ${summary(sprint, sprintFigures(issues, sprint, Date.now()))}
    ${isPart && html`<p class="notice">${icon('info', 16)}${t('jira.sprintTruncated', { n: fmtCount(MOST), total: fmtCount(total) })}</p>`}
    ${lanesHtml(data)}`;
}

const HEALTH_LOOK: Record<SprintHealth, string> = {
  ahead: 'ok',
  onTrack: 'ok',
  atRisk: 'warn',
  behind: 'seal',
  overdue: 'seal',
  notStarted: '',
  unknown: '',
};

function summary({ name, start, end, goal }: JiraSprint, figures: SprintFigures): Html {
  const { health, daysLeft, timePct, pctDone, usePoints, byAssignee } = figures;
  const isRunning = health !== 'overdue' && health !== 'notStarted';
  const dates = start && end && [start, end].map(ts => dayMonth(new Date(ts))).join(' – ');
  const left = !!daysLeft && isRunning && t('jira.sprintDaysLeft', { n: daysLeft });
  const time = timePct !== undefined && `${t('jira.sprintTime')}: ${timePct}%`;
  return html`
    <section class="card jira-summary">
      <div>
        <h2 class="sprint-name"><span class="ellipsis" title="${name}">${name}</span><span class="chip ${HEALTH_LOOK[health]}">${t(`jira.sprintHealth.${health}`)}</span></h2>
        ${dates && html`<p class="meta">${[dates, left].filter(Boolean).join(' · ')}</p>`}
        ${goal && html`<p class="sprint-goal" title="${goal}"><span class="section-label">${t('jira.sprintGoal')}</span> ${goal}</p>`}
      </div>
      <div>
        <p><b class="sprint-done">${pctDone}%</b> <span class="meta">${t('jira.sprintProgress')}</span></p>
        <div class="sprint-bar">
          <progress class="progress" value="${pctDone}" max="100" aria-label="${t('jira.sprintProgress')}"></progress>
          ${time && html`<i style="left: ${timePct}%" title="${time}"></i>`}
        </div>
        <p class="meta">${[
          t('jira.sprintIssuesDone', { done: fmtCount(figures.done), total: fmtCount(figures.count) }),
          usePoints &&
            t('jira.sprintPoints', { done: fmtCount(figures.pointsDone), total: fmtCount(figures.points) }),
          time && t('jira.sprintTimeElapsed', { n: timePct }),
        ]
          .filter(Boolean)
          .join(' · ')}</p>
      </div>
      <div>
        <h3 class="section-label">${t('jira.sprintWorkload')}</h3>
        ${workload(
          byAssignee.map(({ name, count, done, points }) => ({
            name,
            count,
            done,
            text: `${done}/${count}${usePoints ? ` · ${fmtCount(points)}` : ''}`,
          })),
          byAssignee[0]?.count ?? 0,
        )}
      </div>
    </section>`;
}
