import type { AiMode, ModelProgress } from '../../../shared/bridge/assistant.ts';
import type { Platform } from '../../platform/types.ts';
import type { Flags } from '../../shell/notify-settings.ts';
import type { BuiltinAi } from '../builtin/engine.ts';

/** What `createModels` needs; it gives the operations of `ai` about models: `modelStatus`, `downloadModel`, … */
export interface ModelsDeps {
  modelsDir: string;
  builtin: BuiltinAi;
  flags: Flags;
  platform: Pick<Platform, 'fetch' | 'pickFiles' | 'pickFolder'>;
  /** The mode that holds now. */
  mode: () => AiMode;
  onProgress: (progress: ModelProgress) => void;
  /** A model that finds by meaning has come: messages and documents can be read now. */
  onEmbedder: () => void;
}
