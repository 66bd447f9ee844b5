/** What stands in the timeline: messages, albums and the days between them. */
import { type StoredMessage, traitsOf } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { changesOnlySteps } from '../../../shared/messages/tasks.ts';
import { senderOf } from '../../people.ts';
import type { ChatRecord } from '../../state.ts';
import { dayLabel } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { albumCardHtml } from '../cards/album.ts';
import { bubbleHtml } from '../cards/index.ts';
import { type Album, albumOf, albumPhotos } from '../log.ts';

/** A message, or the pictures of an album, oldest first. */
type Unit = StoredMessage | Album;
const isAlbum = (unit: Unit): unit is Album => Array.isArray(unit);

export const isShown = (message: StoredMessage): boolean => traitsOf(message).isDrawn;

const isSameSender = (one: StoredMessage, other: StoredMessage): boolean =>
  one.out === other.out && one.from === other.from && senderOf(one) === senderOf(other);

/** Of all the steps of a task that somebody ticks in a row, the last line tells how far it is. */
export const isOutdone = (message: StoredMessage, next: StoredMessage | undefined): boolean =>
  message.kind === 'task-update' &&
  next?.kind === 'task-update' &&
  message.taskUpdate.taskId === next.taskUpdate.taskId &&
  isSameSender(message, next) &&
  [message, next].every(({ taskUpdate }) => changesOnlySteps(taskUpdate));

/** The units of some of a chat's messages; an album stands where its first picture does. */
export function buildRenderUnits(chat: ChatRecord, messages: readonly StoredMessage[]): Unit[] {
  const units: Unit[] = [];
  const shown = messages.filter(isShown);
  for (const [i, message] of shown.entries()) {
    if (isOutdone(message, shown[i + 1])) continue;
    const album = albumOf(chat, message);
    if (!album) units.push(message);
    else if (albumPhotos(chat, message.albumId)[0] === message) units.push(album);
  }
  return units;
}

/** The message that speaks for a unit. */
const speaker = (unit: Unit): StoredMessage => (isAlbum(unit) ? unit.at(-1)! : unit);

/** The last of a run by one sender. */
const isTail = (unit: Unit, next: Unit | undefined): boolean => {
  if (!next) return true;
  return !isSameSender(speaker(unit), speaker(next));
};

export const dayHtml = (ts: number): Html => html`<div class="day"><span>${dayLabel(ts)}</span></div>`;

export const unitHtml = (unit: Unit, tail: boolean): Html =>
  isAlbum(unit) ? albumCardHtml(unit, tail) : bubbleHtml(unit, tail);

/** Rows with a line wherever a day begins. Above them stands the day `above`, below them the unit `below`. */
export function unitsHtml(units: readonly Unit[], above = '', below?: Unit): Html {
  let day = above;
  return html`${units.map((unit, i) => {
    const ts = placeTs(speaker(unit));
    const label = dayLabel(ts);
    const isNewDay = label !== day;
    day = label;
    return html`${isNewDay && dayHtml(ts)}${unitHtml(unit, isTail(unit, units[i + 1] ?? below))}`;
  })}`;
}
