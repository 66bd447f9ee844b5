import type { DeliveryState, StoredMessage } from './kinds.ts';

const STEPS: Record<DeliveryState, number> = { sending: 0, queued: 1, delivered: 2, read: 3 };

/**
 * Notes how far a message has come; false for a step back, which changes nothing: news of an earlier step may come
 * late, and a group that was complete may have got a new member.
 */
export function advance(message: StoredMessage, state: DeliveryState, readTs?: number): boolean {
  if (STEPS[state] < STEPS[message.state]) return false;
  message.state = state;
  if (state === 'read' && readTs) message.readTs = readTs;
  return true;
}
