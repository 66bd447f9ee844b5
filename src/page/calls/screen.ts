/** The running call on the page: the bar with its buttons, the stage with the pictures, and the sound. */

import type { TextKey } from '../../shared/texts.ts';
import { composerText, field, focusComposer } from '../chat/composer/writing.ts';
import { nameNow } from '../people.ts';
import { state, stateChanged } from '../state.ts';
import { fmtCallDur } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon, iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { element, render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import type { Call, VideoMode } from './call.ts';
import { setUpPreview } from './preview.ts';
import './screen.css';

export interface CallPresses {
  openChat: () => unknown;
  toggleMute: () => unknown;
  /** Sends this picture, or none when it is the one being sent. */
  toggleVideo: (mode: Exclude<VideoMode, 'off'>) => unknown;
  hangup: () => unknown;
}

export function setUpCallScreen(presses: CallPresses) {
  render(
    element('call'),
    html`
      <div id="callBar"></div>
      <div id="callStage" hidden>
        <video id="remoteVideo" autoplay playsinline></video>
        <div id="remoteOff">${icon('video-off')}</div>
        <div id="localPreview" tabindex="0" role="img" aria-label="${t('call.previewLabel')}">
          <video id="localVideo" autoplay playsinline></video>
        </div>
      </div>
      <audio id="callSound" autoplay></audio>
    `,
  );
  // The sound comes from the hidden output alone, or it would be heard twice.
  for (const id of ['remoteVideo', 'localVideo']) element<HTMLVideoElement>(id).muted = true;
  setUpPreview(element('localPreview'));
  // A mouse leaves the focus where somebody writes: the next blank would switch the microphone on again.
  on(element('callBar'), 'mousedown', { button: (_, event) => event.preventDefault() });
  on(element('callBar'), 'click', {
    '#callPeer': () => {
      // Where the pictures cover it, that alone would show nothing of it.
      if (isInOwnChat() && !element('callStage').hidden) element('call').classList.toggle('with-messages');
      if (shown) updateBar(shown);
      return presses.openChat();
    },
    '#callMute': presses.toggleMute,
    '#callCamera': () => presses.toggleVideo('camera'),
    '#callScreen': () => presses.toggleVideo('screen'),
    '#callHangup': presses.hangup,
  });
  stateChanged.on(placeStage);
  new MutationObserver(placeBar).observe(element('overlays'), { childList: true });
}

let shown: Call | null = null;
let clock: ReturnType<typeof setInterval> | undefined;

/** Shows the call as it is now; null puts everything away. */
export function drawCall(call: Call | null) {
  shown = call;
  const hadFocus = ['call', 'callBar'].some(id => element(id).contains(document.activeElement));
  element('call').hidden = !call || call.state === 'incoming' || (call.state === 'outgoing' && !call.ringing);
  if (!call) element('call').classList.remove('with-messages');
  placeBar();
  placeStage();
  if (!call && hadFocus) focusComposer();
  clearInterval(clock);
  if (call?.state === 'active') clock = setInterval(() => updateBar(call), 1000);
  refreshStage(call);
  play('callSound', call?.remoteStream);
  play('remoteVideo', call?.remoteStream);
  play('localVideo', call?.videoStream);
}

/**
 * Only from the empty field for messages, where whatever is typed goes on from the button, too. Everybody else stays where
 * they were: their next blank would end the call.
 */
export function reachHangup() {
  if (document.activeElement === field() && !composerText().trim()) element('callHangup')?.focus();
}

const isCovered = () => !!document.querySelector('#overlays > .veil');

/** Whoever looks at a document, a photo or a dialog can still mute and hang up: the bar lies above those. */
function placeBar() {
  const isAbove = isCovered() && !element('call').hidden;
  const [bar, place] = [element('callBar'), element(isAbove ? 'overlays' : 'call')];
  if (bar.parentElement !== place) place.moveBefore(bar, place.firstChild); // with the focus
  if (shown) updateBar(shown);
}

const isInOwnChat = () => state.railMode === 'chat' && shown?.peerId === state.activeId;
/** The pictures cover the colleague's own chat; in every other one there is something else to read. */
const placeStage = () => element('call').classList.toggle('in-own-chat', isInOwnChat());

/** Taking the same stream again would interrupt it. */
function play(id: string, stream: MediaStream | null = null) {
  const player = element<HTMLMediaElement>(id);
  if (player.srcObject !== stream) player.srcObject = stream;
}

function updateBar(call: Call) {
  const { state, videoMode, muted, remoteVideoLive } = call;
  const isActive = state === 'active';
  const camera = videoMode === 'camera';
  const screen = videoMode === 'screen';
  const status = statusText(call);
  const isSmall = isInOwnChat() && element('call').matches('.with-messages');
  render(
    element('callBar'),
    html`
      <span class="call-sign ${!isActive && 'waiting'}">${icon('phone', 18)}</span>
      <button id="callPeer" title="${t(isSmall ? 'call.enlargeTitle' : 'call.openChatTitle')}" ${isCovered() && 'disabled'}>
        <b class="ellipsis">${nameNow(call.peerId)}</b><span class="meta">${status}</span>
        ${remoteVideoLive && html`<span class="call-picture">${icon('video', 18)}${t('call.seePicture')}</span>`}
        <span class="call-view">${icon(isSmall ? 'zoom-in' : 'message-square-text', 18)}</span>
      </button>
      <span class="unseen" role="status">${!isActive && status}</span>
      ${tool('callMute', muted ? 'mic-off' : 'mic', muted ? 'call.unmuteTitle' : 'call.muteTitle', muted && 'soft')}
      ${tool('callCamera', camera ? 'video' : 'video-off', camera ? 'call.cameraOffTitle' : 'call.cameraOnTitle', camera && 'soft')}
      ${tool('callScreen', 'monitor-up', screen ? 'call.screenStopTitle' : 'call.screenShareTitle', screen && 'soft')}
      ${tool('callHangup', 'phone-off', 'call.hangupTitle', 'solid danger')}
    `,
  );
}

/** The text says what a press does, so it needs no "pressed" beside it. */
const tool = (id: string, sign: IconName, text: TextKey, look: string | false): Html =>
  iconButton(sign, t(text), html`id="${id}"`, { look });

function statusText({ state, startTs }: Call): string {
  if (state === 'outgoing') return t('call.statusOutgoing');
  if (state === 'connecting') return t('call.statusConnecting');
  return fmtCallDur(Math.floor((Date.now() - startTs) / 1000));
}

/** There is one as soon as one of the two sends a picture. */
function refreshStage(call: Call | null) {
  const sends = !!call && call.videoMode !== 'off';
  const receives = !!call?.remoteVideoLive;
  element('callStage').hidden = call?.state !== 'active' || !(sends || receives);
  element('remoteVideo').classList.toggle('off', !receives);
  element('remoteOff').hidden = receives;
  const preview = element('localPreview');
  preview.hidden = !sends;
  preview.classList.toggle('sharing', call?.videoMode === 'screen');
  if (call?.state !== 'active') preview.removeAttribute('style'); // each call begins with it in its corner
}
