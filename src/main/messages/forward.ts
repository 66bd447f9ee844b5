import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { asText, asTexts } from '../../shared/fields.ts';
import { unnumbered } from '../../shared/file-name.ts';
import { isAiPeer } from '../../shared/messages/chats.ts';
import { fileOf, type StoredFile, type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import { askFar } from '../disk/far-folder.ts';
import { sha256Of } from '../disk/hash.ts';
import { isPicture } from './file-types.ts';
import { isEdited } from './files.ts';
import type { MessageDeps } from './operations.ts';
import { makeThumbnail } from './pictures.ts';

export function createForwarding(deps: Pick<MessageDeps, 'store' | 'files' | 'send' | 'names' | 'getSelf'>) {
  const authorOf = ({ out, senderName, from, peerId }: StoredMessage): string =>
    out ? deps.getSelf().name : deps.names.peerName(from ?? peerId, senderName);

  /** The copy is served under the same id; null when the file isn't here. */
  async function offerAgain({ remoteDone, fetchedBy, ...file }: StoredFile): Promise<StoredFile | null> {
    if (file.fstate !== 'done' || !file.path) return null;
    const { path } = file;
    const { size } = await askFar(path, () => stat(path)).catch(() => ({ size: 0 }));
    if (!size) return null;
    // The user may have given it another name since, and knows it by that one.
    if (unnumbered(basename(path)) !== file.name.normalize()) file.name = basename(path);
    const sha256 = await sha256Of(path).catch(() => file.sha256);
    // The user has worked on it since, and nobody could fetch what it was.
    if (size !== file.size || sha256 !== file.sha256)
      Object.assign(file, {
        fileId: randomUUID(),
        size,
        received: size,
        sha256,
        thumb: (isPicture(path) && (await makeThumbnail(path))) || undefined,
        offer: undefined,
      });
    file.offer ??= await deps.files.offers.hold(path, size);
    deps.files.offers.register(file);
    return file;
  }

  return async function forwardMessage(
    messageId: unknown,
    toChatIds: unknown,
    title?: unknown,
  ): Promise<StoredMessage[]> {
    const source = deps.store.getById(asText(messageId));
    if (!source || source.deleted || isAiPeer(source.peerId) || !traitsOf(source).canMove) return [];
    await deps.files.pathOf(source.id); // only the copy that the user keeps may be left, or its card offers it again
    const original = fileOf(source);
    const file = original && (await offerAgain(original));
    if (original && !file) return [];
    // What somebody has worked on since isn't the author's any more.
    const isTheirs = !original || !file || !isEdited(original, file);
    const extras = { ...(isTheirs && { forwardedFrom: authorOf(source) }), ...(file && { file }) };
    const text = title ? `${asText(title)}\n${source.text}` : source.text;
    const sent = await Promise.allSettled(
      asTexts(toChatIds)
        .filter(chatId => !isAiPeer(chatId))
        .map(chatId => deps.send(chatId, source.kind, text, structuredClone(extras))),
    );
    // A group that was just left takes nothing, which doesn't concern the others.
    return sent.flatMap(result => (result.status === 'fulfilled' ? result.value : []));
  };
}
