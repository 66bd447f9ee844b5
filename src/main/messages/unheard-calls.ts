import type { CallSignal } from '../../shared/bridge/messages.ts';
import { SECOND_MS } from '../../shared/units.ts';

type Signal = CallSignal & { from: string };

/** Longer than a caller waits: it counts only when their last signal was lost. */
const RINGS_FOR_MS = 55 * SECOND_MS;
/** Callers can be made up. */
const MAX_CALLS = 8;
/** As many addresses as the page keeps, behind the offer. */
const MAX_SIGNALS = 65;

/** Calls that came while no page was there: whoever opens the window before their caller gives up can answer. */
export function createUnheardCalls(deps: {
  pass: (signal: Signal) => void;
  ringing: (deviceId: string) => void;
  missed: (signal: Signal) => void;
}) {
  const calls = new Map<string, { signals: [Signal, ...Signal[]]; timer: NodeJS.Timeout }>();

  function take(deviceId: string): Signal[] {
    const call = calls.get(deviceId);
    clearTimeout(call?.timer);
    calls.delete(deviceId);
    return call?.signals ?? [];
  }
  /** Its caller gives up, or isn't there any more. */
  function end(deviceId: string) {
    const [offer] = take(deviceId);
    if (offer) deps.missed(offer);
  }

  return {
    end,
    onSignal(signal: Signal) {
      const { type, from, callId, renego } = signal;
      const signals = calls.get(from)?.signals;
      if (signals?.[0].callId === callId) {
        if (type === 'CALL_END') end(from);
        else if (type === 'CALL_ICE' && signals.length < MAX_SIGNALS) signals.push(signal);
      } else if (type === 'CALL_OFFER' && !renego) {
        end(from);
        if (calls.size >= MAX_CALLS) return deps.missed(signal);
        calls.set(from, { signals: [signal], timer: setTimeout(end, RINGS_FOR_MS, from).unref() });
        deps.ringing(from);
      }
    },
    /** A page listens. */
    release() {
      for (const deviceId of [...calls.keys()]) take(deviceId).forEach(deps.pass);
    },
    stop() {
      for (const deviceId of [...calls.keys()]) end(deviceId);
    },
  };
}
