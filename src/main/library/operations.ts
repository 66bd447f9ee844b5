import type { Handlers } from '../../shared/bridge/entry.ts';
import type { FmResult, FmScan, library } from '../../shared/bridge/library.ts';
import { fields, list } from '../../shared/fields.ts';
import type { Files } from '../messages/files.ts';
import { unlessLate } from '../patience.ts';
import { documentOf } from '../store/left-files.ts';
import type { Store } from '../store/store.ts';
import { toPageList } from './list/document-list.ts';
import type { FilesManager } from './manager.ts';

/** Whoever opens a document that isn't there waits no longer for the library to find it. */
const SEARCH_MS = 5_000;

/**
 * What the page asks of the library. The manager checks every path, name and id itself; a chat file is named by its
 * message, never by a path.
 */
export function libraryOperations(deps: {
  library: FilesManager;
  store: Pick<Store, 'getById'>;
  chatFiles: Pick<Files, 'placeOf' | 'pathOf' | 'editedTs'>;
}): Handlers<typeof library> {
  const { library: files, store } = deps;
  const { recv } = files;
  const pathOf = (messageId: unknown) =>
    typeof messageId === 'string' ? documentOf(store.getById(messageId))?.path : undefined;
  const pathsOf = (messageIds: unknown) =>
    Promise.all(list(messageIds).map(id => deps.chatFiles.pathOf(String(id))));
  /** Without a path the gate refuses, and nothing touches the disk. */
  const read =
    <T>(reader: (path: unknown) => Promise<FmResult<T>>) =>
    async (messageId: unknown): Promise<FmResult<T>> => {
      const path = pathOf(messageId);
      const answer = await reader(path);
      if (answer.ok || answer.error !== 'notFound') return answer;
      await unlessLate(files.findMoved(), SEARCH_MS, undefined);
      const now = await deps.chatFiles.pathOf(String(messageId)); // or its card offers it again
      return now && now !== path ? reader(now) : answer;
    };

  return {
    ...files,
    removeRoot: id => files.removeRoot(String(id)),
    setRootEnabled: (id, enabled) => files.setRootEnabled(String(id), !!enabled),
    // To the page both are what its contract says; see `LongAnswer`.
    scan: async options =>
      toPageList(await files.scan({ force: !!fields(options).force })) as unknown as FmScan,
    getCached: async () => (await files.getCached()) as unknown as FmScan | null,

    findDuplicates: options => files.findDuplicates(fields(options).everywhere === true),

    setStar: (path, on) => files.setStar(path, !!on),
    collCreate: files.createCollection,
    collRename: files.renameCollection,
    collRemove: files.removeCollection,
    collAdd: files.collectionAdd,
    collDrop: files.collectionRemove,

    convert: {
      engines: refresh => files.convertEngines(refresh === true),
      preview: files.convertPreview,
      read: files.convertRead,
      close: files.convertClose,
      save: files.convertSave,
      cancel: files.convertCancel,
    },

    recv: {
      readText: read(recv.readText),
      readBinary: read(recv.readBinary),
      readDocText: read(recv.readDocText),
      stat: read(recv.stat),
      editedTs: (messageId, copy) => deps.chatFiles.editedTs(String(messageId), String(copy)),
      locate: async messageId => files.locate(await deps.chatFiles.placeOf(String(messageId))),
      saveToRoot: async (messageIds, rootId) => files.copyIntoRoot(await pathsOf(messageIds), String(rootId)),
      saveToFolder: async messageIds => files.copyIntoFolder(await pathsOf(messageIds)),
    },
  };
}
