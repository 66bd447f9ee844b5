import { hash, randomUUID } from 'node:crypto';
import { hostname, userInfo } from 'node:os';
import { join } from 'node:path';
import { isText } from '../../shared/fields.ts';
import { nameAsSeen, type PublicIdentity } from '../../shared/people.ts';
import { createKeptFile } from '../disk/kept-file.ts';
import type { SaveWatch } from '../disk/saved-file.ts';
import { generateTlsMaterial, type TlsMaterial } from './certificate.ts';

/** This device as the others know it, with the key that proves it. */
export interface DeviceIdentity extends PublicIdentity, TlsMaterial {}

/** The name travels in every announcement, which has to fit into one datagram. */
const MAX_NAME = 100;

/** What may leave the back end. */
export const publicIdentity = ({ tlsKey, tlsCert, ...shown }: DeviceIdentity): PublicIdentity => shown;

/**
 * Keeps `identity.json`. Everything that needs the own name, birthday or picture reads the live `identity` anew,
 * so a change reaches the others with the next announcement.
 */
export class IdentityStore {
  readonly identity: DeviceIdentity;
  readonly #file: ReturnType<typeof createKeptFile>;

  constructor(dir: string, watch?: SaveWatch) {
    const mode = 0o600; // it holds the private key
    this.#file = createKeptFile(join(dir, 'identity.json'), () => this.identity, watch, mode);
    // One that can't be opened ends the start: a new device id would make this device a stranger to everyone.
    const kept = this.#file.read(({ deviceId, name }) => isText(deviceId) && isText(name));
    const known: Known = (kept as Known | undefined) ?? {
      deviceId: randomUUID(),
      name: firstName(),
      unnamed: true,
    };
    // An older version kept it as it was typed; a colleague who is called alike has the same text.
    known.name = nameAsSeen(known.name) || known.name;
    this.identity = known as DeviceIdentity;
    if (known.tlsKey && known.tlsCert) return;
    console.log('[identity] sinh cặp khóa TLS cho thiết bị...');
    Object.assign(known, generateTlsMaterial());
    this.save();
  }

  /** False while the disk refuses it. */
  save(): boolean {
    return this.#file.save();
  }

  /** For the next start: another device, with what the user has entered. False when that can't be saved. */
  renew(): boolean {
    const { name, unnamed } = this.identity;
    Object.assign(this.identity, generateTlsMaterial(), {
      deviceId: randomUUID(),
      name: unnamed ? firstName() : name,
    });
    return this.save();
  }

  /** Blanks alone change nothing. */
  setName(name: string): DeviceIdentity {
    const trimmed = nameAsSeen(name).slice(0, MAX_NAME).trim();
    if (!trimmed) return this.identity;
    this.identity.name = trimmed;
    delete this.identity.unnamed;
    this.save();
    return this.identity;
  }

  /** The caller has checked the form; null removes the birthday. */
  setBday(bday: string | null): DeviceIdentity {
    if (bday === null) delete this.identity.bday;
    else this.identity.bday = bday;
    this.save();
    return this.identity;
  }

  setAvatar(dataUrl: string): DeviceIdentity {
    this.identity.avatar = dataUrl;
    this.identity.avatarHash = hash('sha256', dataUrl).slice(0, 16);
    this.save();
    return this.identity;
  }
}

type Known = PublicIdentity & Partial<TlsMaterial>;

function firstName(): string {
  try {
    return userInfo().username.trim() || hostname();
  } catch {
    return hostname();
  }
}
