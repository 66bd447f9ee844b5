import type { ShareRequest } from '../../../shared/bridge/shares.ts';
import { createBuckets, remember, tick } from './limits.ts';

const MAX_WAITING = 200;
/** A computer can make up any number of devices: after a few questions, one every ten minutes has to do. */
const QUESTIONS_OF_ADDRESS = { bucketBurst: 5, bucketRate: 1 / 600 };

/** Devices that wait for the user's first consent. */
export function createWaitingList(
  { approvalPromptMs }: { approvalPromptMs: number },
  askUser: (request: ShareRequest) => void,
  now = tick,
) {
  const requests = new Map<string, ShareRequest & { ts: number }>();
  const asked = new Map<string, { at: number; fpShort: string }>();
  const questions = createBuckets(QUESTIONS_OF_ADDRESS, now);

  return {
    list: () => [...requests.values()],
    remove: (deviceId: string) => void requests.delete(deviceId),
    /** The next request of the device is a new question. */
    forget: (deviceId: string) => void asked.delete(deviceId),

    /** Whoever asks again keeps the place in the list, and the user is left in peace for a while. */
    add(request: ShareRequest, address: string): void {
      const { deviceId, fpShort } = request;
      requests.set(deviceId, { ...request, ts: Date.now() });
      if (requests.size > MAX_WAITING) requests.delete(requests.keys().next().value!);
      const last = asked.get(deviceId);
      if (last?.fpShort === fpShort && now() - last.at < approvalPromptMs) return;
      if (questions.take(address)) return;
      remember(asked, deviceId, { at: now(), fpShort });
      askUser(request);
    },
  };
}
