import packaging from '../../../../packaging/builder.json' with { type: 'json' };
import type { UpdateInfo } from '../../../shared/bridge/shell.ts';
import { fields, parsedJson } from '../../../shared/fields.ts';
import { DAY_MS } from '../../../shared/units.ts';
import { PROTO_V } from '../../lan/protocol.ts';
import type { Flags } from '../flags.ts';

/** Beside the installers. */
const MANIFEST_URL = new URL('version.json', packaging.publish.url).href;
const CHECK_EVERY_MS = DAY_MS;
const SILENCE_MS = 5_000;
/** Characters. */
const LARGEST_MANIFEST = 65_536;

/** 1 when version a is newer than b, -1 when older; a missing part counts 0, and so does one without digits. */
export function cmpVer(a: unknown, b: unknown): 1 | -1 | 0 {
  const partsOf = (version: unknown) =>
    String(version ?? '0')
      .split('.')
      .map(part => Number.parseInt(part, 10) || 0);
  const [left, right] = [partsOf(a), partsOf(b)];
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0);
    if (difference) return difference > 0 ? 1 : -1;
  }
  return 0;
}

interface UpdaterDeps {
  version: string;
  flags: Flags;
  fetch: typeof globalThis.fetch;
  now?: () => number;
  url?: string;
}

/** Looks at most once a day whether a newer version is published, and what to tell the user of it. */
export class Updater {
  readonly #deps: Required<UpdaterDeps>;

  constructor(deps: UpdaterDeps) {
    const { now = Date.now, url = process.env.TALVERO_UPDATE_URL || MANIFEST_URL } = deps;
    this.#deps = { ...deps, now, url };
  }

  isEnabled(): boolean {
    return this.#deps.flags.getFlag('update.enabled') !== '0';
  }
  setEnabled(on: boolean) {
    this.#deps.flags.setFlag('update.enabled', on ? '1' : '0');
  }
  skip(version: string) {
    this.#deps.flags.setFlag('update.skipped', version);
  }

  /** Refreshes the remembered manifest when it is time or forced, then judges it. */
  async check(force: boolean): Promise<UpdateInfo | null> {
    if (!force && !this.isEnabled()) return null;
    if (force || this.#isDue()) {
      const manifest = await this.fetch();
      const { flags, now } = this.#deps;
      // A failed attempt counts too: an office without the Internet isn't asked again and again.
      flags.setFlag('update.lastCheck', String(now()));
      if (manifest !== null) flags.setFlag('update.manifest', JSON.stringify(manifest));
    }
    return this.evaluate();
  }

  #isDue(): boolean {
    const { flags, now } = this.#deps;
    const age = now() - Number(flags.getFlag('update.lastCheck') ?? 0);
    // A time that is no number, or still to come after the clock was set back, counts as never.
    return !(age >= 0 && age <= CHECK_EVERY_MS);
  }

  /** The published manifest, or null for whatever goes wrong. */
  async fetch(): Promise<unknown> {
    const request = new AbortController();
    let silence: NodeJS.Timeout | undefined;
    const listen = () => {
      clearTimeout(silence);
      silence = setTimeout(() => request.abort(), SILENCE_MS);
    };
    try {
      listen();
      const response = await this.#deps.fetch(this.#deps.url, { signal: request.signal, redirect: 'manual' });
      if (response.status !== 200 || !response.body) return null;
      let text = '';
      for await (const part of response.body.pipeThrough(new TextDecoderStream())) {
        listen();
        text += part;
        if (text.length > LARGEST_MANIFEST) return null;
      }
      return JSON.parse(text);
    } catch {
      return null;
    } finally {
      clearTimeout(silence);
      request.abort();
    }
  }

  /** What the remembered manifest offers, without asking the network. */
  evaluate(): UpdateInfo | null {
    const { flags } = this.#deps;
    const manifest = fields(parsedJson(flags.getFlag('update.manifest') ?? ''));
    const version = manifest.recommended || manifest.latest;
    if (!version || !manifest.url) return null;
    const current = this.#deps.version;
    const breaksProtocol = typeof manifest.minProtocol === 'number' && manifest.minProtocol > PROTO_V;
    if (cmpVer(version, current) <= 0 && !breaksProtocol) return null;
    const mandatory = !!manifest.mandatory || breaksProtocol;
    if (flags.getFlag('update.skipped') === String(version) && !mandatory) return null;
    const { url, notes } = manifest;
    return { available: true, version: String(version), url: String(url), notes, mandatory, current };
  }
}
