import { join } from 'node:path';
import type { ToPage } from '../../shared/bridge/index.ts';
import type { DownloadFolder } from '../messages/download-folder.ts';
import type { Names } from '../messages/names.ts';
import type { Platform } from '../platform/types.ts';
import type { I18n } from '../shell/localizer.ts';
import type { Store } from '../store/store.ts';
import { createLegacyConverter } from './convert/converter.ts';
import type { DocumentsChange, FmDeps } from './deps.ts';
import { createFilesManager } from './manager.ts';
import { fileOrigins } from './origins.ts';
import { defaultTemplates, templatesDirName } from './seed-templates.ts';

/** The library and its converter, with the desktop, the chats and the page that they work for. */
export function createLibrary(deps: {
  platform: Pick<Platform, 'folders' | 'pickFolder' | 'trash' | 'openPath' | 'reveal'>;
  /** Where the built application lies. */
  application: string;
  store: Store;
  names: Names;
  downloads: Pick<DownloadFolder, 'current'>;
  i18n: I18n;
  toPage: Pick<ToPage, 'fm'>;
  onMoved: NonNullable<FmDeps['onMoved']>;
  onKept: NonNullable<FmDeps['onKept']>;
  /** Hears of each change, whoever has made it. */
  onChanged: (change: DocumentsChange) => void;
}) {
  const { platform, toPage, i18n } = deps;
  const { userData, documents, desktop, downloads } = platform.folders;
  const converter = createLegacyConverter({
    cacheDir: join(userData, 'fm-convert'),
    onProgress: toPage.fm.convert.onProgress,
    locale: () => i18n.locale,
  });
  const library = createFilesManager({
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
      deps.onChanged(change);
    },
    onOtherList: () => deps.onChanged({ upserted: [], removed: [] }),
    onMoved: deps.onMoved,
    onKept: deps.onKept,
    trashItem: platform.trash,
    openPath: platform.openPath,
    showItem: platform.reveal,
    converter,
    convertedSuffix: () => i18n.t('fm.convert.suffix'),
    editedSuffix: () => i18n.t('fm.doc.editedSuffix'),
    locale: () => i18n.locale,
    templateDefaults: defaultTemplates,
    templateDirName: templatesDirName,
    documentWorker: join(deps.application, 'main/document-worker.js'),
    watchWorker: join(deps.application, 'main/watch-worker.js'),
  });
  return { library, converter };
}
