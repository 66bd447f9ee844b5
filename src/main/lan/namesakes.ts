import { nameAsSeen } from '../../shared/people.ts';
import type { Store } from '../store/store.ts';

type KnownPeople = Pick<Store, 'getPeer' | 'getPeers' | 'getCode'>;

/**
 * What to call a device: the same where two are called alike, as the page tells them apart, by its code. What it calls
 * itself counts only while it isn't known.
 */
export const namesApart =
  (store: KnownPeople, getSelf: () => { name: string }) => (deviceId: string, claimed?: string) => {
    const name = store.getPeer(deviceId)?.name ?? (claimed && nameAsSeen(claimed));
    const isLike = (other: { name: string; deviceId?: string }) =>
      other.name === name && other.deviceId !== deviceId;
    if (!name || ![getSelf(), ...store.getPeers()].some(isLike)) return name;
    return [name, store.getCode(deviceId).split('-')[0]].filter(Boolean).join(' ');
  };
