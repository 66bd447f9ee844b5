import { isBday } from '../../shared/birthday.ts';
import type { Handlers } from '../../shared/bridge/entry.ts';
import type { profile } from '../../shared/bridge/shell.ts';
import { fpShort } from '../../shared/people.ts';
import type { Chat } from '../lan/chat.ts';
import { ownAddresses } from '../lan/connection/addresses.ts';
import { fpOfPem } from '../lan/connection/fingerprint.ts';
import { type IdentityStore, publicIdentity } from '../lan/identity.ts';
import type { Names } from '../messages/names.ts';
import type { Platform } from '../platform/types.ts';
import type { Store } from '../store/store.ts';
import type { LoginItem } from './login.ts';
import type { QuickCapture } from './window/quick-capture.ts';

/** The own device and the remembered ones. A refused change answers the state as it was. */
export function profileOperations(deps: {
  self: IdentityStore;
  store: Pick<Store, 'getFingerprints' | 'deleteFingerprint'>;
  chat: Pick<Chat, 'resetKeyWarning' | 'renamed'>;
  login: Pick<LoginItem, 'loginItemOn'>;
  quickCapture: Pick<QuickCapture, 'isOn'>;
  names: Pick<Names, 'peerName'>;
  platform: Pick<Platform, 'lacks'>;
  /** Lets the user choose a picture and answers it as a small square, or null. */
  pickAvatar: () => Promise<string | null>;
  /** Whoever has lost the device's trust no longer looks at the shares. */
  revokeShares: (deviceId: string) => void;
  now: () => number;
  chatPort: number;
  profile: string;
  version: string;
}): Handlers<typeof profile> {
  const { self, store } = deps;
  const shown = () => publicIdentity(self.identity);
  const fingerprint = () => fpOfPem(self.identity.tlsCert);
  return {
    getMe: () => ({
      ...shown(),
      code: fpShort(fingerprint()),
      ips: ownAddresses().map(({ address }) => address),
      chatPort: deps.chatPort,
      profile: deps.profile,
      autostart: deps.login.loginItemOn(),
      quickCapture: deps.quickCapture.isOn(),
      lacks: deps.platform.lacks,
      version: deps.version,
    }),
    setName(name) {
      if (typeof name === 'string') self.setName(name);
      deps.chat.renamed();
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
    getMyFingerprint: fingerprint,
    listTrustedDevices: () =>
      [...store.getFingerprints()].map(([deviceId, fp]) => ({
        deviceId,
        fp,
        name: deps.names.peerName(deviceId),
      })),
    forgetFingerprint(deviceId) {
      if (typeof deviceId === 'string') {
        // In this order the next contact is a first one, which learns the device's certificate anew.
        store.deleteFingerprint(deviceId);
        deps.chat.resetKeyWarning(deviceId);
        deps.revokeShares(deviceId);
      }
      return true;
    },
  };
}
