/** What every screen shares: the bridge, the conversations, the open one, and the own device. */

import type { Talvero } from '../shared/bridge/index.ts';
import type { MeInfo } from '../shared/bridge/shell.ts';
import type { StoredMessage } from '../shared/messages/kinds.ts';
import type { NotebookView, NoteSummary, Unread } from '../shared/messages/views.ts';
import type { GroupMember } from '../shared/people.ts';
import { createDemo } from './demo/bridge.ts';
import { NotInDemo } from './demo/lacking.ts';
import { everyFrame } from './ui/on.ts';
import { signal } from './ui/signal.ts';
import { t } from './ui/texts.ts';
import { appToast, tellDemo } from './ui/toast.ts';

const bridge = (globalThis as { talvero?: Talvero }).talvero;

/** True in an ordinary browser without the back end: sample data, and nothing is sent. */
export const isDemo = !bridge;
/** The back end, or the demo that answers the same operations on this page. */
export const API: Talvero = bridge ?? createDemo();

const log = (error: unknown) => error instanceof NotInDemo || console.error('[page]', error);
function tellFailure(error: unknown) {
  log(error);
  if (error instanceof NotInDemo) tellDemo();
  else appToast(t('app.failed'));
}

/**
 * Whatever fails without an answer to that is told to the user, so no call can forget it: a plain `await API.…` ends
 * what was being done, and says so.
 */
export const setUpFailures = () =>
  addEventListener('unhandledrejection', event => {
    event.preventDefault();
    tellFailure(event.reason);
  });

/** For what has to go on after a failure: the user is told, and the answer is null. */
export const answerOf = <T>(asked: Promise<T>): Promise<T | null> =>
  asked.catch(error => {
    tellFailure(error);
    return null;
  });

/** Null after a failure too, but nothing is said: the caller does it in better words, or nobody waits for it. */
export const quietly = <T>(asked: Promise<T>): Promise<T | null> =>
  asked.catch(error => {
    log(error);
    return null;
  });

export type WindowMode = 'today' | 'chat' | 'tasks' | 'calendar' | 'notes' | 'assistant' | 'files';

/** With one colleague or a group, the bulletin of the office, or a chat of this device only. */
export type ChatKind = 'person' | 'group' | 'announce' | 'assistant' | 'note';

/** One conversation as the page holds it. */
export interface ChatRecord extends Unread {
  /** A device id, a group id, "announce", "ai:…" or "note:…". */
  id: string;
  kind: ChatKind;
  name: string;
  /** Index into the avatar gradients. */
  color: number;
  online: boolean;
  ip?: string;
  lastSeen?: number;
  avatar?: string | null;
  /** Of a colleague's device: see `codesOfNamesakes`. */
  code?: string;
  bday?: string;
  /** Null until the newest page is loaded; then ascending by time. */
  messages: StoredMessage[] | null;
  /** The newest message that has something to tell. */
  preview: StoredMessage | null;
  hasMoreOlder?: boolean;
  /** Read when the chat is opened, and current while it's open: also pins that are older than what is loaded. */
  pins?: StoredMessage[] | null;
  notebook?: NotebookView | null;
  fingerprint?: string | null;
  members?: GroupMember[];
  left?: boolean;
  kicked?: boolean;
  createdBy?: string;
  admins?: string[];
  gone?: string[];
  pinned?: boolean;
  /** What the back end counts in a note, also in messages that aren't loaded. */
  note?: NoteSummary;
  aiUnnamed?: boolean;
  createdAt?: number;
  muted?: boolean;
  typingUntil?: number;
  typingName?: string | null;
  keyChanged?: boolean;
}

export const state = {
  chats: [] as ChatRecord[],
  /** False until the start has read the conversations: nobody knows yet whether there are any. */
  isListed: false,
  activeId: null as string | null,
  me: null as MeInfo | null,
  railMode: 'chat' as WindowMode,
};

export const findChat = (id: unknown): ChatRecord | undefined => state.chats.find(chat => chat.id === id);
export const activeChat = (): ChatRecord | undefined => findChat(state.activeId);

/** To be called after any change of `state`: of a conversation, of what is open, of the own device. */
export const stateChanged = signal();
/** Draws something in the next frame after each change of `state`, however many there were until then. */
export const drawWithState = (draw: () => void) => stateChanged.on(everyFrame(draw));

/** Changes a conversation's record; nothing for one that the page doesn't know. */
export function changeChat(id: string, change: Partial<ChatRecord>) {
  const chat = findChat(id);
  if (!chat) return;
  Object.assign(chat, change);
  stateChanged();
}

/** A message was added, changed or removed, by whomever. Of one that isn't loaded only a text's kind is known. */
export const messageChanged = signal<StoredMessage | { peerId: string; kind?: 'text' }>();
