/** The demo's conversations: what the user sends is kept on the page, and a colleague answers now and then. */
import { isNoteChat, isWithOthers, SELF_CHAT_ID } from '../../shared/messages/chats.ts';
import {
  type Message,
  type MessageKind,
  type StoredMessage,
  traitsOf,
  wordsOf,
  wordsOfTask,
} from '../../shared/messages/kinds.ts';
import { linksIn } from '../../shared/messages/links.ts';
import { notebookOf } from '../../shared/messages/notebook.ts';
import { soughtBy } from '../../shared/messages/search.ts';
import { eventsOf, type NoteSummary, type PersonalNote, tasksOf } from '../../shared/messages/views.ts';
import type { GroupInfo } from '../../shared/people.ts';
import type { Answers, Emit } from './answers.ts';
import { GROUPS, ME, NOTE, PEERS, PINNED, REPLIES, SAMPLE_LOG, UNREAD } from './sample.ts';

const READ_MS = 700;
const TYPING_MS = 1300;
const TYPING_MORE_MS = 1400;

export function chatAnswers(emit: Emit) {
  const log = [...SAMPLE_LOG];
  const groups = new Map(GROUPS.map(group => [group.groupId, group]));
  const notes = new Map<string, PersonalNote>([[NOTE, { id: NOTE, name: 'Ghi chú riêng', ts: Date.now() }]]);
  const pinned = new Set(PINNED);
  const muted = new Set<string>();
  const unread = new Map(UNREAD);
  let nextId = 1000;
  let replyTimer: ReturnType<typeof setTimeout> | undefined;

  /** For things inside messages; only pages from a secure address may make a real one. */
  const newId = () => `demo-${nextId++}`;

  const of = (chatId: string) => log.filter(message => message.peerId === chatId);
  const ofKind = <K extends MessageKind>(kind: K) =>
    log.filter((message): message is Message<K> & StoredMessage => message.kind === kind && !message.deleted);
  const find = (id: string) => log.find(message => message.id === id);

  function add(peerId: string, kind: MessageKind, text: string, more: object = {}): StoredMessage {
    const message = {
      id: `mock-${nextId++}`,
      peerId,
      out: true,
      ts: Date.now(),
      kind,
      text,
      state: isNoteChat(peerId) || peerId === SELF_CHAT_ID ? 'read' : 'delivered',
      ...more,
    } as StoredMessage;
    log.push(message);
    return message;
  }

  /** One answer is on its way at most, whoever was written to last. */
  function answerLater(chatId: string) {
    const group = groups.get(chatId);
    const writer = group?.members.find(({ deviceId }) => deviceId !== ME);
    clearTimeout(replyTimer);
    replyTimer = setTimeout(() => {
      for (const message of of(chatId)) {
        if (!message.out || message.state === 'read') continue;
        message.state = 'read';
        emit.onMessageState({ id: message.id, peerId: chatId, state: 'read' });
      }
      emit.onTyping({ peerId: chatId, senderName: writer?.name });
      replyTimer = setTimeout(
        () => {
          const text = REPLIES[Math.floor(Math.random() * REPLIES.length)]!;
          const from = writer && { from: writer.deviceId, senderName: writer.name };
          emit.onMessageNew({ ...add(chatId, 'text', text, { out: false, state: 'read', ...from }) });
          unread.set(chatId, (unread.get(chatId) ?? 0) + 1);
          emit.onUnread({ peerId: chatId, unread: unread.get(chatId)! });
        },
        TYPING_MS + Math.random() * TYPING_MORE_MS,
      );
    }, READ_MS);
  }

  setTimeout(() => emit.onOpenChat('2'));

  const listNotes = (): NoteSummary[] =>
    [...notes.values()].map(note => {
      const content = of(`note:${note.id}`).filter(message => !message.deleted);
      const count = (kind: MessageKind) => content.filter(message => message.kind === kind).length;
      return {
        ...note,
        count: content.length,
        updatedTs: Math.max(note.ts, ...content.map(message => message.editedTs ?? message.ts)),
        mediaCount: count('image'),
        fileCount: count('file'),
        taskCount: count('task'),
        eventCount: count('event'),
        linkCount: content.flatMap(message => linksIn(message.text)).length,
      };
    });

  function search(query: string, isWanted: (message: StoredMessage) => boolean) {
    const words = soughtBy(query);
    const tasks = new Map(tasksOf({ ofKind }).map(task => [task.msgId, wordsOfTask(task)]));
    const holdsWords = (message: StoredMessage) =>
      !message.deleted && words?.test(tasks.get(message.id) ?? wordsOf(message));
    return log.filter(message => isWanted(message) && holdsWords(message)).sort((a, b) => b.ts - a.ts);
  }

  function changeGroup(groupId: string, change: (group: GroupInfo) => Partial<GroupInfo>): GroupInfo | null {
    const group = groups.get(groupId);
    if (group) emit.onGroupUpdated(Object.assign(group, change(group)));
    return group ?? null;
  }
  const member = (deviceId: string) => ({
    deviceId,
    name: PEERS.find(peer => peer.deviceId === deviceId)?.name ?? 'Tôi',
  });

  const mark = (set: Set<string>) => (chatId: string, on: boolean) =>
    void (on ? set.add(chatId) : set.delete(chatId));
  const marks = (set: Set<string>) => () =>
    Object.fromEntries([...set].map((id): [string, true] => [id, true]));

  function remove(isGone: (message: StoredMessage) => boolean) {
    const kept = log.filter(message => !isGone(message));
    log.splice(0, log.length, ...kept);
    return true;
  }

  return {
    getPeers: () => PEERS,
    getPeerFingerprint: () => null,
    getGroups: () => [...groups.values()],
    getSummary: () =>
      [...new Set(log.map(message => message.peerId))].map(peerId => ({
        peerId,
        last: of(peerId).at(-1) ?? null,
        unread: unread.get(peerId) ?? 0,
      })),
    getLast: chatId => of(chatId).at(-1) ?? null,
    getMessages: (chatId, { before, limit = 300 } = {}) => {
      const all = of(chatId);
      const end = all.findIndex(({ id }) => id === before);
      const older = end < 0 ? all : all.slice(0, end);
      return { items: older.slice(-limit), hasMore: older.length > limit };
    },

    send: (chatId, text, replyTo, mentions) => {
      const message = add(chatId, 'text', text, { replyTo: replyTo ?? undefined, mentions });
      if (!isNoteChat(chatId)) answerLater(chatId);
      return message;
    },
    recall: id => {
      const message = find(id);
      if (!message) return undefined;
      Object.assign(message, { deleted: true, text: '', file: undefined });
      emit.onMessageDeleted({ id, peerId: message.peerId });
      return message;
    },
    editMessage: (id, text) => {
      const message = find(id);
      if (!message) return undefined;
      const edit = { text, editedTs: Date.now() };
      Object.assign(message, edit, { edited: true });
      emit.onMessageEdited({ id, peerId: message.peerId, ...edit });
      return message;
    },
    forwardMessage: (id, chatIds, title) => {
      const message = find(id);
      if (!message) return [];
      const forwardedFrom =
        message.senderName ?? (message.out ? member(ME).name : member(message.peerId).name);
      const { id: _id, peerId: _peerId, senderName: _name, from: _from, text, ...content } = message;
      return chatIds.map(chatId =>
        add(chatId, message.kind, title ? `${title}\n${text}` : text, {
          ...content,
          forwardedFrom,
          out: true,
          ts: Date.now(),
          state: 'delivered',
        }),
      );
    },
    deleteForMe: id => remove(message => message.id === id),
    clearLocalHistory: chatId => remove(message => message.peerId === chatId),
    searchMessages: (query, chatId) =>
      search(
        query,
        message => !message.deleted && (chatId ? message.peerId === chatId : !isNoteChat(message.peerId)),
      ),
    markRead: chatId => {
      if (unread.delete(chatId)) emit.onUnread({ peerId: chatId, unread: 0 });
    },
    sendTyping: () => undefined,
    react: (chatId, refId, emoji, on) => add(chatId, 'reaction', '', { reaction: { refId, emoji, on } }),
    pinMessage: (refId, on) => {
      const message = find(refId);
      if (!message) return null;
      message.pinned = on;
      emit.onPinned({ chatId: message.peerId, refId, on });
      return add(message.peerId, 'pin', '', { pin: { refId, on, refText: message.text } });
    },
    getPins: chatId => of(chatId).filter(message => message.pinned),
    setMute: mark(muted),
    getMutes: marks(muted),
    setChatPinned: mark(pinned),
    getPinnedChats: marks(pinned),

    createGroup: (name, memberIds) => {
      const groupId = newId();
      const members = [ME, ...memberIds].map(member);
      const group: GroupInfo = { groupId, name, members, createdBy: ME, createdTs: Date.now(), admins: [] };
      groups.set(groupId, group);
      return group;
    },
    leaveGroup: groupId => void changeGroup(groupId, () => ({ left: true, hasQuit: true })),
    addGroupMembers: (groupId, ids) =>
      changeGroup(groupId, group => ({ members: [...group.members, ...ids.map(member)] })),
    removeGroupMember: (groupId, id) =>
      changeGroup(groupId, group => ({ members: group.members.filter(({ deviceId }) => deviceId !== id) })),
    renameGroup: (groupId, name) => changeGroup(groupId, () => ({ name })),
    setGroupAdmin: (groupId, id, on) =>
      changeGroup(groupId, ({ admins = [] }) => ({
        admins: on ? [...admins, id] : admins.filter(admin => admin !== id),
      })),
    setGroupAvatar: () => null,

    // There are no files behind the page.
    pickFiles: () => [],
    sendFiles: () => [],
    pasteImage: () => null,
    sendVoice: () => null,
    acceptFile: () => undefined,
    openFile: () => undefined,
    showInFolder: () => undefined,

    getTasks: only => tasksOf({ ofKind }).filter(({ taskId }) => !only || only.includes(taskId)),
    createTask: (chatId, { assigneeId, ...task }) =>
      add(chatId, 'task', task.title, {
        task: {
          ...task,
          taskId: newId(),
          assignee: assigneeId,
          assigneeName: assigneeId && member(assigneeId).name,
        },
      }),
    updateTask: (chatId, change) => {
      const { status = 'open' } = change;
      return add(chatId, 'task-update', '', {
        taskUpdate: { ...change, status, keepsStatus: !change.status },
      });
    },
    createPoll: (chatId, question, options) =>
      add(chatId, 'poll', question, { poll: { pollId: newId(), question, options } }),
    votePoll: (chatId, pollId, choice) => add(chatId, 'poll-vote', '', { pollVote: { pollId, choice } }),
    createEvent: (chatId, event) =>
      add(chatId, 'event', event.title, { event: { ...event, eventId: newId() } }),
    rsvpEvent: (chatId, eventId, status) => add(chatId, 'event-rsvp', '', { eventRsvp: { eventId, status } }),
    getEvents: () => eventsOf({ ofKind }),
    getDailyActivity: (start, end) => {
      const told = log.filter(({ peerId, ts }) => ts >= start && ts < end && isWithOthers(peerId));
      const counted = told.filter(message => !message.deleted && traitsOf(message).isActivity);
      return {
        chats: new Set(counted.map(({ peerId }) => peerId)).size,
        messages: counted.length,
        calls: counted.filter(({ kind }) => kind === 'call-log').length,
      };
    },
    postAnnouncement: text => add('announce', 'announce', text, { announce: { announceId: newId(), text } }),
    markAnnounceRead: () => undefined,
    getNote: chatId => notebookOf(chatId, of(chatId), Date.now()),
    lockNote: (chatId, on) => add(chatId, 'note-lock', '', { noteLock: { on } }),
    updateNote: (chatId, text) => add(chatId, 'note-update', '', { note: { text } }),

    listNotes,
    searchNotes: query => search(query, message => !message.deleted && isNoteChat(message.peerId)),
    createNote: name => {
      const note = { id: `demo-note-${Date.now()}`, name, ts: Date.now() };
      notes.set(note.id, note);
      return note;
    },
    renameNote: (id, name) => {
      const note = notes.get(id);
      if (note) note.name = name;
      return listNotes();
    },
    deleteNote: id => {
      notes.delete(id);
      remove(message => message.peerId === `note:${id}`);
      return listNotes();
    },

    sendCallSignal: () => false,
    logCall: (chatId, out, callLog) => add(chatId, 'call-log', '', { out, callLog, state: 'read' }),
    getScreenSources: () => [],
  } satisfies Partial<Answers>;
}
