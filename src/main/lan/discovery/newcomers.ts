import type { PeerInfo } from '../../../shared/people.ts';
import type { Store } from '../../store/store.ts';

/** More than the largest office has behind firewalls. */
const MAX_NEWCOMERS = 500;
/** Of those from before the start, who are back within seconds if they are real. */
const MAX_REMEMBERED = 100;

export type NewcomerStore = Pick<Store, 'getPeers' | 'getFingerprint' | 'getMessagesPage'>;

/**
 * Anybody can announce any number of devices. Those that never answered a connection and have nothing to do with this
 * user are bounded in number: whoever was heard first is forgotten first, and comes back with its next announcement.
 */
export function createNewcomers(deps: { store: NewcomerStore; forget: (deviceId: string) => void }) {
  const { store, forget } = deps;
  const isUnproven = (deviceId: string) =>
    store.getFingerprint(deviceId) === undefined &&
    !store.getMessagesPage(deviceId, { limit: 1 }).items.length;
  const unproven = new Set(
    store
      .getPeers()
      .filter(({ deviceId }) => isUnproven(deviceId))
      .sort((a, b) => a.lastSeen - b.lastSeen)
      .map(({ deviceId }) => deviceId),
  );

  function keepNewest(count: number): void {
    for (const oldest of unproven) {
      if (unproven.size <= count) break;
      unproven.delete(oldest);
      if (isUnproven(oldest)) forget(oldest);
    }
  }
  keepNewest(MAX_REMEMBERED);

  return {
    /** To be called after a device was stored. */
    greeted({ deviceId }: Pick<PeerInfo, 'deviceId'>): void {
      unproven.delete(deviceId);
      if (isUnproven(deviceId)) unproven.add(deviceId);
      keepNewest(MAX_NEWCOMERS);
    },
  };
}
