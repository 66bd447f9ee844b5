/** The tasks beside their sidebar: figures and tools on top, then the list or the board with the details of one. */
import { chatNameOf } from '../people.ts';
import { API, quietly, state } from '../state.ts';
import { figure, searchWell, segments } from '../ui/controls.ts';
import { emptyState } from '../ui/empty.ts';
import { fmtCount } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { openMenu } from '../ui/menu.ts';
import { everyFrame, on } from '../ui/on.ts';
import { element, render } from '../ui/render.ts';
import { passFocusOn } from '../ui/rows.ts';
import { t } from '../ui/texts.ts';
import { typed } from '../ui/typed.ts';
import { tasksChanged } from './all-tasks.ts';
import { drawBoard, revealCard, setUpBoard } from './board.ts';
import {
  BULK_PRESSES,
  bulk,
  bulkBarHtml,
  dropGone,
  endBulk,
  isChoosing,
  taskAtCursor,
  toggleBulk,
} from './bulk.ts';
import { choiceButton, switchButton } from './buttons.ts';
import { drawDetail, isWriting, setUpDetail } from './detail.ts';
import { toggleDone } from './edits.ts';
import { changeHub, hub, hubChanged, SORTS, type Sort } from './hub.ts';
import { isJiraTask, jiraKeyOf } from './hub-task.ts';
import { jiraBarHtml } from './jira/bar.ts';
import { openConnection } from './jira/connect.ts';
import { reloadJiraDetail } from './jira/details.ts';
import { loadJiraIssues } from './jira/issues.ts';
import { isJiraOn, jiraChanged } from './jira/jira.ts';
import { drawJiraPage, seekIssue, setUpJiraPages } from './jira/pages.ts';
import { projectName } from './jira/project-list.ts';
import { drawList, reveal, setUpList } from './list.ts';
import { arrangeTasks, chatTaskOf, chosenView, goOn, keepPlace, shown } from './shown.ts';
import { drawSidebar, setUpSidebar } from './sidebar.ts';
import './screen.css';

const SORT_TEXTS: Record<Sort, string> = {
  deadline: t('taskhub.sortDeadline'),
  priority: t('taskhub.sortPriority'),
  newest: t('taskhub.sortNewest'),
};

const searchField = () => element('taskHubSearch') as HTMLInputElement;

export function setUpScreen() {
  const view = element('tasksView');
  view.tabIndex = -1; // a click on its empty parts leaves the focus inside, where the letters are heard
  render(view, frame());
  setUpSidebar();
  setUpList();
  setUpBoard();
  setUpDetail();
  setUpJiraPages();
  // Said before the reading that the same press asks for.
  on(view, 'click', { '#jiraRefresh, [data-reload]': () => quietly(API.jiraTryAgain()) }, { capture: true });
  on(view, 'input', { '#taskHubSearch': () => changeHub({ query: typed(searchField()) }) });
  on(view, 'click', {
    '[data-mode]': ({ dataset }) => {
      const mode = dataset.mode as typeof hub.mode;
      if (mode !== hub.mode) changeHub({ mode, hasDetails: mode === 'list' });
    },
    '#taskSort': openSortMenu,
    '#taskProject': openProjectMenu,
    '#jiraRefresh': refreshJira,
    '[data-connect]': openConnection,
    '#taskBulk': () => {
      if (bulk.isOn) return endBulk();
      bulk.isOn = true;
      hubChanged();
    },
    ...BULK_PRESSES,
    ':is(.task-row, .task-card) > .check': (check, event) => pressCheck(idAt(check), event.shiftKey),
    '.task-row, .task-card': (row, event) => pressTask(idAt(row), event),
  });
  on(view, 'keydown', {
    // Presses itself. The one that ends a task is for the mouse alone: Enter after a click would open the task again.
    'button:not(.check)': () => undefined,
    '#taskList, #taskBoard': (_, event) => {
      const taskId = taskAtCursor();
      if (!taskId || (event.key !== 'Enter' && event.key !== ' ')) return;
      event.preventDefault();
      pressTask(taskId, event);
    },
  });
  // A finger leaves everything after each press: only what it touches next tells whether it is still there.
  document.addEventListener('pointerover', ({ target }) => {
    if (!(target as Element).closest('#taskList, #taskBoard')) goOn();
  });
  const draw = everyFrame(() => {
    // Who writes about a task that a colleague has just taken back goes on typing: in the list, each letter is a key.
    const wasWriting = isWriting();
    passFocusOn('#tasksView *', drawTasks, () => (wasWriting ? null : (shownList() ?? view)));
  });
  hubChanged.on(draw);
  tasksChanged.on(draw);
  jiraChanged.on(draw);
}

