import type { Call } from '../../src/page/calls/call.ts';
import { createCalls } from '../../src/page/calls/engine.ts';
import type { CallSignal } from '../../src/shared/bridge/messages.ts';

/** A clock that only the test moves. */
class Clock {
  time = 1_700_000_000_000;
  readonly timers = new Map<symbol, { at: number; run: () => void }>();
  now = () => this.time;
  after = (ms: number, run: () => void) => {
    const key = Symbol('timer');
    this.timers.set(key, { at: this.time + ms, run });
    return () => void this.timers.delete(key);
  };
  async pass(ms: number) {
    const end = this.time + ms;
    for (;;) {
      const [next] = [...this.timers].filter(([, { at }]) => at <= end).sort(([, a], [, b]) => a.at - b.at);
      if (!next) break;
      const [key, { at, run }] = next;
      this.time = at;
      this.timers.delete(key);
      run();
      await settled();
    }
    this.time = end;
  }
}

/** Everything that can go on without the clock has happened. */
export const settled = () => new Promise<void>(done => setImmediate(done));

interface Description {
  type: string;
  sdp: string;
}

/** What setting up a call needs of WebRTC. Whether the two computers reach each other is for the test to say. */
class Connection extends EventTarget {
  connectionState = 'new';
  localDescription: Description | null = null;
  remoteDescription: Description | null = null;
  readonly candidates: unknown[] = [];
  /** What the other side hears. */
  sound: unknown;
  addTrack(track: unknown) {
    this.sound = track;
    return { replaceTrack: async (next: unknown) => void this.addTrack(next) };
  }
  async setLocalDescription() {
    this.localDescription = { type: this.remoteDescription ? 'answer' : 'offer', sdp: 'v=0' };
    this.find('first');
  }
  async setRemoteDescription(description: Description) {
    if (description.sdp !== 'v=0') throw new Error('malformed');
    this.remoteDescription = description;
  }
  async addIceCandidate({ candidate }: { candidate: string }) {
    this.candidates.push(candidate);
  }
  /** A way to this computer turns up. */
  find(address: string) {
    const candidate = { candidate: address, toJSON: () => ({ candidate: address }) };
    this.dispatchEvent(Object.assign(new Event('icecandidate'), { candidate }));
  }
  become(state: string) {
    this.connectionState = state;
    this.dispatchEvent(new Event('connectionstatechange'));
  }
  close() {
    this.connectionState = 'closed';
  }
}

/** A stream and its one track. */
class Microphone extends EventTarget {
  enabled = true;
  live = true;
  #tracks: Microphone[] = [this];
  stop = () => {
    this.live = false;
  };
  pullOut() {
    this.stop();
    this.dispatchEvent(new Event('ended'));
  }
  getTracks = () => this.#tracks;
  getAudioTracks = this.getTracks;
  addTrack = (track: Microphone) => void this.#tracks.push(track);
  removeTrack(track: Microphone) {
    this.#tracks = this.#tracks.filter(other => other !== track);
  }
}

/** A colleague whose calls run without a page. */
class Caller {
  readonly logs: string[] = [];
  /** The signals that arrived. */
  readonly received: CallSignal[] = [];
  readonly microphones: Microphone[] = [];
  readonly connections: Connection[] = [];
  /** What this colleague was told of calls that didn't come about. */
  readonly faults: string[] = [];
  /** How calls have ended that somebody else ended. */
  readonly told: string[] = [];
  shown: Call | null = null;
  isOnline = true;
  /** Whether the user lets the microphone be used. */
  allows: () => boolean | Promise<boolean> = () => true;
  readonly calls: ReturnType<typeof createCalls>;

  constructor(
    readonly id: string,
    office: Map<string, Caller>,
    clock: Clock,
  ) {
    this.calls = createCalls({
      ...clock,
      me: () => id,
      canCall: peerId => office.has(peerId),
      isKnown: peerId => peerId !== 'stranger',
      openMicrophone: async () => {
        if (!(await this.allows())) return null;
        const opened = new Microphone();
        this.microphones.push(opened);
        return opened as unknown as MediaStream;
      },
      createConnection: () => {
        const made = new Connection();
        this.connections.push(made);
        return made as unknown as RTCPeerConnection;
      },
      send: async (peerId, signal) => {
        await settled();
        const peer = office.get(peerId);
        if (!this.isOnline || !peer?.isOnline) return false;
        peer.hear(id, signal);
        return true;
      },
      log: (peerId, out, { status, duration = '', lost }) =>
        this.logs.push(
          `${out ? 'to' : 'from'} ${peerId}: ${lost ? 'lost ' : ''}${status} ${duration}`.trim(),
        ),
      tellFailed: (peerId, why) => this.faults.push(`${peerId}: ${why}`),
      tellEnded: (_, __, { status }) => this.told.push(status),
      show: call => {
        this.shown = call;
      },
    });
  }

  hear(from: string, signal: CallSignal) {
    this.received.push(signal);
    this.calls.onSignal({ ...structuredClone(signal), from });
  }
  /** Where this colleague's call stands. */
  get state() {
    return this.calls.current()?.state;
  }
}

/** Colleagues who hear each other's signals, on one clock. */
export function openCallers<N extends string>(...names: N[]) {
  const clock = new Clock();
  const office = new Map<string, Caller>();
  for (const name of names) office.set(name, new Caller(name, office, clock));
  const callers = [...office.values()];
  return {
    ...(Object.fromEntries(office) as Record<N, Caller>),
    clock,
    /** The computers find a way to each other. */
    connect() {
      for (const { connections } of callers) connections.at(-1)?.become('connected');
    },
    /** What calls have opened and not closed again. */
    leftovers: () => [
      ...clock.timers.values(),
      ...callers.flatMap(({ shown }) => shown ?? []),
      ...callers.flatMap(({ connections }) => connections.filter(one => one.connectionState !== 'closed')),
      ...callers.flatMap(({ microphones }) => microphones.filter(one => one.live)),
    ],
  };
}
