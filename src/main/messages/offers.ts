import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, link, lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { StoredFile } from '../../shared/messages/kinds.ts';
import { MIB } from '../../shared/units.ts';
import { codeOf } from '../disk/errors.ts';
import { askFar } from '../disk/far-folder.ts';
import { lists } from '../lan/groups/records.ts';
import { outputOf } from '../programs.ts';
import { FETCHED_WITHIN_MS } from '../store/waiting.ts';
import { OFFERS_FOLDER } from './download-folder.ts';
import type { FilesDeps } from './files.ts';

/** Some programs write over the very text that they have open, which a link would show, too. */
const ALWAYS_COPIED = MIB;
/** Where there are no links, more would keep the user waiting. */
const MAX_COPIED = 200 * MIB;

/** On Windows a dot hides nothing from those who look into the folder of their downloads. */
function hide(folder: string): void {
  if (process.platform === 'win32') void outputOf('attrib', ['+h', folder]);
}

/**
 * What colleagues fetch of a sent file stays as it was sent until they have it, whatever the user does with the one in
 * the chat's folder.
 */
export function createOffers({
  store,
  transfer,
  downloadDir,
  now,
}: Pick<FilesDeps, 'store' | 'transfer' | 'downloadDir' | 'now'>) {
  const folder = () => join(downloadDir(), OFFERS_FOLDER);

  /**
   * Whoever is out of a group gets none of its files, unless they were sent the same one elsewhere. Of devices that this
   * one never sent it to, it knows nothing: there the file's id has to do.
   */
  transfer.setGuard((fileId, fingerprint) => {
    const isMember = store.getSentAs(fileId).flatMap(({ peerId, delivery }) => {
      const group = store.getGroup(peerId);
      return (delivery ? Object.keys(delivery) : [peerId])
        .filter(reader => store.getFingerprint(reader) === fingerprint)
        .map(reader => !group || lists(group, reader));
    });
    return !isMember.length || isMember.includes(true);
  });

  const offers = {
    /** From now on the file is served. */
    register({ fileId, path, size, offer }: StoredFile): void {
      const served = offer ?? path;
      if (served) transfer.register(fileId, served, size, path);
    },

    /** To be called when a message was taken back. Another one may have the same file. */
    async withdraw({ fileId, offer }: StoredFile): Promise<void> {
      const others = store.getSentFiles().map(({ file }) => file);
      if (others.some(file => file.fileId === fileId)) return;
      transfer.withdraw(fileId);
      if (offer && !others.some(file => file.offer === offer))
        await rm(offer, { force: true }).catch(() => {}); // `tidy` follows
    },

    /** Everything sent earlier can be fetched again. A forwarded file is served under one id for all its messages. */
    registerAll(): void {
      const sent = store.getSentFiles().map(({ file }) => file);
      for (const file of sent) if (!file.offer) offers.register(file);
      for (const file of sent) if (file.offer) offers.register(file);
    },

    /** Keeps a file's content for the colleagues. Where that can't be done, the file itself has to do. */
    async hold(path: string, size: number): Promise<string | undefined> {
      const offer = join(folder(), randomUUID());
      try {
        const isNew = await askFar(folder(), () => mkdir(folder(), { recursive: true }));
        if (isNew) hide(folder());
        if (size > ALWAYS_COPIED) {
          const isLinked = await link(path, offer).then(
            () => true,
            () => false,
          );
          if (isLinked) return offer;
        }
        if (size > MAX_COPIED) return;
        await copyFile(path, offer, constants.COPYFILE_EXCL);
        return offer;
      } catch (error) {
        console.warn('[file] not held:', codeOf(error));
        await askFar(offer, () => rm(offer, { force: true })).catch(() => {});
        return;
      }
    },

    /** Lets go of what nobody waits for any more. */
    async tidy(): Promise<void> {
      const held = store.getSentFiles().filter(({ file }) => file.offer);
      const awaited = new Set(held.filter(m => store.isFileAwaited(m)).map(({ file }) => file.offer));
      const released = new Set<string>();
      for (const { id, file } of held) {
        if (awaited.has(file.offer)) continue;
        released.add(file.offer!);
        store.updateFile(id, { offer: undefined });
      }
      offers.registerAll();
      // Those of deleted messages. Another user's program may have the same folder, but lets go of its own by then.
      for (const name of await askFar(folder(), () => readdir(folder())).catch(() => [])) {
        const path = join(folder(), name);
        const stats = await lstat(path).catch(() => null);
        if (stats && now() - stats.ctimeMs > FETCHED_WITHIN_MS && !awaited.has(path)) released.add(path);
      }
      for (const path of released) await rm(path, { force: true }).catch(() => {}); // somebody is just fetching it
    },
  };
  return offers;
}
export type Offers = ReturnType<typeof createOffers>;
