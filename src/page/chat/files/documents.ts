/** Office documents among the messages, and what the document library does with them. */
import type { DocLoc } from '../../../shared/assistant.ts';
import { categoryOf } from '../../../shared/file-formats.ts';
import type { Message, StoredMessage } from '../../../shared/messages/kinds.ts';
import { canView } from '../../viewer/formats.ts';

/** A file that lies on this computer. The demo has none. */
const isHere = (message: StoredMessage | undefined): message is Message<'file'> =>
  message?.kind === 'file' && !message.deleted && !!message.file?.path && message.file.fstate === 'done';

/** It can be read beside the conversation. */
export const isViewable = (message: StoredMessage | undefined): message is Message<'file'> =>
  isHere(message) && canView(fileOf(message));

/** What the viewer is given: the back end finds the file by its message. */
export const fileOf = ({ id, file }: Message<'file'>) => ({ name: file!.name, path: id });

/** The library takes it. */
export const isDocument = (message: StoredMessage | undefined): message is Message<'file'> =>
  isHere(message) && !!categoryOf(message.file!.name);

/** The library knows the chats, and not the other way round: it adds here what it does for them. */
export const shelf: {
  /** Comes to the document at a path of the library, if need be to a place in it. */
  show?: (path: string, place?: DocLoc | null) => unknown;
  /** Lets the user choose one of the library's folders, and copies the message's file there. */
  keep?: (messageId: string) => unknown;
  /** The message's file was opened beside the conversation. */
  noteRead?: (messageId: string) => unknown;
} = {};
