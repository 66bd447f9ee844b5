/** The column beside the tasks: where they come from, the views, and the conversations that have some. */
import { chatNameOf } from '../people.ts';
import { fmtCount } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon, iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { changeHub, type Filter, hub, type Source } from './hub.ts';
import { isJiraTask } from './hub-task.ts';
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

/** Conversations in the list, until the user asks for more. */
const FEW_CHATS: Record<Source, number> = { all: 4, chat: 7, jira: 0 };
const MOST_CHATS = 40;
let showsMore = false;

export function setUpSidebar() {
  const column = document.getElementById('tasksColumn')!;
  on(column, 'click', {
    '#taskCreate': createTask,
    '[data-source]': ({ dataset }) =>
      changeHub({ source: dataset.source as Source, chat: '', selected: null }),
    '[data-filter]': ({ dataset }) => changeHub({ filter: dataset.filter as Filter }),
    '[data-chat]': ({ dataset }) =>
      changeHub({ chat: dataset.chat === hub.chat ? '' : dataset.chat!, selected: null }),
    '#taskMoreChats': () => {
      showsMore = !showsMore;
      drawSidebar();
    },
  });
}

export function drawSidebar() {
  const { all, counts } = shown;
  const open = counts.all - counts.done;
  const percent = Math.round((counts.done / (counts.all || 1)) * 100);
  const create = t('taskhub.create');
  render(
    document.getElementById('tasksColumn')!,
    html`
      <header class="tasks-head">
        <div>
          <h2>${t('rail.tasksTitle')}</h2>
          <p class="meta">${t('taskhub.sidebarSub', { n: fmtCount(open) })}</p>
        </div>
        ${iconButton('plus', create, html`id="taskCreate"`, { look: 'solid' })}
      </header>
      <div class="tabs task-tabs" role="tablist">
        ${tab('all', t('taskhub.tabAll'), all.length)}
        ${tab('chat', t('taskhub.talveroSource'), all.filter(task => !isJiraTask(task)).length)}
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
        ${chatRows()}
      </nav>
    `,
  );
}

const tab = (source: Source, text: string, count: number): Html => html`
  <button role="tab" data-source="${source}" data-text="${text} ${fmtCount(count)}" aria-selected="${String(source === hub.source)}">
    ${text} <span>${fmtCount(count)}</span></button>`;

function viewRow(filter: Filter): Html {
  const count = shown.counts[filter];
  return html`
    <button class="row" data-filter="${filter}" aria-current="${String(filter === hub.filter)}">
      ${icon(VIEWS[filter], 18)}<span class="ellipsis">${t(`taskhub.${filter}`)}</span>
      <span class="task-count ${filter === 'overdue' && count > 0 && 'overdue'}">${fmtCount(count)}</span>
    </button>`;
}

function chatRows(): Html | false {
  const groups = shown.chats;
  const few = FEW_CHATS[hub.source];
  if (!few) return false;
  const rest = groups.length - few;
  const listed = groups.slice(0, showsMore ? MOST_CHATS : few);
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
          <button class="row" data-key="${id}" data-chat="${id}" aria-current="${String(id === chat)}">
            ${icon('message-square', 18)}<span class="ellipsis" title="${name}">${name}</span>
            <span class="task-count">${fmtCount(count)}</span>
          </button>`,
      )}
      ${
        rest > 0 &&
        html`<button class="button text small" id="taskMoreChats">${showsMore ? t('jira.sideLess') : t('jira.sideMore', { n: rest })}</button>`
      }`
  );
}
