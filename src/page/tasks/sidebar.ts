/** The column beside the tasks: where they come from, the views, and the projects and conversations that have some. */
import { chatNameOf } from '../people.ts';
import { fmtCount } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon, iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { asTab } from '../ui/tabs.ts';
import { t } from '../ui/texts.ts';
import { changeHub, type Filter, hub, type Page, type Source } from './hub.ts';
import { openConnection } from './jira/connect.ts';
import { jiraIssues, loadOldIssues } from './jira/issues.ts';
import { isJiraOn } from './jira/jira.ts';
import { isJiraPage } from './jira/pages.ts';
import { type ProjectGroup, projectGroups, projectState } from './jira/project-list.ts';
import { shown } from './shown.ts';
import { createTask } from './visit.ts';
import './sidebar.css';

const VIEWS: Record<Filter, IconName> = {
  all: 'layers',
  today: 'sun',
  upcoming: 'calendar-clock',
  overdue: 'clock-alert',
  assigned: 'user',
  created: 'send',
  done: 'circle-check',
};

/** Projects and conversations in the list, until the user asks for more. */
const FEW: Record<Source, { projects: number; chats: number }> = {
  all: { projects: 4, chats: 4 },
  chat: { projects: 0, chats: 7 },
  jira: { projects: 7, chats: 0 },
};
const MOST = 40;
const showsMore = { projects: false, chats: false };
type Groups = keyof typeof showsMore;

export function setUpSidebar() {
  const column = document.getElementById('tasksColumn')!;
  on(column, 'click', {
    '#taskCreate': createTask,
    '[data-connect]': openConnection,
    '[data-source]': ({ dataset }) => chooseSource(dataset.source as Source),
    '[data-filter]': ({ dataset }) => changeHub({ page: 'tasks', filter: dataset.filter as Filter }),
    '[data-chat]': ({ dataset }) => {
      const isChosen = !isJiraPage() && dataset.chat === hub.chat;
      changeHub({ page: 'tasks', chat: isChosen ? '' : dataset.chat!, project: '', selected: null });
    },
    '[data-page]': ({ dataset, ariaCurrent }) =>
      changeHub({ page: ariaCurrent === 'true' ? 'tasks' : (dataset.page as Page), selected: null }),
    '[data-project]': ({ dataset }) =>
      changeHub({ page: 'project', openProject: dataset.project!, selected: null }),
    '[data-more]': ({ dataset }) => {
      const groups = dataset.more as Groups;
      showsMore[groups] = !showsMore[groups];
      drawSidebar();
    },
  });
}

function chooseSource(source: Source) {
  const { project } = hub;
  changeHub({ page: 'tasks', source, chat: '', project: source === 'chat' ? '' : project, selected: null });
  if (source === 'jira') void loadOldIssues();
}

export function drawSidebar() {
  const { all, counts } = shown;
  const open = counts.all - counts.done;
  const percent = Math.round((counts.done / (counts.all || 1)) * 100);
  const create = t('taskhub.create');
  const issues = jiraIssues().length;
  render(
    document.getElementById('tasksColumn')!,
    html`
      <header class="column-head">
        <div>
          <h2>${t('rail.tasksTitle')}</h2>
          <p class="meta">${t('taskhub.sidebarSub', { n: fmtCount(open) })}</p>
        </div>
        ${iconButton('plus', create, html`id="taskCreate"`, { look: 'solid' })}
      </header>
      <div class="task-sources">
        <div class="tabs" role="tablist" aria-label="${t('rail.tasksTitle')}">
          ${tab('all', t('taskhub.tabAll'), all.length)}
          ${tab('chat', t('taskhub.talveroSource'), all.length - issues)}
          ${isJiraOn() && tab('jira', 'Jira', issues)}
        </div>
        ${isJiraOn() && iconButton('sliders-horizontal', t('jira.settings'), html`data-connect`, { size: 18 })}
      </div>
      <nav class="task-views" aria-label="${t('taskhub.views')}">
        <h3 class="section-label">${t('taskhub.views')}</h3>
        ${(['all', 'today', 'upcoming', 'overdue'] as const).map(viewRow)}
        <div class="menu-line"></div>
        ${(['assigned', 'created', 'done'] as const).map(viewRow)}
        <div class="task-progress">
          <span class="meta">${t('taskhub.progress')}</span><b>${percent}%</b>
          <progress class="progress" value="${percent}" max="100" aria-label="${t('taskhub.progress')}"></progress>
        </div>
        ${FEW[hub.source].projects > 0 && (isJiraOn() ? projectRows() : invitation())}
        ${FEW[hub.source].chats > 0 && chatRows()}
      </nav>
    `,
  );
}

