/** The back end's share of a call: the page runs it, and its signals and its log pass through here. */
import type { CallSignal, CallSignalType } from '../../shared/bridge/messages.ts';
import { isId } from '../../shared/fields.ts';
import { keep } from '../../shared/maps.ts';
import type { CallLog, Message } from '../../shared/messages/kinds.ts';
import type { Messages } from './messages/messages.ts';
import type { Channel, Receiver } from './packets.ts';

/** Anybody can ring. */
const MAX_RINGING = 64;

export function createCalls({ events, now, pack, send }: Channel, { write }: Messages) {
  /** The one that this user has made or answered, until its page logs it. It has begun when both have said yes. */
  let call: { callId: string; peerId: string; out: boolean; startTs?: number } | null = null;
  /** Written in place of the page, which may still say the same. */
  let lastLog: Message<'call-log'> | undefined;

  /** When each call began to ring. */
  const rangAt = new Map<string, number>();

  function follow(peerId: string, { type, callId, renego }: CallSignal, isOwn: boolean): void {
    if (renego) return;
    if (type === 'CALL_OFFER') keep(rangAt, callId, now(), MAX_RINGING);
    const isCurrent = call?.callId === callId && call.peerId === peerId;
    if (isOwn && type === 'CALL_OFFER') call = { callId, peerId, out: true };
    if (isOwn && type === 'CALL_ANSWER') call = { callId, peerId, out: false, startTs: now() };
    if (isCurrent && type === 'CALL_ANSWER') call!.startTs ??= now();
    if (isCurrent && (type === 'CALL_END' || type === 'CALL_BUSY')) call = null;
  }

  const pass =
    (type: CallSignalType): Receiver =>
    ({ callId, sdp, candidate, reason, renego }, from) => {
      if (!isId(callId)) return;
      follow(from, { type, callId, renego: renego === true }, false);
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
    if (outcome === 'sent') follow(peerId, signal, true);
    return outcome === 'sent';
  }

  /**
   * Each side of a call keeps its own log. One that came to nothing stands where it rang: the end of it may be heard after
   * what was written since.
   */
  function logCall(peerId: string, out: boolean, callLog: CallLog): Message<'call-log'> {
    if (lastLog?.callLog.callId === callLog.callId) return lastLog;
    if (call?.callId === callLog.callId) call = null;
    const lateTs = callLog.status !== 'ended' && rangAt.get(callLog.callId);
    const extras = { out, state: 'read', callLog, ...(lateTs && { lateTs }) } as const;
    return write(peerId, 'call-log', '', extras) as Message<'call-log'>;
  }

  /** The program ends during a call: what its page says now comes too late to be saved. */
  function stop(): void {
    if (!call) return;
    const { callId, peerId, out, startTs } = call;
    const length = startTs && { duration: Math.round((now() - startTs) / 1_000) };
    lastLog = logCall(peerId, out, { callId, status: length ? 'ended' : 'missed', ...length });
  }

  return { receivers, stop, operations: { sendCallSignal, logCall, isInCall: () => call !== null } };
}
