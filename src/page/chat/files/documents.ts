/** Office documents among the messages, and what the document library does with them. */
import type { DocLoc } from '../../../shared/assistant.ts';
import { categoryOf } from '../../../shared/file-formats.ts';
import type { Message, StoredMessage } from '../../../shared/messages/kinds.ts';
import { canView } from '../../viewer/formats.ts';

/** A file or photo that lies on this computer. The demo has none. */
export const isHere = (message: StoredMessage | undefined): message is Message<'file' | 'image'> =>
  (message?.kind === 'file' || message?.kind === 'image') &&
  !message.deleted &&
  !!message.file?.path &&
  message.file.fstate === 'done';

/** It can be read beside the conversation. */
export const isViewable = (message: StoredMessage | undefined): message is Message<'file'> =>
  isDocument(message) && canView(fileOf(message));

/** What the viewer is given: the back end finds the file by its message. */
export const fileOf = ({ id, file }: Message<'file'>) => ({ name: file!.name, path: id });

/** The library takes it. */
export const isDocument = (message: StoredMessage | undefined): message is Message<'file'> =>
  isHere(message) && message.kind === 'file' && !!categoryOf(message.file!.name);

/** Somebody may want it in a folder of their own. */
export const isKeepable = (message: StoredMessage): boolean =>
  message.kind === 'image' || (message.kind === 'file' && !!categoryOf(message.file?.name ?? ''));

/** Until its file is here, it can neither be passed on nor put anywhere. */
export const isToCome = (message: StoredMessage): boolean =>
  'file' in message && !!message.file && message.file.fstate !== 'done';

/** The library knows the chats, and not the other way round: it adds here what it does for them. */
export const shelf: {
  /** Comes to the document at a path of the library, if need be to a place in it. */
  show?: (path: string, place?: DocLoc | null) => unknown;
  /** The same for a form, which is filled in there. */
  fillIn?: (path: string) => unknown;
  /** Lets the user choose a folder, and copies the message's file there, or all of its album. */
  keep?: (messageId: string, album?: readonly string[]) => unknown;
  /**
   * Opens or sends the document that a sent copy was made from, if the user means that one, who is asked. False when the
   * message's own file is meant.
   */
  useOriginal?: (messageId: string, how: 'open' | 'send') => Promise<boolean>;
  /** The message's file was opened beside the conversation. */
  noteRead?: (messageId: string) => unknown;
} = {};
