import type { Handlers } from '../../shared/bridge/entry.ts';
import type { CallSignal, calls } from '../../shared/bridge/messages.ts';
import { asText, fields } from '../../shared/fields.ts';
import {
  CALL_STATUSES,
  type CallLog,
  type CallStatus,
  isMissedCall,
  type StoredMessage,
} from '../../shared/messages/kinds.ts';
import type { Chat } from '../lan/chat.ts';
import type { Notifications } from '../shell/notices/notifications.ts';
import type { Arrivals } from './arrivals.ts';
import type { MessageDeps } from './operations.ts';

interface LogDeps {
  chat: Pick<Chat, 'logCall'>;
  arrivals: Pick<Arrivals, 'arrived'>;
  notifications: Pick<Notifications, 'notifyMissedCall'>;
}

/** Keeps a call in its chat, and tells the user of one that they haven't taken. */
export function keepCall(
  { chat, arrivals, notifications }: LogDeps,
  deviceId: string,
  out: boolean,
  callLog: CallLog,
): StoredMessage {
  const message = chat.logCall(deviceId, out, callLog);
  if (isMissedCall({ out, callLog })) {
    arrivals.arrived(message);
    notifications.notifyMissedCall(deviceId);
  }
  return message;
}

/** The page runs the calls; here they are logged, and their signals passed on. */
export function callOperations(
  deps: Pick<MessageDeps, 'chat' | 'platform' | 'notifications' | 'arrivals'>,
): Handlers<typeof calls> {
  return {
    sendCallSignal: (deviceId, signal) =>
      deps.chat.sendCallSignal(asText(deviceId), { ...(signal as CallSignal) }),

    logCall(deviceId, out, log) {
      const { callId, status, duration, lost } = fields(log);
      if (typeof deviceId !== 'string' || typeof callId !== 'string') return null;
      return keepCall(deps, deviceId, !!out, {
        callId,
        status: CALL_STATUSES.includes(status as CallStatus) ? (status as CallStatus) : 'ended',
        ...(typeof duration === 'number' && duration >= 0 && { duration: Math.round(duration) }),
        ...(lost === true && { lost }),
      });
    },

    async getScreenSources() {
      const sources = await deps.platform.captureSources();
      return sources.map(({ id, name, thumb }) => ({ id, name, isScreen: id.startsWith('screen:'), thumb }));
    },
  };
}
