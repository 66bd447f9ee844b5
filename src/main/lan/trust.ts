import type { TLSSocket } from 'node:tls';
import type { Store } from '../store/store.ts';
import { fpOf } from './fingerprint.ts';

/**
 * Trust on first use: the first certificate seen for a device is remembered, and who shows another one is not that
 * device. The user hears of it once, until the device is removed from the remembered ones or the program restarts.
 */
export function createTrust(
  store: Pick<Store, 'getFingerprint' | 'setFingerprint'>,
  onKeyChanged: (deviceId: string) => void,
) {
  const warned = new Set<string>();
  /** Reading a certificate takes longer than handling most packets. */
  const fingerprints = new WeakMap<TLSSocket, string>();

  function warnKeyChanged(deviceId: string): void {
    if (warned.has(deviceId)) return;
    warned.add(deviceId);
    onKeyChanged(deviceId);
  }

  /** Whether packets on this connection may be taken as coming from that device. */
  function verifyPeer(deviceId: string, socket: TLSSocket): boolean {
    const shown = fingerprints.get(socket) ?? fpOf(socket);
    if (!shown) return false;
    fingerprints.set(socket, shown);
    const remembered = store.getFingerprint(deviceId);
    if (remembered === undefined) store.setFingerprint(deviceId, shown);
    else if (remembered !== shown) warnKeyChanged(deviceId);
    return remembered === undefined || remembered === shown;
  }

  return {
    verifyPeer,
    warnKeyChanged,
    isKeyWarned: (deviceId: string) => warned.has(deviceId),
    resetKeyWarning: (deviceId: string) => void warned.delete(deviceId),
  };
}
