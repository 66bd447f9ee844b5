import type { AiChatRequest, AiResult, AiText, HardwareInfo } from '../../../shared/bridge/assistant.ts';

export interface AiCallOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}
export interface AiChatOptions extends AiChatRequest, AiCallOptions {
  /** Gets each piece of the answer while the built-in model writes it; no server sends pieces. */
  onToken?: (piece: string) => void;
}

/** The models on this computer: one writes, the other finds by meaning. No call throws. */
export interface BuiltinAi {
  getGenId(): string;
  /** An id that the catalog lacks chooses the default model. */
  setGenId(id: string): void;
  /** The model's file is there. */
  ready(kind: 'gen' | 'embed'): boolean;
  chat(options: AiChatOptions): Promise<AiText>;
  embed(texts: unknown[], options?: AiCallOptions): Promise<AiResult<{ vectors: number[][] }>>;
  /** Loads the writing model ahead of its first use; settles when that is done or has failed. */
  warmup(): Promise<void>;
  /** Frees the memory of both models, unless one is at work: then that happens later, by itself. */
  dispose(): void;
  /** For the end of the program: ends whatever runs. */
  stop(): void;
  hardware(): Promise<HardwareInfo>;
}
