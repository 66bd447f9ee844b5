import type { GroupInfo } from '../../shared/people.ts';
import type { Data } from './data.ts';
import { keyOf, type Topic } from './waiting.ts';

/** The record of a group itself said who had yet to hear that the user left it, or put them out. */
interface OlderGroup extends GroupInfo {
  /** It was there, and often empty, as soon as the user had left. */
  untold?: string[];
  unaware?: string[];
}

/** What versions before stored in another way is worked out once; true if there was any. */
export function upgrade({ untold, messages, outbox, groups }: Data): boolean {
  let isChanged = false;
  for (const [id, devices] of untold.entries()) {
    if (id.includes(':')) continue; // Own messages are called by a plain UUID.
    const message = messages.get(id) ?? outbox.get(id);
    untold.delete(id);
    untold.set(keyOf({ topic: message?.kind === 'announce-read' ? 'read' : 'changed', id }), devices);
    isChanged = true;
  }
  for (const older of groups.values() as OlderGroup[]) {
    const { untold: ofLeaving, unaware, ...group } = older;
    if (!ofLeaving && !unaware && group.joinedTs !== undefined) continue;
    const note = (topic: Topic, devices: string[] = []) =>
      devices.length && untold.set(keyOf({ topic, id: group.groupId }), devices);
    note('left', ofLeaving);
    note('putOut', unaware);
    if (group.left && ofLeaving) group.hasQuit = true;
    // Made here, or held for so long that nobody noted when it came.
    if (group.joinedTs === undefined) Object.assign(group, { isVouched: true, joinedTs: group.createdTs });
    groups.set(group.groupId, group);
    isChanged = true;
  }
  return isChanged;
}
