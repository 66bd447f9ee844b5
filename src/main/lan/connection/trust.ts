import type { TLSSocket } from 'node:tls';
import type { Store } from '../../store/store.ts';
import { fpOf } from './fingerprint.ts';

/**
 * Trust on first use: the first certificate seen for a device is remembered, and who shows another one is not that
 * device. The user hears of it once, until the device is removed from the remembered ones or the program restarts.
 */
export function createTrust(
  store: Pick<Store, 'getFingerprint' | 'getFingerprints' | 'setFingerprint'>,
  onKeyChanged: (deviceId: string) => void,
  onMet: (deviceId: string, fingerprint: string) => void,
  /** The device has an open connection of its own. Whoever else has its address is only that. */
  isHere: (deviceId: string) => boolean,
) {
  const warned = new Set<string>();
  /** Reading a certificate takes longer than handling most packets. */
  const fingerprints = new WeakMap<TLSSocket, string>();

  function shownOn(socket: TLSSocket): string {
    const shown = fingerprints.get(socket) ?? fpOf(socket);
    if (shown) fingerprints.set(socket, shown);
    return shown;
  }

  function warnKeyChanged(deviceId: string): void {
    if (warned.has(deviceId)) return;
    warned.add(deviceId);
    onKeyChanged(deviceId);
  }

  /**
   * Whether the certificate of a device that was called is known as another colleague's. Then that one has its address
   * now, and nobody pretends anything.
   */
  const isAnother = (deviceId: string, shown: string): boolean =>
    !!shown &&
    store.getFingerprint(deviceId) !== shown &&
    [...store.getFingerprints().values()].includes(shown);

  /**
   * Whether a device that was called is there. An address says little of who has it, so the certificate is remembered
   * only when the device speaks itself.
   */
  function isThere(deviceId: string, socket: TLSSocket): boolean {
    const shown = shownOn(socket);
    const remembered = store.getFingerprint(deviceId);
    return !!shown && (remembered === undefined ? !isAnother(deviceId, shown) : remembered === shown);
  }

  /** Whether packets on this connection may be taken as coming from that device. */
  function verifyPeer(deviceId: string, socket: TLSSocket): boolean {
    const shown = shownOn(socket);
    const remembered = store.getFingerprint(deviceId) ?? shown;
    // Also while the first one is here, which may be the false one: a new colleague is whoever came first.
    if (shown && remembered !== shown) warnKeyChanged(deviceId);
    return !!shown && remembered === shown;
  }

  /** To be called when such a packet is taken. */
  function remember(deviceId: string, socket: TLSSocket): void {
    if (store.getFingerprint(deviceId) !== undefined) return;
    store.setFingerprint(deviceId, shownOn(socket));
    onMet(deviceId, shownOn(socket));
  }

  return {
    isThere,
    verifyPeer,
    remember,
    isAnother,
    /** To be called where `isThere` said no. Anybody can say that a device is elsewhere. */
    suspect(deviceId: string, socket: TLSSocket): void {
      if (!isHere(deviceId) && !isAnother(deviceId, shownOn(socket))) warnKeyChanged(deviceId);
    },
    warnKeyChanged,
    /** Two have used its name. */
    isKeyWarned: (deviceId: string) => warned.has(deviceId),
    /** Anybody can have a device warned of. As long as it is here and proves itself, nothing is closed to it. */
    isShutOut: (deviceId: string) => warned.has(deviceId) && !isHere(deviceId),
    resetKeyWarning: (deviceId: string) => void warned.delete(deviceId),
  };
}
