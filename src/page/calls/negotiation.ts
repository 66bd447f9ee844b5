/**
 * Changes of a running call: the first picture needs a new offer and its answer. Both sides may make one at the same
 * moment; then the polite one takes its own back, and makes it again afterwards.
 */
import type { Call } from './call.ts';
import { applyPendingCandidates, type SendSignal } from './candidates.ts';

const RETRY_MS = 1000;

export interface NegotiationDeps {
  send: SendSignal;
  after: (ms: number, run: () => void) => unknown;
}

const tell = ({ callId, peerId }: Call, { type, sdp }: RTCSessionDescription, send: SendSignal) =>
  send(peerId, { type: type === 'offer' ? 'CALL_OFFER' : 'CALL_ANSWER', callId, sdp, renego: true });

/** The connection asks for it when what it carries has changed. */
export async function offerChange(call: Call, { send, after }: NegotiationDeps) {
  const pc = call.pc!;
  call.makingOffer = true;
  try {
    await pc.setLocalDescription();
  } finally {
    call.makingOffer = false;
  }
  const offer = pc.localDescription;
  if (call.over || offer?.type !== 'offer' || (await tell(call, offer, send))) return;
  // An offer that never left would keep the other side's out. Once it is taken back, the connection asks again.
  after(RETRY_MS, () => {
    if (!call.over && pc.signalingState === 'have-local-offer')
      pc.setLocalDescription({ type: 'rollback' }).catch(() => {}); // the call has just ended
  });
}

export async function takeOfferedChange(call: Call, sdp: string, { send }: NegotiationDeps) {
  const { pc } = call;
  if (!pc) return;
  const collides = call.makingOffer || (pc.signalingState !== 'stable' && !call.settingAnswer);
  if (collides && !call.polite) return;
  await pc.setRemoteDescription({ type: 'offer', sdp });
  await applyPendingCandidates(call);
  await pc.setLocalDescription();
  const answer = pc.localDescription;
  if (!call.over && answer?.type === 'answer') await tell(call, answer, send);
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
