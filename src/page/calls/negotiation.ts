/**
 * Changes of a running call: the first picture needs a new offer and its answer. Both sides may make one at the same
 * moment; then the polite one takes its own back, and makes it again afterwards.
 */
import type { Call } from './call.ts';
import { applyPendingCandidates, type SendSignal } from './candidates.ts';

const REPEAT_MS = 2000;

export interface NegotiationDeps {
  send: SendSignal;
  after: (ms: number, run: () => void) => unknown;
}

/** Says what this side has just offered or answered. */
function tell({ callId, peerId, pc }: Call, send: SendSignal) {
  const { type, sdp } = pc!.localDescription!;
  void send(peerId, { type: type === 'offer' ? 'CALL_OFFER' : 'CALL_ANSWER', callId, sdp, renego: true });
}

/** The connection asks for it when what it carries has changed. */
export async function offerChange(call: Call, { send, after }: NegotiationDeps) {
  const pc = call.pc!;
  call.makingOffer = true;
  try {
    await pc.setLocalDescription();
  } finally {
    call.makingOffer = false;
  }
  repeat();

  /** An offer without an answer keeps out every other change, so neither of the two may get lost for good. */
  function repeat() {
    if (call.over || pc.signalingState !== 'have-local-offer') return;
    tell(call, send);
    after(REPEAT_MS, repeat);
  }
}

export async function takeOfferedChange(call: Call, sdp: string, { send }: NegotiationDeps) {
  const { pc } = call;
  if (!pc) return;
  const collides = call.makingOffer || (pc.signalingState !== 'stable' && !call.settingAnswer);
  if (collides && !call.polite) return;
  await pc.setRemoteDescription({ type: 'offer', sdp });
  await applyPendingCandidates(call);
  await pc.setLocalDescription();
  if (!call.over) tell(call, send);
}

export async function takeAnsweredChange(call: Call, sdp: string) {
  const { pc } = call;
  if (pc?.signalingState !== 'have-local-offer') return;
  // From here on the next offer no longer collides with this one.
  call.settingAnswer = true;
  try {
    await pc.setRemoteDescription({ type: 'answer', sdp });
  } finally {
    call.settingAnswer = false;
  }
  await applyPendingCandidates(call);
}
