import type { Handlers } from '../../shared/bridge/entry.ts';
import type { CallSignal, calls } from '../../shared/bridge/messages.ts';
import { asText, fields } from '../../shared/fields.ts';
import { CALL_STATUSES, type CallStatus } from '../../shared/messages/kinds.ts';
import type { MessageDeps } from './operations.ts';

/** The page runs the calls; here they are logged, and their signals passed on. */
export function callOperations(
  deps: Pick<MessageDeps, 'chat' | 'platform' | 'notifications' | 'arrivals'>,
): Handlers<typeof calls> {
  return {
    sendCallSignal: (deviceId, signal) =>
      deps.chat.sendCallSignal(asText(deviceId), { ...(signal as CallSignal) }),

    logCall(deviceId, out, log) {
      const { callId, status, duration } = fields(log);
      if (typeof deviceId !== 'string' || typeof callId !== 'string') return null;
      const message = deps.chat.logCall(deviceId, !!out, {
        callId,
        status: CALL_STATUSES.includes(status as CallStatus) ? (status as CallStatus) : 'ended',
        ...(typeof duration === 'number' && duration >= 0 && { duration: Math.round(duration) }),
      });
      if (!out && (status === 'missed' || status === 'busy')) {
        deps.arrivals.arrived(message);
        deps.notifications.notifyMissedCall(deviceId);
      }
      return message;
    },

    async getScreenSources() {
      const sources = await deps.platform.captureSources();
      return sources.map(({ id, name, thumb }) => ({ id, name, isScreen: id.startsWith('screen:'), thumb }));
    },
  };
}
