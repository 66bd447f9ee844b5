import { createHash, randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { hostname, userInfo } from 'node:os';
import { join } from 'node:path';
import type { PublicIdentity } from '../../shared/people.ts';
import { retryHeldSync, setAside } from '../disk/replace-file.ts';
import { SavedFile, type SaveWatch } from '../disk/saved-file.ts';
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
  readonly #file: SavedFile;
  #isSaved = true;

  constructor(dir: string, watch?: SaveWatch) {
    const path = join(dir, 'identity.json');
    this.#file = new SavedFile({
      path,
      mode: 0o600, // it holds the private key
      delayMs: 0,
      pieces: () => [Buffer.from(JSON.stringify(this.identity, null, 2))],
      onSaved: () => {
        this.#isSaved = true;
        watch?.saved(path);
      },
      onError: error => {
        this.#isSaved = false;
        console.error('[identity] lỗi ghi tệp danh tính:', error);
        watch?.failed(path, error);
      },
    });
    const known = read(path, watch) ?? {
      deviceId: randomUUID(),
      name: firstName(),
      unnamed: true,
    };
    this.identity = known as DeviceIdentity;
    if (known.tlsKey && known.tlsCert) return;
    console.log('[identity] sinh cặp khóa TLS cho thiết bị...');
    Object.assign(known, generateTlsMaterial());
    this.save();
  }

  /** At once, or as soon as the disk allows it. */
  save(): void {
    this.#file.changed();
    this.#file.flush();
  }

  /** For the next start: another device, with what the user has entered. False when that can't be saved. */
  renew(): boolean {
    const { name, unnamed } = this.identity;
    Object.assign(this.identity, generateTlsMaterial(), {
      deviceId: randomUUID(),
      name: unnamed ? firstName() : name,
    });
    this.save();
    return this.#isSaved;
  }

  /** Blanks alone change nothing. */
  setName(name: string): DeviceIdentity {
    const trimmed = name.trim().slice(0, MAX_NAME).trim();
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
    this.identity.avatarHash = createHash('sha256').update(dataUrl).digest('hex').slice(0, 16);
    this.save();
    return this.identity;
  }
}

type Known = PublicIdentity & Partial<TlsMaterial>;

/**
 * A file that can't be opened ends the start: it may be readable the next time, and a new device id would make this
 * device a stranger to everyone. A damaged one is set aside, so that the user can work on.
 */
function read(path: string, watch?: SaveWatch): Known | undefined {
  if (!existsSync(path)) return;
  const text = retryHeldSync(() => readFileSync(path, 'utf8'));
  try {
    const known = JSON.parse(text);
    if (typeof known.deviceId === 'string' && typeof known.name === 'string') return known;
  } catch {
    // Handled below like a file without an id.
  }
  const aside = setAside(path);
  watch?.setAside(path, aside);
  console.error('[identity] tệp danh tính bị hỏng, thiết bị nhận mã mới; tệp cũ:', aside);
}

function firstName(): string {
  try {
    return userInfo().username.trim() || hostname();
  } catch {
    return hostname();
  }
}
