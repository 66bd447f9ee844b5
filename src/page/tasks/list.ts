/** The tasks below each other, in parts by their due dates. Only the rows in view are in the page. */
import { fmtCount } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { drawInView, HEAD_HEIGHT, type Stretch, scrollTo, topOfRow } from '../ui/long-list.ts';
import { t } from '../ui/texts.ts';
import { bulk, isChoosing, taskAtCursor } from './bulk.ts';
import { hub } from './hub.ts';
import type { HubTask } from './hub-task.ts';
import { ROW_HEIGHT, type RowLook, taskHubRow } from './rows.ts';
import { shown } from './shown.ts';
import type { Bucket } from './views.ts';

const listElement = () => document.getElementById('taskList')!;

interface Section extends Stretch {
  bucket: Bucket | null;
}
let sections: Section[] = [];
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
  isChosen: isChoosing() && source !== 'jira' ? bulk.chosen.has(taskId) : null,
});

function drawRows() {
  if (hub.mode !== 'list') return;
  const rowAt = (index: number, top: number): [string, Html] => {
    const task = listed[index]!;
    return [task.taskId, taskHubRow(task, lookOf(task), top)];
  };
  drawInView(listElement(), sections, ROW_HEIGHT, rowAt, headRow);
}

const headRow = ({ bucket, from, count, top }: Section): Html | null =>
  bucket &&
  html`
    <div class="task-group ${bucket}" data-key="head ${from}" role="presentation" style="top: ${top - HEAD_HEIGHT}px">
      ${t(`taskhub.bucket.${bucket}`)} <span>${fmtCount(count)}</span>
    </div>`;

export function reveal(index: number) {
  const top = topOfRow(sections, index, ROW_HEIGHT);
  scrollTo(listElement(), top - HEAD_HEIGHT, top + ROW_HEIGHT);
}
