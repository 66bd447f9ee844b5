import type { PeerInfo } from '../../shared/people.ts';

/** Often enough for somebody who waits, rare enough when a firewall keeps a whole office apart. */
const RETRY_MS = 3_000;

type Step = (peerId: string) => unknown;

export interface CatchUpDeps {
  getPeer: (deviceId: string) => PeerInfo | undefined;
  hangUp: (deviceId: string) => void;
  /** For a peer that came online. */
  steps: Step[];
  /** Those of them that send again what the peer hasn't acknowledged. */
  resends: Step[];
}

/** Brings returning peers up to date, and tries again while a peer that is there can't be reached. */
export function createCatchUp({ getPeer, hangUp, steps, resends }: CatchUpDeps) {
  const lost = new Set<string>();
  let timer: NodeJS.Timeout | undefined;

  /** None waits for another, and none takes the others with it. */
  function run(chosen: Step[], peerId: string): void {
    for (const step of chosen)
      (async () => step(peerId))().catch(error => console.error('[chat] lỗi đồng bộ với', peerId, error));
  }

  function retry(): void {
    timer = undefined;
    const peers = [...lost];
    lost.clear();
    for (const peerId of peers) if (getPeer(peerId)?.online) run(resends, peerId);
  }

  return {
    peerChanged({ deviceId, online }: PeerInfo): void {
      if (online) run(steps, deviceId);
      // It may have lost its power, and what is sent into a dead connection is lost.
      else hangUp(deviceId);
    },
    /** The connection to a peer broke: discovery may see it all the while and never report its return. */
    later(peerId: string): void {
      lost.add(peerId);
      timer ??= setTimeout(retry, RETRY_MS);
    },
    stop: () => clearTimeout(timer),
  };
}
