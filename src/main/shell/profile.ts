import { isBday } from '../../shared/birthday.ts';
import type { Handlers } from '../../shared/bridge/entry.ts';
import type { MeInfo, profile } from '../../shared/bridge/shell.ts';
import { fpOfPem } from '../lan/fingerprint.ts';
import { type IdentityStore, publicIdentity } from '../lan/identity.ts';

/** The own device and the remembered ones. A refused change answers the state as it was. */
export function profileOperations(deps: {
  self: Pick<IdentityStore, 'identity' | 'setName' | 'setBday' | 'setAvatar'>;
  /** What `getMe` adds to the identity. */
  device: () => Omit<MeInfo, 'deviceId' | 'name'>;
  /** Lets the user choose a picture and answers it as a small square, or null. */
  pickAvatar: () => Promise<string | null>;
  fingerprints: () => Iterable<[deviceId: string, fingerprint: string]>;
  /** The next contact with the device is a first one again. */
  forget: (deviceId: string) => void;
  peerName: (deviceId: string) => string;
  now: () => number;
}): Handlers<typeof profile> {
  const { self } = deps;
  const shown = () => publicIdentity(self.identity);
  return {
    getMe: () => ({ ...shown(), ...deps.device() }),
    setName(name) {
      if (typeof name === 'string') self.setName(name);
      return shown();
    },
    setBday(bday) {
      if (bday === null || (typeof bday === 'string' && isBday(bday, new Date(deps.now()))))
        self.setBday(bday);
      return shown();
    },
    async pickAvatarPreview() {
      const dataUrl = await deps.pickAvatar();
      return dataUrl ? { dataUrl } : null;
    },
    confirmAvatar(dataUrl) {
      if (typeof dataUrl === 'string') self.setAvatar(dataUrl);
      return shown();
    },
    getMyFingerprint: () => fpOfPem(self.identity.tlsCert),
    listTrustedDevices: () =>
      [...deps.fingerprints()].map(([deviceId, fp]) => ({ deviceId, fp, name: deps.peerName(deviceId) })),
    forgetFingerprint(deviceId) {
      if (typeof deviceId === 'string') deps.forget(deviceId);
      return true;
    },
  };
}
