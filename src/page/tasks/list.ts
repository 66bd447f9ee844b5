/** The tasks below each other, in parts by their due dates. Only the rows in view are in the page. */
import { fmtCount } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { rowsBetween, type Stretch, topOfRow } from '../ui/long-list.ts';
import { renderRows } from '../ui/rows.ts';
import { t } from '../ui/texts.ts';
import { bulk, taskAtCursor } from './bulk.ts';
import { hub } from './hub.ts';
import type { HubTask } from './hub-task.ts';
import { ROW_HEIGHT, type RowLook, taskHubRow } from './rows.ts';
import { shown } from './shown.ts';
import type { Bucket } from './views.ts';

const HEAD_HEIGHT = 28;
/** Drawn above and below what is seen. */
const MARGIN = 200;

const listElement = () => document.getElementById('taskList')!;

let sections: (Stretch & { bucket: Bucket | null })[] = [];
let listed: readonly HubTask[] = [];

export function setUpList() {
  const element = listElement();
  element.addEventListener('scroll', drawRows, { passive: true });
  new ResizeObserver(drawRows).observe(element);
}

export function drawList() {
  listed = shown.tasks;
  let from = 0;
  let top = 0;
  sections = (shown.parts as [Bucket | null, HubTask[]][]).map(([bucket, { length }]) => {
    const section = { bucket, from, count: length, top: top + (bucket ? HEAD_HEIGHT : 0) };
    from += length;
    top = section.top + length * ROW_HEIGHT;
    return section;
  });
  listElement().style.setProperty('--height', `${top}px`);
  drawRows();
}

const lookOf = ({ taskId, source }: HubTask): RowLook => ({
  isSelected: taskId === taskAtCursor(),
  isChosen: bulk.isOn && source !== 'jira' ? bulk.chosen.has(taskId) : null,
});

function drawRows() {
  if (hub.mode !== 'list') return;
  const element = listElement();
  const above = element.scrollTop - MARGIN;
  const below = element.scrollTop + element.clientHeight + MARGIN;
  const rows = new Map<string, Html>();
  for (const section of sections) {
    const { bucket, count, top } = section;
    if (top + count * ROW_HEIGHT < above || top - HEAD_HEIGHT > below) continue;
    if (bucket) rows.set(`head ${bucket}`, headRow(bucket, section));
    const [first, end] = rowsBetween(section, above, below, ROW_HEIGHT);
    for (let i = first; i < end; i++) {
      const task = listed[i]!;
      rows.set(task.taskId, taskHubRow(task, lookOf(task), top + (i - section.from) * ROW_HEIGHT));
    }
  }
  renderRows(element, rows);
}

const headRow = (bucket: Bucket, { count, top }: Stretch): Html => html`
  <div class="task-group ${bucket}" data-key="head ${bucket}" role="presentation" style="top: ${top - HEAD_HEIGHT}px">
    ${t(`taskhub.bucket.${bucket}`)} <span>${fmtCount(count)}</span>
  </div>`;

/** Scrolls as little as it takes until a task is seen. */
export function reveal(index: number) {
  const element = listElement();
  const top = topOfRow(sections, index, ROW_HEIGHT);
  if (top - HEAD_HEIGHT < element.scrollTop) element.scrollTop = top - HEAD_HEIGHT;
  else if (top + ROW_HEIGHT > element.scrollTop + element.clientHeight)
    element.scrollTop = top + ROW_HEIGHT - element.clientHeight;
}
