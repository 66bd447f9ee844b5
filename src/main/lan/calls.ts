/** The back end's share of a call: the page runs it, and its signals and its log pass through here. */
import { randomUUID } from 'node:crypto';
import type { CallSignal, CallSignalType } from '../../shared/bridge/messages.ts';
import { isId } from '../../shared/fields.ts';
import type { CallLog, StoredMessage } from '../../shared/messages/kinds.ts';
import type { Channel, Receiver } from './packets.ts';

export function createCalls({ store, events, now, pack, send }: Channel) {
  const pass =
    (type: CallSignalType): Receiver =>
    ({ callId, sdp, candidate, reason, renego }, from) => {
      if (!isId(callId)) return;
      events.emit('call-signal', {
        type,
        callId,
        from,
        sdp: typeof sdp === 'string' ? sdp : undefined,
        candidate,
        reason: typeof reason === 'string' ? reason : undefined,
        renego: renego === true,
      });
    };
  const receivers = {
    CALL_OFFER: pass('CALL_OFFER'),
    CALL_ANSWER: pass('CALL_ANSWER'),
    CALL_ICE: pass('CALL_ICE'),
    CALL_END: pass('CALL_END'),
    CALL_BUSY: pass('CALL_BUSY'),
  };

  /** False when the peer can't be reached, so that the page ends the call. */
  async function sendCallSignal(peerId: string, signal: CallSignal): Promise<boolean> {
    const { type, callId, sdp, candidate, reason, renego } = signal;
    if (!Object.hasOwn(receivers, type) || typeof callId !== 'string' || !callId) return false;
    const outcome = await send(peerId, () => pack(type, { callId, sdp, candidate, reason, renego }));
    return outcome === 'sent';
  }

  /** Each side of a call keeps its own log. */
  function logCall(peerId: string, out: boolean, callLog: CallLog): StoredMessage {
    const log: StoredMessage = {
      id: randomUUID(),
      peerId,
      out,
      ts: now(),
      kind: 'call-log',
      text: '',
      state: 'read',
      callLog,
    };
    store.addMessage(log);
    return log;
  }

  return { receivers, operations: { sendCallSignal, logCall } };
}
