/** The tasks in three lanes; a card that is dragged to another one gets its status. */
import { fmtCount } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { updateTaskFromHub } from './edits.ts';
import { hub } from './hub.ts';
import type { HubTask } from './hub-task.ts';
import { setUpLanes } from './lanes.ts';
import { taskCard } from './rows.ts';
import { chatTaskOf, freePlaces, LANES, type Lane, shown } from './shown.ts';

const HEADS: Record<Lane, { sign: IconName; text: string }> = {
  open: { sign: 'circle-dashed', text: t('taskhub.open') },
  doing: { sign: 'loader', text: t('taskhub.inProgress') },
  done: { sign: 'circle-check', text: t('taskhub.completed') },
};

/** Cards of a lane in the page; more are added when its end comes near. */
const CARDS = 40;
const NEAR = 400;
const drawn: Record<Lane, number> = { open: CARDS, doing: CARDS, done: CARDS };

const boardElement = () => document.getElementById('taskBoard')!;

export function setUpBoard() {
  const board = boardElement();
  board.addEventListener('scroll', event => growLane(event.target as HTMLElement), {
    capture: true, // it doesn't bubble
    passive: true,
  });
  setUpLanes(board, 'text/task-id', (taskId, { dataset }) => {
    const task = chatTaskOf(taskId);
    const status = dataset.lane as Lane;
    freePlaces();
    if (task && status !== task.status) void updateTaskFromHub(task, { status });
  });
}

function growLane(cards: HTMLElement) {
  const lane = cards.parentElement?.dataset.lane as Lane | undefined;
  if (!lane || cards.scrollTop + cards.clientHeight < cards.scrollHeight - NEAR) return;
  if (drawn[lane] >= laneTasks(lane).length) return;
  drawn[lane] += CARDS;
  drawBoard();
}

const laneTasks = (lane: Lane): HubTask[] => shown.parts.find(([name]) => name === lane)?.[1] ?? [];

export const drawBoard = () => render(boardElement(), html`${LANES.map(laneHtml)}`);

function laneHtml(lane: Lane): Html {
  const tasks = laneTasks(lane);
  const { sign, text } = HEADS[lane];
  return html`
    <section class="task-lane" data-lane="${lane}" role="group" aria-label="${text}">
      <h3>${icon(sign, 16)}${text}<span class="meta">${fmtCount(tasks.length)}</span></h3>
      <div class="task-cards">${
        tasks.length
          ? tasks
              .slice(0, drawn[lane])
              .map(task => taskCard(task, { isSelected: task.taskId === hub.selected, isChosen: null }))
          : html`<p class="meta">${t('taskhub.laneEmpty')}</p>`
      }</div>
    </section>`;
}

/** Scrolls as little as it takes until a task is seen. */
export function revealCard(task: HubTask) {
  const lane = task.status as Lane;
  drawn[lane] = Math.max(drawn[lane], laneTasks(lane).indexOf(task) + 1);
  drawBoard();
  document.getElementById(`task-${task.taskId}`)?.scrollIntoView({ block: 'nearest' });
}
