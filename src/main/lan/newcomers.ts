import type { PeerInfo } from '../../shared/people.ts';
import type { Store } from '../store/store.ts';

/** More than the largest office has behind firewalls. */
const MAX_NEWCOMERS = 500;

export type NewcomerStore = Pick<Store, 'getPeers' | 'getFingerprint' | 'getMessagesPage'>;

/**
 * Anybody can announce any number of devices. Those that never answered a connection and have nothing to do with this
 * user are bounded in number: whoever was heard first is forgotten first, and comes back with its next announcement.
 */
export function createNewcomers(deps: {
  store: NewcomerStore;
  forget: (deviceId: string) => void;
  max?: number;
}) {
  const { store, forget, max = MAX_NEWCOMERS } = deps;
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

  return {
    /** To be called after a device was stored. */
    greeted({ deviceId }: Pick<PeerInfo, 'deviceId'>): void {
      unproven.delete(deviceId);
      if (isUnproven(deviceId)) unproven.add(deviceId);
      for (const oldest of unproven) {
        if (unproven.size <= max) break;
        unproven.delete(oldest);
        if (isUnproven(oldest)) forget(oldest);
      }
    },
  };
}
