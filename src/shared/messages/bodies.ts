/** A message's way from one device to another: what is written of it, and what of a received one is kept. */
import { type Fields, fields, isId, plainText } from '../fields.ts';
import { sanitizeFileName } from '../file-name.ts';
import { MAX_NAME } from '../people.ts';
import { excerptOf } from './excerpt.ts';
import {
  type FileMeta,
  isKind,
  KINDS,
  type MessageExtras,
  type MessageKind,
  type Reply,
  type StoredMessage,
} from './kinds.ts';

/** Several times the largest office. */
const MAX_MENTIONS = 5_000;

export type MessageBody = { kind: MessageKind; text?: string } & Omit<MessageExtras, 'file' | 'callLog'> & {
    file?: FileMeta;
  };

/** What pictures and voice messages are called. Nobody sees the name, and who opens one must not start a program. */
export const ENDINGS = {
  image: /\.(png|jpe?g|gif|webp|bmp)$/i,
  voice: /\.(webm|ogg|opus|m4a|mp3|wav)$/i,
};

/** The kind that a received message has here. */
function kindOf({ kind, file }: Fields): MessageKind {
  if (!isKind(kind) || kind === 'call-log') return 'text';
  const isOther =
    (kind === 'image' || kind === 'voice') && !ENDINGS[kind].test(sanitizeFileName(fields(file).name));
  return isOther ? 'file' : kind;
}

/**
 * The record of a received message, or null when its body is unusable. Only known fields enter it, and only the
 * payload of the message's own kind.
 */
export function messageFromBody(
  id: string,
  chatId: string,
  from: string,
  ts: number,
  received: unknown,
  senderName?: unknown,
): StoredMessage | null {
  const body = fields(received);
  const kind = kindOf(body);
  const rule = KINDS[kind];
  const payload = rule.field === null ? null : rule.read(fields(body[rule.field]));
  if (rule.field === null ? typeof body.text !== 'string' : !payload) return null;

  const { replyTo, mentions, forwardedFrom, albumId } = body;
  return {
    id,
    peerId: chatId,
    out: false,
    ts,
    kind,
    text: typeof body.text === 'string' ? body.text : '',
    state: 'delivered',
    ...(rule.field && { [rule.field]: payload }),
    ...readReply(replyTo),
    ...(Array.isArray(mentions) && { mentions: mentions.slice(0, MAX_MENTIONS).filter(isId) }),
    ...(typeof forwardedFrom === 'string' && { forwardedFrom: forwardedFrom.slice(0, MAX_NAME) }),
    ...(isId(albumId) && { albumId }),
    ...(from !== chatId && { from }),
    ...(typeof senderName === 'string' && { senderName: senderName.slice(0, MAX_NAME) }),
  } as StoredMessage;
}

/** The quoted message, as the field that holds it in a record. */
export function readReply(received: unknown): { replyTo?: Reply } {
  const { id, text, senderName, edited } = fields(received);
  if (!isId(id)) return {};
  const name = plainText(senderName, MAX_NAME) || undefined;
  const reply = { id, text: excerptOf(plainText(text)), senderName: name };
  return { replyTo: edited === true ? { ...reply, edited } : reply };
}

/** What is sent of a message; a recalled one has neither text nor file left. */
export function bodyOf(message: StoredMessage): MessageBody {
  const { kind, text, replyTo, mentions, forwardedFrom, albumId } = message;
  const { field } = KINDS[kind];
  const payload = field && field !== 'callLog' && { [field]: (message as unknown as Fields)[field] };
  const file = 'file' in message && message.file;
  return {
    kind,
    text: text || undefined,
    replyTo,
    ...payload,
    mentions,
    forwardedFrom,
    albumId,
    ...(file && { file: fileMeta(file) }),
  };
}

function fileMeta({ fileId, name, size, mime, sha256, duration, thumb }: FileMeta): FileMeta {
  // Once the store has moved a thumbnail into a file, only this device can read it.
  return {
    fileId,
    name,
    size,
    mime,
    sha256,
    duration,
    thumb: thumb?.startsWith('data:') ? thumb : undefined,
  };
}
