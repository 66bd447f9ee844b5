import { join } from 'node:path';
import type { BackEnd, ToPage } from '../../shared/bridge/index.ts';
import { fields } from '../../shared/fields.ts';
import type { Ai } from '../assistant/client.ts';
import type { DocConsentRule } from '../assistant/doc-consent.ts';
import type { FilesManager } from '../library/manager.ts';
import type { I18n } from '../shell/localizer.ts';
import type { DocIndexDeps } from './deps.ts';
import { createDocumentAi } from './document-ai/create-document-ai.ts';
import { createDocIndex } from './index/doc-index.ts';

const MAX_QUERY = 2000;

/** What stands inside the library's documents: the index that finds it, and AI that reads one document. */
export function createContent(deps: {
  /** The user-data folder. */
  dataDir: string;
  /** Where the built application lies. */
  application: string;
  library: Pick<FilesManager, 'scan' | 'getRoots' | 'locate'>;
  assistant: { ai: Ai; consent: DocConsentRule; docEmbedder: DocIndexDeps['embedder'] };
  toPage: Pick<ToPage, 'fm'>;
  i18n: Pick<I18n, 'locale'>;
}) {
  const { assistant, toPage, i18n } = deps;
  const index = createDocIndex({
    dataDir: deps.dataDir,
    library: deps.library,
    embedder: assistant.docEmbedder,
    onStatus: toPage.fm.index.onProgress,
    extractWorker: join(deps.application, 'main/text-worker.js'),
    locale: () => i18n.locale,
  });

  const operations = {
    index: {
      async status() {
        await index.load();
        return index.status();
      },
      setEnabled: index.setEnabled,
      setRoots: index.setRoots,
      reindex: index.reindex,
      clear: index.clear,
      async search(query, options) {
        if (typeof query !== 'string' || query.length > MAX_QUERY) return { ok: false, error: 'invalid' };
        const { k, rootIds } = fields(options); // whole passages are only for the assistant
        return index.search(query, { k, rootIds });
      },
    },
    ai: createDocumentAi({
      ...assistant,
      extractFile: index.extractFile,
      onEvent: toPage.fm.ai.onEvent,
    }),
  } satisfies Pick<BackEnd['fm'], 'index' | 'ai'>;
  return { operations, index };
}
