/** What each connection, device and address may take of this computer. */
import { keep } from '../../../shared/maps.ts';
import { MIB } from '../../../shared/units.ts';

export const DEFAULT_SHARE_LIMITS = {
  /** Connections that haven't shown who they are yet. Whoever comes on top has to hurry. */
  preAuthTotal: 16,
  preAuthPerIp: 6,
  /** For the whole request, from the end of the handshake on. */
  headerMs: 5_000,
  overflowHeaderMs: 1_500,
  /** Downloads at a time. */
  getPerDevice: 2,
  getTotal: 4,
  /** Requests that a device may make at once, and so many more a second. */
  bucketBurst: 20,
  bucketRate: 5,
  /** An address that fails so often within the window is banned. */
  authFailMax: 10,
  authFailWindowMs: 60_000,
  banMs: 300_000,
  /** Between two questions to the user about the same device. Whoever waits reads it in `fmr.ownCode`. */
  approvalPromptMs: 600_000,
  /** For a device that the user has disconnected; its program would be back within a second. */
  sentOutMs: 60_000,
  /** For the other side to take what was sent. */
  idleMs: 30_000,
  /** Bytes of a download after which its permission is looked at again. */
  revCheckBytes: MIB,
};
export type ShareLimits = typeof DEFAULT_SHARE_LIMITS;

/** Never set back, unlike the time of day. */
export const tick = (): number => performance.now();

const MAX_REMEMBERED = 2_048;

/** What devices and addresses have done. */
export const remember = <V>(map: Map<string, V>, key: string, value: V): void =>
  keep(map, key, value, MAX_REMEMBERED);

/** A full bucket holds `bucketBurst` requests. Answers 0, or how long to wait for the next one. */
export function createBuckets(
  { bucketBurst, bucketRate }: Pick<ShareLimits, 'bucketBurst' | 'bucketRate'>,
  now = tick,
) {
  const buckets = new Map<string, { tokens: number; at: number }>();
  return {
    take(key: string): number {
      const bucket = buckets.get(key) ?? { tokens: bucketBurst, at: now() };
      const refilled = bucket.tokens + ((now() - bucket.at) / 1_000) * bucketRate;
      const tokens = Math.min(bucketBurst, refilled);
      const wait = tokens >= 1 ? 0 : Math.ceil(((1 - tokens) / bucketRate) * 1_000);
      remember(buckets, key, { tokens: wait ? tokens : tokens - 1, at: now() });
      return wait;
    },
  };
}

/** A number of places, of which each device or address gets only a few. */
export function createSlots(limits: { each: number; total: number }) {
  const taken = new Map<string, number>();
  let total = 0;
  return {
    get total() {
      return total;
    },
    has: (key: string): boolean => taken.has(key),
    /** Answers how to give the place back; nothing when there is none. */
    take(key: string): (() => void) | undefined {
      const own = taken.get(key) ?? 0;
      if (own >= limits.each || total >= limits.total) return;
      taken.set(key, own + 1);
      total++;
      return () => {
        total--;
        const left = taken.get(key)! - 1;
        if (left) taken.set(key, left);
        else taken.delete(key);
      };
    },
  };
}

/** Who was sent away comes back within this time. */
const COMES_BACK_MS = 4_000;

/**
 * The same for downloads, which last. Who has none yet goes before those who fetch one file after another: these would
 * take each place at the moment in which it becomes free.
 */
export function createTransferSlots(limits: { each: number; total: number }, now = tick) {
  const slots = createSlots(limits);
  const sentAway = new Map<string, number>();
  return {
    get total() {
      return slots.total;
    },
    take(deviceId: string): (() => void) | undefined {
      for (const [id, at] of sentAway) if (now() - at > COMES_BACK_MS) sentAway.delete(id);
      const hasOne = slots.has(deviceId);
      const leave = hasOne && sentAway.size ? undefined : slots.take(deviceId);
      if (leave) sentAway.delete(deviceId);
      else if (!hasOne) remember(sentAway, deviceId, now());
      return leave;
    },
  };
}

/** Seconds of sending that may be saved up. */
const BURST_S = 0.25;

/** Holds all downloads together to a speed in megabytes a second, which may change at any time. */
export function createPace(speed: () => number, now = tick) {
  let tokens = 0;
  let at = now();
  /** To be told of bytes that were sent. Answers how long to wait before sending more. */
  return (bytes: number): number => {
    const rate = speed() * MIB;
    tokens = Math.min(rate * BURST_S, tokens + (rate * (now() - at)) / 1_000) - bytes;
    at = now();
    return tokens < 0 ? Math.ceil((-tokens / rate) * 1_000) : 0;
  };
}
