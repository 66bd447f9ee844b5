/**
 * The one call of this page: who rings, who answers, and how it ends. Each side keeps its own state and its own log;
 * only signals pass between them.
 */
import type { CallSignal } from '../../shared/bridge/messages.ts';
import type { CallLog, CallStatus } from '../../shared/messages/kinds.ts';
import { stopStream } from '../ui/media.ts';
import { type Call, makeCall } from './call.ts';
import {
  applyPendingCandidates,
  releaseCandidates,
  type SendSignal,
  sendCandidate,
  takeCandidate,
} from './candidates.ts';
import { sendSound } from './microphone.ts';
import { offerChange, takeAnsweredChange, takeOfferedChange } from './negotiation.ts';
import { watchPicture } from './remote-picture.ts';

const CALL_TIMEOUT_MS = 45_000;
/** Longer than the caller waits: it counts only when the caller's last signal was lost. */
const RING_SAFETY_MS = 55_000;
const STILL_THERE_MS = 3_000;
/** Where the computers find addresses of their own, the browser gives up after 15 s; without any, it never does. */
const CONNECT_WITHIN_MS = 20_000;
const DISCONNECT_GRACE_MS = 5_000;
const LOOK_AT_CLOCK_MS = 1_000;
/** Far longer than a busy page keeps a timer waiting. */
const CLOCK_JUMP_MS = 10_000;

/** Why no call came about: "blocked" when the computers hear each other, but the network lets no call through. */
export type CallFault = 'unreachable' | 'blocked' | 'noMicrophone';

/** "lost" when nobody has ended it. */
type Outcome = CallStatus | 'lost';

export interface CallDeps {
  /** The own device's id. */
  me: () => string;
  /** A colleague who can be reached now. */
  canCall: (peerId: string) => boolean;
  /** Only somebody the user would recognise may ring. */
  isKnown: (peerId: string) => boolean;
  /** Null when it can't be had; the user has been told. */
  openMicrophone: () => Promise<MediaStream | null>;
  createConnection: () => RTCPeerConnection;
  /** False when the signal didn't reach the other computer. */
  send: SendSignal;
  log: (peerId: string, out: boolean, log: CallLog) => unknown;
  tellFailed: (peerId: string, why: CallFault) => unknown;
  /** A call is over, and the user neither ended it nor knows why. */
  tellEnded: (peerId: string, out: boolean, log: CallLog) => unknown;
  /** Draws the call as it is now; null when there is none any more. */
  show: (call: Call | null) => void;
  now: () => number;
  /** Runs something later, and answers how to call it off. */
  after: (ms: number, run: () => void) => () => void;
}

