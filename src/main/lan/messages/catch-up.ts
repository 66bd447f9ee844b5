import type { PeerInfo } from '../../../shared/people.ts';

/** Soon for somebody who waits, ever more rarely where a firewall keeps two devices apart. */
const FIRST_RETRY_MS = 1_000;
const LAST_RETRY_MS = 60_000;
/** A peer that stands in two networks is heard from in both, and in each more often than this. */
const ADDRESS_LASTS_MS = 16_000;

type Step = (peerId: string) => unknown;

interface CatchUpDeps {
  hangUp: (deviceId: string) => void;
  /** The next packet goes to the peer's new address. */
  moved: (deviceId: string) => void;
  /** For a peer that came online or moved, or whose connection broke: what was said last on it may be lost. */
  steps: Step[];
  /** Those of them that find nothing to do for a peer that is up to date. */
  resends: Step[];
}

/** A peer while it is online. */
interface Presence {
  address: string;
  /** Its other addresses, each with the time when it was last heard from there. */
  others: Map<string, number>;
  retry?: NodeJS.Timeout;
  retryMs: number;
  lostAt: number;
}

/** Brings returning peers up to date, and tries again while a peer that is there can't be reached. */
export function createCatchUp({ hangUp, moved, steps, resends }: CatchUpDeps) {
  const present = new Map<string, Presence>();

  /** None waits for another, and none takes the others with it. */
  function run(chosen: Step[], peerId: string): void {
    for (const step of chosen)
      (async () => step(peerId))().catch(error => console.error('[chat] lỗi đồng bộ với', peerId, error));
  }

  function forget(peerId: string): void {
    clearTimeout(present.get(peerId)?.retry);
    present.delete(peerId);
  }

  function leave(peerId: string): void {
    forget(peerId);
    // It may have lost its power or its address, and what is sent into a dead connection is lost.
    hangUp(peerId);
  }

  return {
    leave,

    peerChanged(peer: PeerInfo): void {
      const { deviceId, online } = peer;
      const known = present.get(deviceId);
      if (online && known && !hasMoved(known, peer)) {
        run(resends, deviceId);
        return;
      }
      if (!online) {
        leave(deviceId);
        return;
      }
      forget(deviceId);
      moved(deviceId);
      present.set(deviceId, {
        address: addressOf(peer),
        others: known?.others ?? new Map(),
        retryMs: 0,
        lostAt: -Infinity,
      });
      run(steps, deviceId);
    },

    /** The connection to a peer is lost: discovery may see it all the while and never report its return. */
    later(peerId: string): void {
      const presence = present.get(peerId);
      if (!presence || presence.retry) return;
      const now = performance.now();
      const isFirst = now - presence.lostAt > 2 * LAST_RETRY_MS;
      presence.retryMs = isFirst ? FIRST_RETRY_MS : Math.min(2 * presence.retryMs, LAST_RETRY_MS);
      presence.lostAt = now;
      presence.retry = setTimeout(() => {
        presence.retry = undefined;
        run(steps, peerId);
      }, presence.retryMs);
    },

    stop(): void {
      for (const { retry } of present.values()) clearTimeout(retry);
      present.clear();
    },
  };
}

const addressOf = ({ ip, chatPort }: PeerInfo) => `${ip}:${chatPort}`;

/** Whether a peer is to be reached elsewhere now, and not only in its other network too. */
function hasMoved(known: Presence, peer: PeerInfo): boolean {
  const address = addressOf(peer);
  if (address === known.address) return false;
  known.others.set(known.address, peer.lastSeen);
  known.address = address;
  for (const [other, at] of known.others)
    if (peer.lastSeen - at > ADDRESS_LASTS_MS) known.others.delete(other);
  return !known.others.has(address);
}
