import type { AiConfig, AiMode } from '../../shared/bridge/assistant.ts';
import { fields } from '../../shared/fields.ts';
import { isPrivateAiUrl, leavesOffice } from '../../shared/private-address.ts';
import { createTurns } from '../../shared/turns.ts';
import type { Platform } from '../platform/types.ts';
import type { Flags } from '../shell/flags.ts';
import { readDeployPolicy } from '../shell/policy.ts';
import type { BuiltinAi } from './builtin/engine.ts';
import { failed } from './failed.ts';

const isMode = (value: unknown): value is AiMode =>
  value === 'off' || value === 'builtin' || value === 'local' || value === 'cloud';

/** The fields that the user types in, each in a flag of its own; an address also without what it begins with. */
const TEXTS = { localUrl: 'http://', localModel: '', cloudUrl: 'https://', cloudModel: '' };

export interface AiConfigDeps
  extends Pick<Platform, 'protect' | 'unprotect'>,
    Partial<Pick<Platform, 'fetch'>> {
  flags: Flags;
  builtin: Pick<BuiltinAi, 'ready'>;
}

/** A server that speaks the usual protocol, as it was set when the call began. */
export interface Endpoint {
  /** With its version, such as "/v1". */
  url: string;
  model: string;
  fetch: Platform['fetch'];
  /** How long an answer may take where nobody says otherwise. */
  timeoutMs: number;
  /** Settles to nothing for a server without one. */
  key: () => Promise<string | undefined>;
}

const CLOUD_TIMEOUT_MS = 30_000;
/** It may first have to load its model. */
const OFFICE_TIMEOUT_MS = 120_000;

/** At the start: the IT department may forbid the cloud, and allow it again. */
export function applyCloudPolicy(flags: Flags, { cloudAi } = readDeployPolicy()): void {
  const lock = cloudAi ? '0' : '1';
  if (cloudAi !== undefined && flags.getFlag('ai.policyLockCloud') !== lock)
    flags.setFlag('ai.policyLockCloud', lock);
}

const hostOf = (url: string) => (URL.canParse(url) ? new URL(url).host : '');

/** Where AI runs. Read anew for each call, so that a change counts at once. */
export function createAiConfig({ flags, builtin, protect, unprotect, ...platform }: AiConfigDeps) {
  const flag = (name: string) => flags.getFlag(`ai.${name}`) ?? '';
  const setFlag = (name: string, value: string) => flags.setFlag(`ai.${name}`, value);
  const inTurn = createTurns(1);
  /** Whoever looks after the computers may forbid the cloud; the built-in AI is never affected. */
  const isCloudLocked = () => flag('policyLockCloud') === '1';
  function allowed(mode: unknown): AiMode {
    if (mode === 'cloud' && isCloudLocked()) return 'local';
    return isMode(mode) ? mode : 'off';
  }

  /** A key goes only to the server that it was typed in for, and waits while another one is set. */
  function storedKey() {
    const isForServer = ['', hostOf(flag('cloudUrl'))].includes(flag('cloudKeyHost'));
    return isForServer ? { kept: flag('cloudKeyEnc'), plain: flag('cloudKey') } : { kept: '', plain: '' };
  }

  /** The mode that holds now. Asked for each message that arrives, while the rest looks for files. */
  const getMode = () => allowed(flag('mode'));
  const getConfig = (): AiConfig => ({
    mode: getMode(),
    localUrl: flag('localUrl'),
    localModel: flag('localModel'),
    cloudUrl: flag('cloudUrl'),
    cloudModel: flag('cloudModel'),
    cloudKeySet: !!(storedKey().kept || storedKey().plain),
    policyLockCloud: isCloudLocked(),
    builtinGenReady: builtin.ready('gen'),
    builtinEmbReady: builtin.ready('embed'),
  });

  /** Null where the system has no protection, or it fails. */
  const protectedKey = (key: string) =>
    protect(key).catch(error => {
      console.error('[ai] protect', error.message);
      return null;
    });
  function keepKey(protectedKey: string): void {
    setFlag('cloudKeyEnc', protectedKey);
    setFlag('cloudKey', '');
  }

  async function apply(patch: unknown): Promise<AiConfig & { keyNotKept?: true }> {
    const changes = fields(patch);
    const key = typeof changes.cloudKey === 'string' ? changes.cloudKey.trim() : '';
    // First, since a call that begins meanwhile must not find half of the changes.
    const kept = key ? await protectedKey(key) : null;
    if ('mode' in changes) setFlag('mode', allowed(changes.mode));
    // Older versions didn't note whose key it is.
    if (!flag('cloudKeyHost')) setFlag('cloudKeyHost', hostOf(flag('cloudUrl')));
    for (const [name, beginning] of Object.entries(TEXTS)) {
      const text = String(changes[name] ?? '').trim();
      if (name in changes) setFlag(name, text && !text.includes('://') ? beginning + text : text);
    }
    if (kept) {
      keepKey(kept);
      setFlag('cloudKeyHost', hostOf(flag('cloudUrl')));
    }
    return { ...getConfig(), ...(key && !kept && { keyNotKept: true }) };
  }

  async function cloudKey(kept: string, plain: string): Promise<string | undefined> {
    const key = kept && (await unprotect(kept));
    if (key || !plain) return key || undefined;
    // Older versions kept the key as it is.
    const nowKept = await protectedKey(plain);
    if (nowKept && flag('cloudKey') === plain) keepKey(nowKept);
    return plain;
  }

  return {
    getMode,
    getConfig,
    setConfig: (patch: unknown) => inTurn(() => apply(patch)),

    /** The server of the mode that holds, or why there is none. Not for the built-in AI. */
    endpoint(): Endpoint | ReturnType<typeof failed> {
      const mode = getMode();
      if (mode === 'off') return failed('off');
      const isCloud = mode === 'cloud';
      const url = flag(isCloud ? 'cloudUrl' : 'localUrl');
      if (!url) return failed('noUrl');
      // Or the cloud's address could be typed in as the office's.
      if (isCloudLocked() && !isPrivateAiUrl(url)) return failed('policy');
      const { kept, plain } = storedKey();
      return {
        url,
        // The system's own way knows its proxy and the office's certificates. In a strange network anybody may name a
        // proxy, so nothing goes there that it could read.
        fetch: (url.startsWith('https:') && platform.fetch) || globalThis.fetch,
        timeoutMs: isCloud ? CLOUD_TIMEOUT_MS : OFFICE_TIMEOUT_MS,
        model: flag(isCloud ? 'cloudModel' : 'localModel') || 'default',
        key: async () => (isCloud ? cloudKey(kept, plain) : undefined),
      };
    },

    transcribeModel: () => flag('transcribeModel') || 'whisper-1',

    leavesOffice: () => leavesOffice({ mode: getMode(), localUrl: flag('localUrl') }),
  };
}
