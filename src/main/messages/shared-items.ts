import { randomUUID } from 'node:crypto';
import type { Handlers } from '../../shared/bridge/entry.ts';
import type { sharedItems } from '../../shared/bridge/messages.ts';
import { asText, asTexts, fields, isText, list, plainText } from '../../shared/fields.ts';
import { ANNOUNCE_CHAT_ID } from '../../shared/messages/chats.ts';
import { excerptOf } from '../../shared/messages/excerpt.ts';
import {
  KINDS,
  MAX_OPTIONS,
  type Message,
  type MessageKind,
  type StoredMessage,
} from '../../shared/messages/kinds.ts';
import { changedLines } from '../../shared/messages/lines.ts';
import { MAX_NOTEBOOK } from '../../shared/messages/notebook.ts';
import {
  changedSteps,
  checklistAfter,
  isStatus,
  readChanges,
  sanitizeTask,
  type TaskUpdate,
} from '../../shared/messages/tasks.ts';
import type { MessageDeps } from './operations.ts';

/** Tasks, polls, events, pins, reactions and notebooks: each is a message whose payload says what it changes. */
export function sharedItemOperations(
  deps: Pick<
    MessageDeps,
    'store' | 'chat' | 'send' | 'names' | 'getSelf' | 'arrivals' | 't' | 'toPage' | 'now'
  >,
): Handlers<typeof sharedItems> {
  const { store, chat, t } = deps;

  /** Others drop a payload that doesn't pass their check, so the own log doesn't get it either. */
  const share = async (chatId: unknown, kind: MessageKind, text: string, payload: object, replacedTs = 0) => {
    const rule = KINDS[kind];
    if (rule.field === null || !rule.read(fields(payload))) throw new TypeError(`no valid ${kind}`);
    // Clocks differ by minutes and hours, and the later time wins: a change gets one after what it replaces.
    const ts = Math.max(deps.now(), replacedTs + 1);
    return deps.send(asText(chatId), kind, text, { [rule.field]: payload, ts });
  };
  /** The time of the newest message of a kind, for what replaces it. */
  const newest = <K extends MessageKind>(
    chatId: unknown,
    kind: K,
    isReplaced = (_: Message<K>): boolean => true,
  ) =>
    store
      .getOfKind(asText(chatId), kind)
      .reduce((ts, message) => (isReplaced(message) ? Math.max(ts, message.ts) : ts), 0);
  /** A vote replaces the own one alone; the clock may have been set back since then. */
  const shareVoice = (chatId: unknown, kind: MessageKind, payload: object) =>
    share(
      chatId,
      kind,
      '',
      payload,
      newest(chatId, kind, ({ out }) => out),
    );

  const memberOf = (chatId: string, deviceId: string) =>
    store.getGroup(chatId)?.members.find(member => member.deviceId === deviceId);

  function assigneeName(chatId: string, deviceId: string): string {
    const self = deps.getSelf();
    return (
      memberOf(chatId, deviceId)?.name ??
      (deviceId === self.deviceId ? self.name : deps.names.peerName(deviceId))
    );
  }

  function previewOf(message: StoredMessage): string {
    switch (message.kind) {
      case 'image':
        return t('preview.image');
      case 'file':
        return t('preview.file', { name: message.file?.name || t('preview.fileDefault') });
      case 'voice':
        return t('preview.voice');
      case 'task':
        return t('preview.task', { title: store.getTitle(message) });
      default:
        return excerptOf(message.text);
    }
  }

  return {
    getPins: chatId => store.getPinned(asText(chatId)),
    getTasks: only =>
      only ? list(only).flatMap(taskId => store.getTask(plainText(taskId)) ?? []) : store.getTasks(),
    getEvents: () => store.getEvents(),
    getNote: chatId => store.getNote(asText(chatId)),

    createTask(chatId, draft) {
      const { assigneeId, ...details } = fields(draft);
      const assignee = assigneeId ? asText(assigneeId) : undefined;
      const name = assignee && assigneeName(asText(chatId), assignee);
      const task = sanitizeTask({ ...details, taskId: randomUUID(), assignee, assigneeName: name });
      if (!task) throw new TypeError('no valid task');
      return share(chatId, 'task', task.title, task);
    },

    updateTask(chatId, change) {
      const { taskId, status, steps, ...details } = fields(change);
      const task = store.getTask(plainText(taskId));
      const changes = readChanges(details, true);
      if (!task || task.chatId !== chatId || !changes) return null;
      if (status !== undefined && !isStatus(status)) return null;
      const update: TaskUpdate = { taskId: task.taskId, status: status ?? task.status, ...changes };
      if (Object.keys(changes).length) update.keepsStatus = status === undefined;
      if (update.checklist) {
        update.steps = steps ? asTexts(steps) : changedSteps(task.checklist, update.checklist);
        update.checklist = checklistAfter(task, update); // older versions take all of it
      }
      if (update.description !== undefined)
        update.lines = changedLines(task.description ?? '', update.description ?? '');
      const { assignee } = update;
      if (assignee !== undefined) {
        const isKnown = assignee === deps.getSelf().deviceId || assignee === chatId;
        if (assignee && !isKnown && !memberOf(task.chatId, assignee)) return null;
        update.assignee = assignee || null;
        update.assigneeName = assignee ? assigneeName(task.chatId, assignee) : null;
      }
      return share(chatId, 'task-update', '', update, task.updatedTs);
    },

    pinMessage(messageId, on) {
      const message = store.getById(asText(messageId));
      if (!message) return null;
      const { id: refId, peerId } = message;
      const pinnedTs = newest(peerId, 'pin', ({ pin }) => pin.refId === refId);
      return share(peerId, 'pin', '', { refId, on, refText: previewOf(message) }, pinnedTs);
    },

    react: (chatId, refId, emoji, on) => shareVoice(chatId, 'reaction', { refId, emoji, on }),

    createPoll(chatId, asked, offered) {
      const question = asText(asked).trim();
      const options = list(offered)
        .map(option => String(option).trim())
        .filter(Boolean)
        .slice(0, MAX_OPTIONS);
      if (!question || options.length < 2) return null;
      return share(chatId, 'poll', question, { pollId: randomUUID(), question, options });
    },
    votePoll: (chatId, pollId, choice) => shareVoice(chatId, 'poll-vote', { pollId, choice }),

    createEvent(chatId, draft) {
      const { title, at, place } = fields(draft);
      const name = String(title ?? '').trim();
      if (!name || typeof at !== 'number') return null;
      const where = place ? asText(place).trim() : '';
      const event = { eventId: randomUUID(), title: name, at, ...(where && { place: where }) };
      return share(chatId, 'event', name, event);
    },
    rsvpEvent: (chatId, eventId, status) => shareVoice(chatId, 'event-rsvp', { eventId, status }),

    lockNote: (chatId, on) => share(chatId, 'note-lock', '', { on }, newest(chatId, 'note-lock')),
    updateNote(chatId, written, before) {
      const text = String(written ?? '').slice(0, MAX_NOTEBOOK);
      const note = { text, ...(isText(before) && { lines: changedLines(before, text) }) };
      return share(chatId, 'note-update', '', note, newest(chatId, 'note-update'));
    },

    postAnnouncement(written) {
      const text = String(written ?? '').trim();
      return text ? chat.sendAnnounce(text) : null;
    },

    markAnnounceRead(foundId) {
      deps.arrivals.seen(ANNOUNCE_CHAT_ID, asText(foundId ?? ''));
      const readTs = deps.now();
      for (const { id, out, state, from } of store.getOfKind(ANNOUNCE_CHAT_ID, 'announce')) {
        if (out || state === 'read' || !from) continue;
        chat.sendAnnounceRead(id, from);
        store.setState(id, 'read', readTs);
        deps.toPage.onMessageState({ id, peerId: ANNOUNCE_CHAT_ID, state: 'read', readTs });
      }
    },
  };
}
