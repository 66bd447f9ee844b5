/** What the loaded messages of a chat add up to, for the cards that show it. */
import type { RsvpStatus, StoredMessage, TaskBody, TaskStatus } from '../../../shared/messages/kinds.ts';

/** Voters per option index; `total` counts voters, not votes. */
export function pollStateOf(
  _chatId: string,
  _pollId: string,
): { counts: Map<number, number>; total: number; myChoice: number[] } {
  return { counts: new Map(), total: 0, myChoice: [] };
}
/** People per emoji, and the one this user chose. */
export function reactionsOf(
  _chatId: string,
  _messageId: string,
): { counts: Map<string, number>; mine: string | null } {
  return { counts: new Map(), mine: null };
}
export function eventStateOf(
  _chatId: string,
  _eventId: string,
): { counts: Record<RsvpStatus, number>; myStatus: RsvpStatus | null } {
  return { counts: { going: 0, maybe: 0, no: 0 }, myStatus: null };
}
/** The task as it stands after its updates. */
export function taskStateOf(message: StoredMessage): TaskBody & { status: TaskStatus } {
  return { taskId: '', title: '', ...(message.kind === 'task' ? message.task : {}), status: 'open' };
}
/** Devices that confirmed reading an announcement. */
export function announceSeenSet(_announceId: string): Set<string> {
  return new Set();
}