const tab = (source: Source, text: string, count: number): Html => html`
  <button ${asTab(source === (isJiraPage() ? 'jira' : hub.source))} data-source="${source}" data-text="${text} ${fmtCount(count)}">
    ${text} <span>${fmtCount(count)}</span></button>`;

function viewRow(filter: Filter): Html {
  const count = shown.counts[filter];
  return html`
    <button class="row" data-filter="${filter}" aria-current="${String(!isJiraPage() && filter === hub.filter)}">
      ${icon(VIEWS[filter], 18)}<span class="ellipsis">${t(`taskhub.${filter}`)}</span>
      <span class="task-count ${filter === 'overdue' && count > 0 && 'overdue'}">${fmtCount(count)}</span>
    </button>`;
}

/** The few groups that a list begins with, or more of them. */
const listedOf = <G>(name: Groups, groups: readonly G[]): G[] =>
  groups.slice(0, showsMore[name] ? MOST : FEW[hub.source][name]);

function moreButton(name: Groups, count: number): Html | false {
  const rest = count - FEW[hub.source][name];
  const text = showsMore[name] ? t('jira.sideLess') : t('jira.sideMore', { n: rest });
  return rest > 0 && html`<button class="button text small" data-more="${name}">${text}</button>`;
}

function chatRows(): Html | false {
  const groups = shown.chats;
  const listed = listedOf('chats', groups);
  const { chat } = hub;
  const isChosen = ({ id }: { id: string }) => id === chat;
  // Another press on it shows all again, so it stays when its last task is done.
  if (chat && !listed.some(isChosen))
    listed.push(groups.find(isChosen) ?? { id: chat, name: chatNameOf(chat), count: 0 });
  return (
    listed.length > 0 &&
    html`
      <div class="menu-line"></div>
      <h3 class="section-label">${t('taskhub.sideChats')}</h3>
      ${listed.map(
        ({ id, name, count }) => html`
          <button class="row" data-key="${id}" data-chat="${id}" aria-current="${String(!isJiraPage() && id === chat)}">
            ${icon('message-square', 18)}<span class="ellipsis" title="${name}">${name}</span>
            <span class="task-count">${fmtCount(count)}</span>
          </button>`,
      )}
      ${moreButton('chats', groups.length)}`
  );
}

/** All that offices without a Jira see of it. */
const invitation = (): Html => html`
  <div class="menu-line"></div>
  <button class="button text small" data-connect title="${t('taskhub.jiraConnectHint')}">${t('jira.connect')}</button>`;

function projectRows(): Html {
  const groups = projectGroups();
  return html`
    <div class="menu-line"></div>
    <div class="task-side-head">
      <h3 class="section-label">${t('jira.sideProjects')}</h3>
      <button class="button text small" data-page="projects">${t('jira.sideAll')}</button>
    </div>
    ${listedOf('projects', groups).map(projectRow)}
    ${!groups.length && !projectState.error && html`<p class="meta">${t(projectState.busy ? 'jira.projLoading' : 'jira.projNone')}</p>`}
    ${moreButton('projects', groups.length)}
    <button class="row" data-page="sprint" aria-current="${String(hub.page === 'sprint')}">
      ${icon('rocket', 18)}<span class="ellipsis">${t('jira.sprint')}</span>
    </button>`;
}

const projectRow = ({ key, name, count, isPinned }: ProjectGroup): Html => html`
  <button class="row" data-key="project ${key}" data-project="${key}" aria-current="${String(hub.page === 'project' && key === hub.openProject)}">
    <span class="chip">${key}</span><span class="ellipsis" title="${name}">${name}</span>
    ${isPinned && icon('star', 14)}
    ${count > 0 && html`<span class="task-count">${fmtCount(count)}</span>`}
  </button>`;
