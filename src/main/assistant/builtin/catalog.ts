/** The models that run on this computer, and which of them suits it. */
import type { GenCatalog, GenModel, HardwareInfo } from '../../../shared/bridge/assistant.ts';

/** What the engine runs. Speech has an engine of its own. */
export type BuiltinKind = 'gen' | 'embed';
export interface ModelSpec {
  /** The name in the models folder. */
  file: string;
  /** The path on the hub. Its revision should be a fixed one: behind "main" lies whatever was put there last. */
  url: string;
  /** In lower-case hexadecimal digits. Where it stands, nothing else is taken from the hub. */
  sha256?: string;
  sizeMB: number;
}
interface GenSpec extends ModelSpec, Pick<GenModel, 'id' | 'label' | 'tier'> {
  minRamGB: number;
  experimental?: true;
}

/** In the order in which the page lists them. */
export const GEN_MODELS: readonly GenSpec[] = [
  {
    id: 'qwen3.5-0.8b',
    label: 'Qwen3.5 0.8B',
    tier: 'tiny',
    sizeMB: 508,
    minRamGB: 4,
    experimental: true,
    file: 'Qwen3.5-0.8B-Q4_K_M.gguf',
    url: 'unsloth/Qwen3.5-0.8B-GGUF/resolve/main/Qwen3.5-0.8B-Q4_K_M.gguf',
  },
  {
    id: 'qwen2.5-1.5b',
    label: 'Qwen2.5 1.5B',
    tier: 'light',
    sizeMB: 1120,
    minRamGB: 6,
    file: 'qwen2.5-1.5b-instruct-q4_k_m.gguf',
    url: 'Qwen/Qwen2.5-1.5B-Instruct-GGUF/resolve/main/qwen2.5-1.5b-instruct-q4_k_m.gguf',
  },
  {
    id: 'qwen3.5-2b',
    label: 'Qwen3.5 2B',
    tier: 'light',
    sizeMB: 1222,
    minRamGB: 8,
    file: 'Qwen3.5-2B-Q4_K_M.gguf',
    url: 'unsloth/Qwen3.5-2B-GGUF/resolve/main/Qwen3.5-2B-Q4_K_M.gguf',
  },
  {
    id: 'qwen3.5-4b',
    label: 'Qwen3.5 4B',
    tier: 'standard',
    sizeMB: 2614,
    minRamGB: 12,
    file: 'Qwen3.5-4B-Q4_K_M.gguf',
    url: 'unsloth/Qwen3.5-4B-GGUF/resolve/main/Qwen3.5-4B-Q4_K_M.gguf',
  },
  {
    id: 'qwen3.5-9b',
    label: 'Qwen3.5 9B',
    tier: 'strong',
    sizeMB: 5417,
    minRamGB: 24,
    experimental: true,
    file: 'Qwen3.5-9B-Q4_K_M.gguf',
    url: 'unsloth/Qwen3.5-9B-GGUF/resolve/main/Qwen3.5-9B-Q4_K_M.gguf',
  },
];
export const DEFAULT_GEN_ID = 'qwen2.5-1.5b';

export const isGenId = (id: unknown): id is string => GEN_MODELS.some(model => model.id === id);
/** The default model for an id that the catalog lacks. */
export const genSpec = (id: string): GenSpec =>
  GEN_MODELS.find(model => model.id === id) ?? genSpec(DEFAULT_GEN_ID);

/** The same for everybody: stored vectors are known by this file's name. */
export const EMBED_MODEL: ModelSpec = {
  file: 'bge-m3-Q4_K_M.gguf',
  url: 'gpustack/bge-m3-GGUF/resolve/main/bge-m3-Q4_K_M.gguf',
  sizeMB: 418,
};
/** What its vectors are known by, also in the index of documents on the disk. */
export const BUILTIN_EMBEDDER = `builtin:${EMBED_MODEL.file}`;
export const modelSpec = (kind: BuiltinKind, genId: string): ModelSpec =>
  kind === 'gen' ? genSpec(genId) : EMBED_MODEL;

export function recommendGen({ ramGB, cores, gpu }: HardwareInfo): GenCatalog['recommended'] {
  const vram = gpu?.vramMB ?? 0;
  if (vram >= 8000 && ramGB >= 12) return { id: 'qwen3.5-9b', reason: 'gpu' };
  if (vram >= 4000) return { id: 'qwen3.5-4b', reason: 'gpu' };
  if (vram >= 2000) return { id: 'qwen3.5-2b', reason: 'gpu' };
  if (ramGB >= 16 && cores >= 8) return { id: 'qwen3.5-4b', reason: 'cpu' };
  if (ramGB >= 8 && cores >= 4) return { id: 'qwen3.5-2b', reason: 'cpu' };
  if (ramGB >= 6) return { id: DEFAULT_GEN_ID, reason: 'cpu' };
  return { id: 'qwen3.5-0.8b', reason: 'weak' };
}

/** A model on a graphics card needs this much beside its file. */
const BESIDE_FILE_MB = 1000;

export function fitWarning(
  { sizeMB, minRamGB, tier }: Pick<GenSpec, 'sizeMB' | 'minRamGB' | 'tier'>,
  { ramGB, cores, gpu }: HardwareInfo,
): GenModel['warning'] {
  if (ramGB < minRamGB) return 'ram';
  if ((gpu?.vramMB ?? 0) >= sizeMB + BESIDE_FILE_MB) return null;
  return tier === 'strong' || (tier === 'standard' && cores < 8) ? 'slow' : null;
}
