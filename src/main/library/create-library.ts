import { join } from 'node:path';
import type { ToPage } from '../../shared/bridge/index.ts';
import type { FmChange } from '../../shared/bridge/library.ts';
import type { DownloadFolder } from '../messages/download-folder.ts';
import type { Names } from '../messages/names.ts';
import type { Platform } from '../platform/types.ts';
import type { I18n } from '../shell/localizer.ts';
import type { Store } from '../store/store.ts';
import { createFilesManager, type FilesManager } from './manager.ts';
import { fileOrigins } from './origins.ts';
import { defaultTemplates, templatesDirName } from './seed-templates.ts';

/** The library with the desktop, the chats and the page that it works for. */
export function createLibrary(deps: {
  platform: Pick<Platform, 'folders' | 'pickFolder' | 'trash' | 'openPath' | 'reveal'>;
  /** Where the built application lies. */
  application: string;
  store: Store;
  names: Names;
  downloads: Pick<DownloadFolder, 'current'>;
  i18n: I18n;
  toPage: Pick<ToPage, 'fm'>;
  /** Hears of each change after the page. */
  onChanged?: (change: FmChange) => void;
}): FilesManager {
  const { platform, toPage, i18n } = deps;
  const { userData, documents, desktop, downloads } = platform.folders;
  return createFilesManager({
    dataDir: userData,
    builtinRoots: () => [
      { id: 'documents', path: documents },
      { id: 'desktop', path: desktop },
      { id: 'downloads', path: downloads },
      { id: 'talvero', path: deps.downloads.current() },
    ],
    pickFolder: platform.pickFolder,
    sources: () => fileOrigins(deps),
    onProgress: count => toPage.fm.onProgress({ count }),
    onChanged(change) {
      toPage.fm.onChanged(change);
      deps.onChanged?.(change);
    },
    trashItem: platform.trash,
    openPath: platform.openPath,
    showItem: platform.reveal,
    editedSuffix: () => i18n.t('fm.doc.editedSuffix'),
    locale: () => i18n.locale,
    templateDefaults: defaultTemplates,
    templateDirName: templatesDirName,
    documentWorker: join(deps.application, 'main/document-worker.js'),
  });
}
