export type VideoMode = 'off' | 'camera' | 'screen';

/** One call, from the first ring to its end. */
export interface Call {
  /** Chosen by the caller, and the same on both sides. */
  readonly callId: string;
  readonly peerId: string;
  readonly role: 'caller' | 'callee';
  state: 'outgoing' | 'incoming' | 'connecting' | 'active';
  /** It has ended, or another took its place: whoever waited for something meanwhile leaves everything alone. */
  over: boolean;
  /** Waits for an answer that one of the two users still has to give. */
  ringing: boolean;
  pc: RTCPeerConnection | null;
  /** The microphone. */
  localStream: MediaStream | null;
  muted: boolean;
  /** Tries again to get a microphone, while the call has lost its own. */
  findMicrophone: (() => unknown) | null;
  /** When the two were connected; 0 until then. Later by the time that this computer slept. */
  startTs: number;
  /** When this computer was last seen awake in the call. */
  awakeTs: number;
  /** The caller's offer, until it is answered. */
  offerSdp: string;

  /** Received candidates that wait for the description they belong to. */
  pendingIce: RTCIceCandidateInit[];
  /** Own candidates that wait until the other side has the offer or answer; none has to afterwards. */
  outQueue: RTCIceCandidateInit[] | null;

  /** Where two changes of a running call meet, the polite side lets go of its own and makes it again afterwards. */
  readonly polite: boolean;
  makingOffer: boolean;
  settingAnswer: boolean;

  videoMode: VideoMode;
  videoStream: MediaStream | null;
  /** Lives from the first video to the end of the call, with a track or without. */
  videoSender: RTCRtpSender | null;
  togglingVideo: boolean;
  /** What the other side sends. */
  remoteStream: MediaStream | null;
  remoteVideoLive: boolean;
}

type Base = Pick<Call, 'callId' | 'peerId' | 'role' | 'state'> &
  Partial<Pick<Call, 'localStream' | 'muted' | 'offerSdp'>>;

/** `me` is the own device's id: both sides compare the two ids, and so agree without a word. */
export const makeCall = (base: Base, me: string): Call => ({
  over: false,
  ringing: false,
  pc: null,
  localStream: null,
  muted: false,
  findMicrophone: null,
  startTs: 0,
  awakeTs: 0,
  offerSdp: '',
  pendingIce: [],
  outQueue: [],
  polite: me > base.peerId,
  makingOffer: false,
  settingAnswer: false,
  videoMode: 'off',
  videoStream: null,
  videoSender: null,
  togglingVideo: false,
  remoteStream: null,
  remoteVideoLive: false,
  ...base,
});
