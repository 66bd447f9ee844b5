/** Voice and video calls with one colleague. Here the call is joined to the page; without a back end there are none. */
import type { CallLog } from '../../shared/messages/kinds.ts';
import type { TextKey } from '../../shared/texts.ts';
import { callLogLabel } from '../chat/cards/service.ts';
import { interruptVoice } from '../chat/composer/voice-recorder.ts';
import { focusComposer } from '../chat/composer/writing.ts';
import { openChat, seeChat } from '../chat/open.ts';
import { areMessagesSeen } from '../chat/reading.ts';
import { pushSentMessages } from '../chat/sent.ts';
import { isPerson, nameNow } from '../people.ts';
import { listen } from '../shell/events.ts';
import {
  API,
  activeChat,
  type ChatRecord,
  drawWithState,
  findChat,
  isDemo,
  quietly,
  state,
} from '../state.ts';
import { openCamera, openMicrophone, watchMicrophones } from '../ui/devices.ts';
import { tellModal } from '../ui/dialogs.ts';
import { on } from '../ui/on.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import type { Call } from './call.ts';
import { type CallFault, createCalls } from './engine.ts';
import { hideIncoming, showIncoming } from './incoming.ts';
import { drawCall, reachHangup, setUpCallScreen } from './screen.ts';
import { closeScreenPicker, openScreen } from './shared-screen.ts';
import { playTone } from './tones.ts';
import { setVideoSource } from './video.ts';

const FAULTS: Record<CallFault, TextKey> = {
  unreachable: 'call.peerOfflineDesc',
  blocked: 'call.blockedDesc',
  noMicrophone: 'call.noMicrophoneDesc',
};

let calls: ReturnType<typeof createCalls>;

export function setUpCalls() {
  calls = createCalls({
    me: () => state.me?.deviceId ?? '',
    canCall: peerId => canCall(findChat(peerId)),
    isKnown: peerId => !!findChat(peerId),
    openMicrophone,
    createConnection: () => new RTCPeerConnection(), // colleagues reach each other without a server
    send: async (deviceId, signal) => !!(await quietly(API.sendCallSignal(deviceId, signal))),
    log: pushLog,
    tellFailed: (peerId, why) =>
      tellModal({
        title: t('call.peerOfflineTitle'),
        desc: t(FAULTS[why], { name: nameNow(peerId) }),
      }),
    tellEnded(peerId, out, callLog) {
      if (activeChat()?.id === peerId && areMessagesSeen()) return;
      appToast([nameNow(peerId), callLogLabel({ callLog, out })].join(': '));
    },
    show,
    now: Date.now,
    after(ms, run) {
      const timer = setTimeout(run, ms);
      return () => clearTimeout(timer);
    },
  });
  setUpCallScreen({
    openChat: openCallChat,
    toggleMute: calls.toggleMute,
    toggleVideo(mode) {
      const call = calls.current();
      const wanted = call?.videoMode === mode ? 'off' : mode;
      void setVideoSource(call, wanted, {
        open: { camera: openCamera, screen: openScreen },
        show: () => show(calls.current()),
      });
    },
    hangup: calls.hangup,
  });
  on(document.getElementById('chatHead')!, 'click', { '#callBtn': thenReach(callOpenChat) });
  drawWithState(() => {
    const chat = activeChat();
    if (chat) CallUI.updateHeaderButton(chat);
  });
  listen(API.onCallSignal, calls.onSignal);
  listen(API.onPeerUpdated, peer => peer.online || CallUI.onPeerOffline(peer.deviceId));
  watchMicrophones(calls.onMicrophone);
  // Where closing the window ends the page, the browser asks. Where there is a tray, it doesn't, and nothing would ask.
  addEventListener('beforeunload', event => {
    const call = calls.current();
    if (call && call.state !== 'incoming' && state.me?.lacks.includes('tray')) event.preventDefault();
  });
  // The connection goes with the page, and the other side would talk to nobody for a while.
  addEventListener('pagehide', calls.hangup);
  // Where it stays, nobody would see that microphone, camera or screen go on.
  listen(API.onWindowClosed, calls.hangup);
}

const canCall = (chat: ChatRecord | undefined): boolean => !isDemo && !!chat?.online && isPerson(chat);

const callButton = () => document.getElementById('callBtn') as HTMLButtonElement;

function callOpenChat(): Promise<void> {
  focusComposer();
  return calls.startCall(state.activeId!);
}

/** Whoever calls or answers by keys can hang up at once: the bar is far from the field. */
const thenReach =
  (press: () => Promise<void>) =>
  async (_: HTMLElement, { detail }: MouseEvent) => {
    await press();
    if (!detail) reachHangup();
  };

function show(call: Call | null) {
  const isIncoming = call?.state === 'incoming';
  if (call && call.state !== 'active') interruptVoice();
  playTone(call?.ringing ? (isIncoming ? 'incoming' : 'outgoing') : null);
  if (call?.ringing && isIncoming)
    showIncoming(call, { accept: thenReach(calls.accept), reject: calls.reject });
  else hideIncoming();
  if (!call) closeScreenPicker();
  callButton().disabled = !!call;
  drawCall(call);
  seeChat(); // its pictures may have covered the messages
}

const openCallChat = () => openChat(calls.current()!.peerId);

const pushLog = async (peerId: string, out: boolean, log: CallLog) =>
  pushSentMessages([await quietly(API.logCall(peerId, out, log))]);

/** What the rest of the page, and checks from outside, may know and do of calls. */
export const CallUI = {
  updateHeaderButton(chat: ChatRecord) {
    callButton().hidden = !canCall(chat);
  },
  /** Silence of the whole computer ends its call too. */
  onPeerOffline: (deviceId: string) => calls.onPeerOffline(deviceId),
  active: () => !!calls.current(),
  _debug() {
    const call = calls.current();
    if (!call) return null;
    const isShown = (id: string) => !document.getElementById(id)!.hidden;
    return {
      state: call.state,
      videoMode: call.videoMode,
      hasVideoSender: !!call.videoSender,
      remoteVideoLive: call.remoteVideoLive,
      signalingState: call.pc?.signalingState ?? null,
      maxBitrate: call.videoSender?.getParameters().encodings[0]?.maxBitrate ?? null,
      stageShown: isShown('callStage'),
      previewShown: isShown('localPreview'),
    };
  },
};
