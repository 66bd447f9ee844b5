import type { DocIndexStatus } from '../../shared/bridge/content.ts';
import type { BackEnd } from '../../shared/bridge/index.ts';

const status = (): DocIndexStatus => ({
  enabled: false,
  roots: [],
  ...{ files: 0, chunks: 0, skipped: 0, errors: 0, pending: 0, done: 0, total: 0, lastRunAt: 0 },
  ...{ running: false, current: null, paused: null, embedder: null, limitHit: false, problems: [] },
});
const off = () => ({ ok: false as const, error: 'aiOff' });

/** What stands inside the library's documents: the index that finds it, and AI that reads one document. */
export function createContent() {
  const operations = {
    index: {
      status,
      setEnabled: off,
      setRoots: off,
      reindex: off,
      clear: off,
      search: off,
    },
    ai: { run: () => ({ ok: false, error: 'ai.err.off' }), cancel: () => true },
  } satisfies Pick<BackEnd['fm'], 'index' | 'ai'>;
  const index = { status, search: async () => off(), kick() {} };
  return { operations, index };
}
