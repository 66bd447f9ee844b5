/** The chats that a document has to do with. */
import type { FmFile, FmSource } from '../../shared/bridge/library.ts';

/** Not so a copy that the user has filed. */
export const isOfChat = ({ source }: FmFile): boolean => !!source && !source.isKept;
export const isReceived = (file: FmFile): boolean => isOfChat(file) && file.source!.direction === 'in';

/** Somebody has got it from here, and not only until it was taken back. */
export const isSent = ({ source }: FmFile): boolean =>
  !!source?.others || (source?.direction === 'out' && !source.isRecalled);

/** Those that it has come from or went to. */
export const chatsOf = (source: FmSource) => [source, ...(source.others ?? [])];

/** Received from one member of a group. */
export const isFromGroup = ({ peerId, chatId }: FmSource): boolean => !!peerId && peerId !== chatId;
