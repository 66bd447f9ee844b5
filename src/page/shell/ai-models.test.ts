/*
 * Runs two downloads through getModel against a faked bridge, whose promises stay open until the
 * test settles them, and looks at which model ids reach setGenModel.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import type { AiResult, GenCatalog } from '../../shared/bridge/assistant.ts';

/** Downloads that are on their way, by model. */
const coming = new Map<string, (result: AiResult) => void>();
const inUse: string[] = [];
const catalog = (selected: string): GenCatalog =>
  ({ selected, models: ['small', 'large'].map(id => ({ id, ready: false })) }) as GenCatalog;
Object.assign((globalThis as any).talvero, {
  ai: {
    getConfig: async () => null,
    modelStatus: async () => [],
    downloadModel: (kind: string, genId?: string) =>
      new Promise<AiResult>(settle => coming.set(genId ?? kind, settle)),
    setGenModel: async (id: string) => {
      inUse.push(id);
      return null;
    },
  },
});
/**
 * Imported only here, as a static import would be hoisted and run before the fake calls above are
 * in place.
 */
const { getModel, models } = await import('./ai-models.ts');

beforeEach(() => {
  inUse.length = 0;
  models.failures.clear();
  models.catalog = catalog('small');
});

test('the first model that can write is used, later ones only when the user says so', async () => {
  for (const genId of ['large', 'small']) {
    const got = getModel({ kind: 'gen', genId }, 'download');
    assert.equal(await getModel({ kind: 'gen', genId }, 'download'), null, 'it is on its way');
    coming.get(genId)!({ ok: true });
    await got;
  }
  // When "large" arrives, the selected "small" isn't ready, so useModel switches. When "small"
  // arrives, the selected "large" is ready, and nothing is switched.
  assert.deepEqual(inUse, ['large']);
});