/** The tasks as a list or on a board, or the issues of a page of Jira. */
export const shownList = (): HTMLElement | null => {
  const lists = element('tasksView').querySelectorAll<HTMLElement>('[role="listbox"]');
  return [...lists].find(list => list.checkVisibility()) ?? null;
};

function refreshJira() {
  void loadJiraIssues();
  const key = jiraKeyOf(hub.selected);
  if (key) void reloadJiraDetail(key);
}

const idAt = (control: HTMLElement): string => control.closest<HTMLElement>('[data-key]')!.dataset.key!;

/** Opens a task, or chooses it among those to be changed together. */
function pressTask(taskId: string, { ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) {
  const choosesMore = hub.mode === 'list' && (ctrlKey || metaKey || shiftKey);
  if ((isChoosing() || choosesMore) && chatTaskOf(taskId)) toggleBulk(taskId, shiftKey);
  else {
    changeHub({ selected: taskId, hasDetails: true });
    // Drawn by then. In a small window they stand below the list, where nobody would see that they have come.
    requestAnimationFrame(() => element('taskDetail').scrollIntoView({ block: 'nearest' }));
  }
}

function pressCheck(taskId: string, isRange: boolean) {
  if (isChoosing()) return toggleBulk(taskId, isRange);
  const task = chatTaskOf(taskId);
  if (!task) return;
  keepPlace(task);
  void toggleDone(task);
}

const openSortMenu = (button: HTMLElement) =>
  openMenu(
    SORTS.map(sort => ({
      text: SORT_TEXTS[sort],
      checked: sort === hub.sort,
      run: () => changeHub({ sort }),
    })),
    button,
  );

const openProjectMenu = (button: HTMLElement) =>
  openMenu(
    ['', ...shown.projects].map(project => ({
      text: project ? [...new Set([project, projectName(project)])].join(' · ') : t('jira.projectAll'),
      checked: project === shown.project,
      run: () => changeHub({ project }),
    })),
    button,
  );

const frame = (): Html => html`
  <header class="task-top">
    <div>
      <p class="section-label">${t('taskhub.eyebrow')}</p>
      <h1>${t('rail.tasksTitle')}</h1>
      <div id="taskAbout"></div>
    </div>
    <dl class="card figures task-figures" id="taskFigures"></dl>
  </header>
  <div class="task-tools">
    <div id="taskModes"></div>
    ${searchWell('taskHubSearch', t('taskhub.search'))}
    <div id="taskButtons"></div>
  </div>
  <div class="task-work">
    <section class="card" id="taskResults">
      <header id="taskResultsHead"></header>
      <div id="taskList" role="listbox" tabindex="0" aria-label="${t('rail.tasksTitle')}"></div>
      <div id="taskNone" hidden></div>
      <div id="taskBulkBar" hidden></div>
    </section>
    <div id="taskBoard" class="task-lanes" role="listbox" tabindex="0" aria-label="${t('rail.tasksTitle')}"></div>
    <section class="region" id="jiraPage"></section>
    <aside class="card task-detail" id="taskDetail" aria-label="${t('taskhub.details')}"></aside>
  </div>`;

export function drawTasks() {
  if (state.railMode !== 'tasks') return;
  dropGone();
  arrangeTasks(isWriting());
  drawSidebar();
  const isJiraPage = drawJiraPage();
  element('tasksView').classList.toggle('shows-jira', isJiraPage);
  if (!isJiraPage) drawHub();
  drawDetail();
  if (isJiraPage) seekIssue();
}

function drawHub() {
  const about = t('taskhub.subtitle');
  render(
    element('taskAbout'),
    isJiraOn() ? jiraBarHtml() : html`<p class="meta ellipsis" title="${about}">${about}</p>`,
  );
  drawFigures();
  drawTools();
  drawResults();
}

function drawFigures() {
  const { all, doing, done, overdue } = shown.counts;
  render(
    element('taskFigures'),
    html`
      ${figure(all, t('taskhub.total'))}${figure(doing, t('taskhub.inProgress'))}${figure(done, t('taskhub.completed'))}
      ${figure(overdue, t('taskhub.overdue'), overdue ? 'overdue' : '')}`,
  );
}

const MODE_SIGNS: Record<typeof hub.mode, IconName> = { list: 'list', board: 'square-kanban' };

function drawTools() {
  render(
    element('taskModes'),
    segments(
      'mode',
      ['list', 'board'],
      hub.mode,
      mode => html`${icon(MODE_SIGNS[mode], 16)}${t(`taskhub.${mode}`)}`,
    ),
  );
  // The user's text may stand there in another spelling of the same letters.
  if (typed(searchField()) !== hub.query) searchField().value = hub.query;
  const projects = choiceButton('taskProject', 'folder-kanban', {
    about: t('jira.projectLabel'),
    text: shown.project || t('jira.projectAll'),
    look: shown.project && 'soft',
  });
  render(
    element('taskButtons'),
    html`
      ${choiceButton('taskSort', 'arrow-down-up', { about: t('taskhub.sortBy'), text: SORT_TEXTS[hub.sort] })}
      ${shown.projects.length > 0 && projects}
      ${hub.mode === 'list' && switchButton('taskBulk', 'list-checks', t('taskhub.bulkSelect'), bulk.isOn)}`,
  );
}

function drawResults() {
  const isEmpty = !shown.tasks.length;
  const isBoard = hub.mode === 'board' && !isEmpty;
  element('taskResults').hidden = isBoard;
  element('taskBoard').hidden = !isBoard;
  element('taskList').hidden = isEmpty;
  element('taskNone').hidden = !isEmpty;
  element('taskBulkBar').hidden = !isChoosing();
  const source = { all: '', chat: t('taskhub.talveroSource'), jira: 'Jira' }[hub.source];
  const place = hub.chat ? chatNameOf(hub.chat) : shown.project || source;
  render(
    element('taskResultsHead'),
    html`<h2 class="ellipsis">${[t(`taskhub.${hub.filter}`), place].filter(Boolean).join(' · ')}</h2>
      <span class="meta">${[t('taskhub.items', { n: fmtCount(shown.tasks.length) }), aboutJira()].filter(Boolean).join(' · ')}</span>`,
  );
  if (isEmpty) render(element('taskNone'), hub.source === 'jira' && !isJiraOn() ? noJira() : noTasks());
  if (isChoosing()) render(element('taskBulkBar'), bulkBarHtml());
  beginAtTop();
  if (isBoard) drawBoard();
  else if (!isEmpty) drawList();
  if (hub.isSought) seek();
  for (const id of ['taskList', 'taskBoard'])
    element(id).setAttribute('aria-activedescendant', `task-${taskAtCursor()}`);
}

/** What the user may miss among the rows, or beside them. */
function aboutJira(): string {
  if (shown.tasks.some(isJiraTask)) return isChoosing() ? t('taskhub.jiraSingly') : '';
  const isMissed = hub.filter === 'done' && hub.source !== 'chat' && !hub.chat;
  return isMissed && isJiraOn() ? t('taskhub.jiraDone') : '';
}

let seen = { view: '', query: '' };

/** Each view is read from its beginning, and not from where the one before was left. */
function beginAtTop() {
  const view = chosenView();
  if (view === seen.view) return;
  for (const list of document.querySelectorAll('#taskList, #taskBoard .task-cards')) list.scrollTop = 0;
  // What was searched for and opened stays in sight among the others; a lane would have to draw all that stand above.
  if (seen.query && !hub.query && hub.mode === 'list') hub.isSought = true;
  seen = { view, query: hub.query };
}

const noTasks = (): Html =>
  emptyState({
    icon: 'list-todo',
    title: t('taskhub.emptyTitle'),
    text: hub.query ? t('taskhub.emptySearch', { words: hub.query }) : t('taskhub.emptyHint'),
  });

/** The connection is gone, other than by leaving it. */
const noJira = (): Html =>
  emptyState({
    icon: 'link',
    title: t('jira.notConfiguredTitle'),
    text: t('taskhub.jiraConnectHint'),
    button: html`<button class="button solid" data-connect>${t('jira.connect')}</button>`,
  });

function seek() {
  hub.isSought = false;
  const index = shown.tasks.findIndex(({ taskId }) => taskId === taskAtCursor());
  if (index < 0) return;
  if (hub.mode === 'list') reveal(index);
  else revealCard(shown.tasks[index]!);
}
