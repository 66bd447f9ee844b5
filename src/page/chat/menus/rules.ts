/** Which entries the chat screen's menus show, in their order. */
import { keysOf } from '../../../shared/keys.ts';
import { isWithOthers } from '../../../shared/messages/chats.ts';
import { fileOf, type StoredMessage, traitsOf } from '../../../shared/messages/kinds.ts';
import { appointsAdmins, isGroupAdmin } from '../../../shared/people.ts';
import type { ChatRecord } from '../../state.ts';
import { isDocument, isHere, isKeepable, isToCome } from '../files/documents.ts';

type Rules<Subject, Entry extends string> = Readonly<Record<Entry, (subject: Subject) => boolean>>;

/** The entries that hold for the subject, in the order of the table. */
export const shownEntries = <Subject, Entry extends string>(
  rules: Rules<Subject, Entry>,
  subject: Subject,
): Entry[] => keysOf(rules).filter(entry => rules[entry](subject));

interface MessageInChat {
  message: StoredMessage;
  chat: ChatRecord;
  /** What is selected of it. */
  selected?: string;
  /** It's a tile among others, with nothing of its own below it. */
  isTile?: boolean;
}
const always = () => true;
/** A group that was left takes nothing new; what was said there can still be taken back. Nobody sees marks in the bulletin. */
const isMarkable = ({ message, chat }: MessageInChat) =>
  !chat.left && chat.kind !== 'announce' && traitsOf(message).notifies; // the others only tell of something
const isComplete = ({ message }: MessageInChat) => 'file' in message && message.file?.fstate === 'done';

export const MESSAGE_MENU = {
  /** What is written in the bulletin goes to the whole office, and without a quote. */
  reply: ({ chat }) => chat.kind !== 'assistant' && chat.kind !== 'announce' && !chat.left,
  react: about => isMarkable(about) && !about.isTile,
  pin: isMarkable,
  remind: always,
  copy: ({ message, selected }) => message.kind === 'text' || message.kind === 'announce' || !!selected,
  translate: ({ message }) => message.kind === 'text' && message.text !== '',
  readPicture: about => about.message.kind === 'image' && isComplete(about) && !about.isTile,
  transcribe: about => about.message.kind === 'voice' && isComplete(about),
  forward: about =>
    about.chat.kind !== 'assistant' &&
    traitsOf(about.message).canMove &&
    (about.message.kind === 'text' || !!fileOf(about.message)),
  showInLibrary: ({ message }) => isDocument(message),
  /** Photos, and what else the library doesn't list. */
  showInFolder: ({ message }) => isHere(message) && !isDocument(message),
  keepInFolder: ({ message }) => isKeepable(message) && (isToCome(message) || isHere(message)),
  edit: ({ message, chat }) => message.out && message.kind === 'text' && !chat.left,
  /** From others who have it. Nobody takes an announcement back: it even reaches those who come later. */
  recall: ({ message, chat }) => isWithOthers(chat.id) && message.out && message.kind !== 'call-log',
  deleteForMe: always,
} satisfies Rules<MessageInChat, string>;
export type MessageEntry = keyof typeof MESSAGE_MENU;

interface Role {
  chat: ChatRecord;
  /** The own device id. */
  me: string;
}
const isMember = ({ chat }: Role) => chat.kind === 'group' && !chat.left;
const manages = (role: Role) => isMember(role) && isGroupAdmin(role.chat, role.me);

/** The header's "more" menu. */
export const CHAT_MENU = {
  summary: always,
  poll: ({ chat }) => !chat.left,
  event: ({ chat }) => !chat.left,
  addMembers: manages,
  settings: manages,
  leave: isMember,
} satisfies Rules<Role, string>;
export type ChatEntry = keyof typeof CHAT_MENU;

interface MemberOf extends Role {
  memberId: string;
}
const isCreator = ({ chat, memberId }: MemberOf) => chat.createdBy === memberId;
const isAdmin = ({ chat, memberId }: MemberOf) => isGroupAdmin(chat, memberId);
const appoints = ({ chat, me }: MemberOf) => chat.kind === 'group' && appointsAdmins(chat, me);

export const MEMBER_MENU = {
  promote: member => appoints(member) && !isAdmin(member),
  demote: member => appoints(member) && isAdmin(member) && !isCreator(member),
  remove: member => isGroupAdmin(member.chat, member.me) && !isCreator(member),
} satisfies Rules<MemberOf, string>;
export type MemberEntry = keyof typeof MEMBER_MENU;
