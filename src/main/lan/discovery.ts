import { EventEmitter } from 'node:events';
import type { PeerInfo, PublicIdentity } from '../../shared/people.ts';
import { DISCOVERY_PORT } from '../../shared/protocol.ts';

export interface DiscoveryDeps {
  getSelf: () => PublicIdentity;
  chatPort: number;
  filePort: number;
  /** Capability bits, such as `CAP_SHARE`. */
  caps?: number;
  now?: () => number;
}

/** Finds the other devices of the network; `peer` tells of each visible change, with a copy of the record. */
export class Discovery extends EventEmitter<{ peer: [peer: PeerInfo] }> {
  /** Every device heard from since the start. */
  readonly peers = new Map<string, PeerInfo>();
  readonly #deps: DiscoveryDeps;

  constructor(deps: DiscoveryDeps) {
    super();
    this.#deps = deps;
  }

  start(): void {}

  /** Says goodbye, then closes. */
  stop(): void {}

  getPeer(deviceId: string): PeerInfo | undefined {
    return this.peers.get(deviceId);
  }

  /** Announces this device to one address, for networks that block broadcasts. */
  probe(ip: string): void {
    void [ip, DISCOVERY_PORT, this.#deps];
  }

  /** Announces this device to every address around it; answers how many there are. */
  sweep(): number {
    return 0;
  }
}