export function createCalls(deps: CallDeps) {
  const { send, after } = deps;
  let call: Call | null = null;
  /** An own call waits for the microphone. */
  let starting = false;
  let stopRingTimer = () => {};
  let stopAsking = () => {};
  let stopGraceTimer = () => {};
  let stopClock = () => {};

  const show = () => deps.show(call);
  const signal = (
    { peerId, callId }: Pick<Call, 'peerId' | 'callId'>,
    type: CallSignal['type'],
    more?: Partial<CallSignal>,
  ) => send(peerId, { type, callId, ...more });

  function ring(own: Call, ms: number, unanswered: () => void) {
    own.ringing = true;
    stopRingTimer = after(ms, unanswered);
    show();
  }
  function stopRinging(own: Call) {
    own.ringing = false;
    stopRingTimer();
    stopAsking();
  }

  /** This computer may have slept since the caller rang, or the last word been lost. Whose call is over says so. */
  function askCaller(own: Call) {
    void signal(own, 'CALL_ICE');
    stopAsking = after(STILL_THERE_MS, () => askCaller(own));
  }

  async function startCall(peerId: string) {
    if (call || starting || !deps.canCall(peerId)) return;
    starting = true;
    const localStream = await deps.openMicrophone();
    starting = false;
    if (!localStream) return;
    if (call) return stopStream(localStream); // somebody called meanwhile, and comes first

    const callId = crypto.randomUUID();
    const own = makeCall({ callId, peerId, role: 'caller', state: 'outgoing', localStream }, deps.me());
    call = own;
    const pc = connect(own);
    if (!(await succeeds(own, pc.setLocalDescription()))) return;
    const delivered = await signal(own, 'CALL_OFFER', { sdp: pc.localDescription!.sdp });
    if (own.over) return;
    if (!delivered) {
      cleanUp();
      deps.tellFailed(peerId, 'unreachable');
      return;
    }
    releaseCandidates(own, send);
    // The answer may have been faster than the report that the offer has left.
    if (own.state === 'outgoing') ring(own, CALL_TIMEOUT_MS, () => end('timeout', 'missed'));
  }

  function onSignal({ type, callId, from, sdp, candidate, reason, renego }: CallSignal & { from: string }) {
    if (type === 'CALL_OFFER' && sdp && !renego) return takeOffer(callId, from, sdp);
    if (call?.callId !== callId || call.peerId !== from) {
      // The network may have lost the last word of a call; who answers it later would wait for ever. An address that
      // is none asks whether somebody still rings.
      if (type === 'CALL_ANSWER' || (type === 'CALL_ICE' && !candidate))
        void signal({ peerId: from, callId }, 'CALL_END', { reason: 'hangup' });
      return;
    }
    if (type === 'CALL_OFFER' && sdp) attempt(takeOfferedChange(call, sdp, deps));
    if (type === 'CALL_ANSWER' && sdp)
      attempt(renego ? takeAnsweredChange(call, sdp) : takeAnswer(call, sdp));
    if (type === 'CALL_ICE') void takeCandidate(call, candidate);
    if (type === 'CALL_BUSY' && call.state === 'outgoing') finishCall('busy');
    if (type === 'CALL_END') {
      const isFault =
        (reason === 'blocked' && call.state === 'connecting') ||
        (reason === 'noMicrophone' && call.state === 'outgoing');
      if (isFault) deps.tellFailed(from, reason);
      finishCall(outcome(call, reason), isFault);
    }
  }

  function takeOffer(callId: string, peerId: string, offerSdp: string) {
    if (call?.callId === callId) return; // delivered twice
    if (call?.peerId === peerId && call.state === 'outgoing') return collide(call, callId, offerSdp);
    const isKnown = deps.isKnown(peerId);
    if (call || !isKnown) {
      void signal({ peerId, callId }, 'CALL_BUSY');
      if (isKnown) deps.log(peerId, false, { callId, status: 'busy' });
      return;
    }
    call = makeCall({ callId, peerId, role: 'callee', state: 'incoming', offerSdp }, deps.me());
    ring(call, RING_SAFETY_MS, () => finishCall('missed'));
    askCaller(call);
  }

  /** Both pressed the button at the same moment. One side stays the caller, the other answers at once. */
  function collide(own: Call, callId: string, offerSdp: string) {
    if (!own.polite) return;
    stopRinging(own);
    own.over = true;
    own.pc?.close();
    const { peerId, localStream, muted } = own;
    call = makeCall(
      { callId, peerId, role: 'callee', state: 'connecting', offerSdp, localStream, muted },
      deps.me(),
    );
    void answer(call);
  }

  async function accept() {
    const own = call;
    if (own?.state !== 'incoming' || !own.ringing) return;
    stopRinging(own);
    show();
    const localStream = await deps.openMicrophone();
    if (own.over) return stopStream(localStream);
    if (!localStream) return end('noMicrophone', 'missed', true);
    own.localStream = localStream;
    await answer(own);
  }

  async function answer(own: Call) {
    seekWay(own);
    const pc = connect(own);
    if (!(await succeeds(own, pc.setRemoteDescription({ type: 'offer', sdp: own.offerSdp })))) return;
    await applyPendingCandidates(own);
    if (own.over || !(await succeeds(own, pc.setLocalDescription()))) return;
    const delivered = await signal(own, 'CALL_ANSWER', { sdp: pc.localDescription!.sdp });
    if (own.over) return;
    if (delivered) releaseCandidates(own, send);
    else dropCall();
  }

  async function takeAnswer(own: Call, sdp: string) {
    if (own.state !== 'outgoing') return;
    stopRinging(own);
    seekWay(own);
    if (await succeeds(own, own.pc!.setRemoteDescription({ type: 'answer', sdp })))
      await applyPendingCandidates(own);
  }

  /** Whether the call goes on after a step of its set-up; a step that fails ends it. */
  async function succeeds(own: Call, step: Promise<unknown>): Promise<boolean> {
    try {
      await step;
    } catch (error) {
      console.warn('[call]', (error as Error).message);
      if (!own.over) dropCall();
    }
    return !own.over;
  }

  function connect(own: Call): RTCPeerConnection {
    const pc = deps.createConnection();
    own.pc = pc;
    sendSound(own, deps.openMicrophone);
    const on = <K extends keyof RTCPeerConnectionEventMap>(
      type: K,
      react: (event: RTCPeerConnectionEventMap[K]) => unknown,
    ) => pc.addEventListener(type, event => own.over || react(event));

    on(
      'icecandidate',
      ({ candidate }) => candidate?.candidate && sendCandidate(own, candidate.toJSON(), send),
    );
    on('negotiationneeded', () => own.state === 'active' && attempt(offerChange(own, deps)));
    on('track', event => {
      own.remoteStream = event.streams[0] ?? new MediaStream([event.track]);
      if (event.track.kind === 'video') watchPicture(event, own, { after, show });
      show();
    });
    on('connectionstatechange', () => {
      const { connectionState } = pc;
      if (connectionState === 'failed') return own.startTs ? dropCall() : giveUp();
      if (connectionState === 'connected' || connectionState === 'disconnected') stopGraceTimer();
      if (connectionState === 'disconnected') stopGraceTimer = after(DISCONNECT_GRACE_MS, dropCall);
      if (connectionState !== 'connected' || own.state === 'active') return;
      own.state = 'active';
      own.startTs = own.awakeTs = deps.now();
      keepTime(own);
      show();
    });
    return pc;
  }

  /** Where the clock jumps, the computer has slept, or its time was set. Nobody talked meanwhile. */
  function keepTime(own: Call) {
    stopClock();
    const now = deps.now();
    if (Math.abs(now - own.awakeTs) > CLOCK_JUMP_MS) own.startTs += now - own.awakeTs;
    own.awakeTs = now;
    stopClock = after(LOOK_AT_CLOCK_MS, () => keepTime(own));
  }

  function reject() {
    if (call?.state === 'incoming') end('reject', 'rejected', true);
  }

  function hangup() {
    if (call?.state === 'incoming') reject();
    else if (call) end('hangup', call.state === 'outgoing' ? 'missed' : 'ended', true);
  }

  /** Both have said yes, and their computers look for a way to each other. */
  function seekWay(own: Call) {
    own.state = 'connecting';
    stopGraceTimer = after(CONNECT_WITHIN_MS, giveUp);
    show();
  }
  function giveUp() {
    deps.tellFailed(call!.peerId, 'blocked');
    end('blocked', 'missed', true);
  }

  /** The connection is lost, or was never made. */
  const dropCall = () => end('lost', 'lost');

  function onPeerOffline(deviceId: string) {
    if (call?.peerId === deviceId) finishCall('lost');
  }

  function end(reason: string, how: Outcome, isKnown = false) {
    void signal(call!, 'CALL_END', { reason });
    finishCall(how, isKnown);
  }

  function finishCall(how: Outcome, isKnown = false) {
    if (call!.startTs) keepTime(call!);
    const { peerId, role, callId, startTs } = call!;
    const isLost = how === 'lost';
    const status = !isLost ? how : startTs ? 'ended' : 'missed';
    const duration = status === 'ended' && startTs ? Math.round((deps.now() - startTs) / 1000) : undefined;
    cleanUp();
    const log = { callId, status, duration, lost: isLost || undefined };
    deps.log(peerId, role === 'caller', log);
    if (!isKnown) deps.tellEnded(peerId, role === 'caller', log);
  }

  function cleanUp() {
    const own = call!;
    stopRinging(own);
    stopGraceTimer();
    stopClock();
    own.over = true;
    call = null;
    own.pc?.close();
    stopStream(own.videoStream);
    stopStream(own.localStream);
    show();
  }

  /** Also before the answer: then the other side hears nothing from the first moment on. */
  function toggleMute() {
    if (!call?.localStream) return;
    call.muted = !call.muted;
    for (const track of call.localStream.getAudioTracks()) track.enabled = !call.muted;
    if (!call.muted) call.findMicrophone?.(); // whoever wonders why nobody hears them tries this
    show();
  }

  return {
    /** The call as it is now. */
    current: () => call,
    startCall,
    onSignal,
    accept,
    reject,
    hangup,
    toggleMute,
    onPeerOffline,
    /** Devices came or went, and there is a microphone. */
    onMicrophone: () => call?.findMicrophone?.(),
  };
}

/** What the other side's last word means here. */
function outcome({ state }: Call, reason: string | undefined): Outcome {
  if (reason === 'lost') return 'lost';
  if (state === 'connecting' || state === 'active') return 'ended';
  if (state === 'outgoing' && reason === 'reject') return 'rejected';
  return state === 'outgoing' && reason === 'busy' ? 'busy' : 'missed';
}

/** A change that fails leaves the call with what it carries. */
const attempt = (change: Promise<unknown>) =>
  void change.catch(error => console.warn('[call]', (error as Error).message));
