/** The addresses under which the two computers may reach each other. They are found one by one while the call is set up. */
import type { CallSignal } from '../../shared/bridge/messages.ts';
import type { Call } from './call.ts';

export type SendSignal = (deviceId: string, signal: CallSignal) => Promise<boolean>;

/** Many more than a computer has, so that a peer can't fill the memory while it rings. */
const MAX_PENDING = 64;

const send = ({ peerId, callId }: Call, candidate: RTCIceCandidateInit, signal: SendSignal) =>
  void signal(peerId, { type: 'CALL_ICE', callId, candidate });

/** A candidate that arrives before its offer would be lost, so own ones wait until that is delivered. */
export function sendCandidate(call: Call, candidate: RTCIceCandidateInit, signal: SendSignal) {
  if (call.outQueue) call.outQueue.push(candidate);
  else send(call, candidate, signal);
}

export function releaseCandidates(call: Call, signal: SendSignal) {
  const waiting = call.outQueue ?? [];
  call.outQueue = null;
  for (const candidate of waiting) send(call, candidate, signal);
}

/** One that doesn't fit costs nothing: the others still lead to a connection. */
const add = (call: Call, candidate: RTCIceCandidateInit) =>
  call.pc!.addIceCandidate(candidate).catch(() => {});

export async function takeCandidate(call: Call, candidate: unknown) {
  if (!candidate || typeof candidate !== 'object') return;
  if (call.pc?.remoteDescription) await add(call, candidate);
  else if (call.pendingIce.length < MAX_PENDING) call.pendingIce.push(candidate);
}

/** Called as soon as the other side's description is set. */
export async function applyPendingCandidates(call: Call) {
  while (!call.over && call.pendingIce.length) await add(call, call.pendingIce.shift()!);
}
