import { isPrivateAiUrl } from '../../shared/private-address.ts';
import type { DocEmbedder, NoEmbedder } from '../content/deps.ts';
import { BUILTIN_EMBEDDER } from './builtin/catalog.ts';
import type { BuiltinAi } from './builtin/engine.ts';
import type { Ai } from './client.ts';
import { failed } from './failed.ts';

/**
 * The only way by which documents get their vectors: on this computer, or on a server of the office network. In the
 * cloud's mode the built-in model makes them.
 */
export const createDocEmbedder = (deps: {
  ai: Pick<Ai, 'getConfig' | 'embed'>;
  builtin: Pick<BuiltinAi, 'embed'>;
}) =>
  function docEmbedder(): DocEmbedder | NoEmbedder {
    const { ai, builtin } = deps;
    const { mode, localUrl, localModel, builtinEmbReady } = ai.getConfig();
    if (mode === 'off') return { error: 'aiOff' };
    if (mode !== 'local') {
      if (!builtinEmbReady) return { error: mode === 'cloud' ? 'cloudNoLocal' : 'noModel' };
      return { key: BUILTIN_EMBEDDER, kind: 'builtin', embed: builtin.embed };
    }
    if (!localUrl) return { error: 'noUrl' };
    if (!isPrivateAiUrl(localUrl)) return { error: 'localNotPrivate' };
    const key = `local:${localUrl}#${localModel}`;
    return {
      key,
      kind: 'local',
      async embed(texts, options) {
        // The user may have chosen another AI since. `ai.embed` takes its server before anything else can run.
        const now = docEmbedder();
        return 'key' in now && now.key === key ? ai.embed(texts, options) : failed('off');
      },
    };
  };
