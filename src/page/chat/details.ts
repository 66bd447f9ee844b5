/** What only the back end knows of a conversation: pins older than what is loaded, a notebook, a fingerprint. */
import { isPerson } from '../people.ts';
import { listen } from '../shell/events.ts';
import { API, activeChat, type ChatRecord, changeChat, messageChanged, quietly, state } from '../state.ts';
import { everyFrame } from '../ui/on.ts';

/** Those of the open chat stay current. */
export function followDetails() {
  const readSoon = everyFrame(() => void readDetails(activeChat()));
  const follow = (chatId: string) => chatId === state.activeId && readSoon();
  messageChanged.on(({ peerId }) => follow(peerId));
  listen(API.onPeerMet, ({ deviceId }) => follow(deviceId));
}

export async function readDetails(chat: ChatRecord | undefined) {
  if (!chat) return;
  const [pins, notebook, fingerprint] = await Promise.all([
    quietly(API.getPins(chat.id)),
    chat.kind === 'group' ? quietly(API.getNote(chat.id)) : null,
    isPerson(chat) ? quietly(API.getPeerFingerprint(chat.id)) : null,
  ]);
  changeChat(chat.id, { pins, notebook, fingerprint });
}
