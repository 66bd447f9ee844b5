/** AI wherever it runs: its settings and models, the assistant's chats, and the reading of pictures and voices. */
import type { DocConsent } from '../assistant.ts';
import type { StoredMessage } from '../messages/kinds.ts';
import type { AiChatInfo } from '../messages/views.ts';
import { op, type Result, stream } from './entry.ts';

export type AiMode = 'off' | 'builtin' | 'local' | 'cloud';

/** What the page may know of the AI settings; never a key, only whether one is set. */
export interface AiConfig {
  /** What holds now: the administrator may have locked the cloud. */
  mode: AiMode;
  localUrl: string;
  localModel: string;
  cloudUrl: string;
  cloudModel: string;
  cloudKeySet: boolean;
  policyLockCloud: boolean;
  builtinGenReady: boolean;
  builtinEmbReady: boolean;
}
/** What is left out stays as it is; so does the key when it is empty. */
export type AiConfigPatch = Partial<
  Pick<AiConfig, 'mode' | 'localUrl' | 'localModel' | 'cloudUrl' | 'cloudModel'> & { cloudKey: string }
>;

/** Without an engine the assistant is off, and the page hides what needs it. */
export const AI_OFF: AiConfig = {
  mode: 'off',
  localUrl: '',
  localModel: '',
  cloudUrl: '',
  cloudModel: '',
  cloudKeySet: false,
  policyLockCloud: false,
  builtinGenReady: false,
  builtinEmbReady: false,
};

/** `error` is the key of a text, such as "ai.err.timeout". */
export type AiResult<T = unknown> = Result<T>;
/** `isCut`: the model had more to say than it may, so the end is missing. */
export type AiText = AiResult<{ text: string; isCut?: true }>;
export type AiVectors = AiResult<{ vectors: number[][] }>;

export interface AiTurn {
  role: 'user' | 'assistant' | 'system';
  content: string;
}
export interface AiChatRequest {
  system?: string;
  /** The last one is the question. */
  messages: AiTurn[];
  /** Asks for one JSON object. */
  json?: boolean;
}

/** "gen" writes and translates, "embed" searches by meaning, "stt" hears. */
export type ModelKind = 'gen' | 'embed' | 'stt';
export interface ModelStatus {
  kind: ModelKind;
  /** Shown before the download. */
  sizeMB: number;
  ready: boolean;
  /** It is here, but no model can be read from its file. */
  damaged?: true;
}
/** Either how far a download has come, or that a model is there now. `genId` tells which model that writes. */
export type ModelProgress = { kind: ModelKind; genId?: string } & (
  | { received: number; total: number; done?: undefined }
  | { done: true }
);

export interface HardwareInfo {
  cpuName: string;
  cores: number;
  /** GiB with one decimal. */
  ramGB: number;
  gpu: { backend: 'cuda' | 'vulkan' | 'metal'; name: string; vramMB: number } | null;
}
export interface GenModel {
  id: string;
  label: string;
  tier: 'tiny' | 'light' | 'standard' | 'strong';
  sizeMB: number;
  experimental: boolean;
  ready: boolean;
  damaged?: true;
  /** Too large for this computer's memory, or slow on it. */
  warning: 'ram' | 'slow' | null;
}
export interface GenCatalog {
  hw: HardwareInfo;
  selected: string;
  recommended: { id: string; reason: 'gpu' | 'cpu' | 'weak' };
  models: GenModel[];
}

export type AssistantAnswer =
  | { ok: true; userMsg: StoredMessage; assistantMsg: StoredMessage }
  | {
      ok: false;
      /** "needDocConsent" asks whether text of `docs` may leave the office network. */
      error: string;
      /** The question as stored; a failure before that stores nothing. */
      userMsg?: StoredMessage;
      docs?: string[];
    };

export const ai = {
  getConfig: op<() => AiConfig>(),
  /** `keyNotKept`: this system can't protect a key, so the one in the patch was not stored. */
  setConfig: op<(patch: AiConfigPatch) => AiConfig & { keyNotKept?: true }>(),
  /** Asks the chosen AI for a word. */
  test: op<() => AiResult>(),
  chat: op<(request: AiChatRequest) => AiText>(),
  /** The same, with pieces of the answer on `onChatToken` while the built-in model writes. */
  chatStream: op<(streamId: string, request: AiChatRequest) => AiText>(),
  /** Nobody wants that answer any more. */
  chatCancel: op<(streamId: string) => true>(),
  embed: op<(texts: string[]) => AiVectors>(),
  modelStatus: op<() => ModelStatus[]>(),
  /** Settles when it is here, or won't come. Models come one after the other. */
  downloadModel: op<(kind: ModelKind, genId?: string) => AiResult>(),
  cancelDownload: op<(kind: ModelKind, genId?: string) => true>(),
  /** The back end asks for the file, or for the folder of the speech model. */
  pickModelFile: op<(kind: ModelKind, genId?: string) => AiResult>(),
  genCatalog: op<() => GenCatalog>(),
  setGenModel: op<(id: string) => GenCatalog>(),
  assistantAsk:
    op<
      (
        streamId: string,
        question: string,
        chatId: string,
        retry?: boolean,
        consent?: DocConsent | null,
      ) => AssistantAnswer
    >(),
  assistantCancel: op<(streamId: string) => true>(),
  /** The question that is being answered, for a page that has begun anew since it was asked. */
  assistantWaiting: op<() => { streamId: string; chatId: string; text: string } | null>(),
  /** Its answer, or null when there is no such question any more. */
  assistantAnswer: op<(streamId: string) => AssistantAnswer | null>(),
  /** Whether document text may leave the office network without a question each time. */
  docCloudGet: op<() => { always: boolean }>(),
  docCloudSet: op<(always: boolean) => { always: boolean }>(),
  onChatToken: stream<{ streamId: string; token: string }>(),
  onModelProgress: stream<ModelProgress>(),
};

/** Both read the text of a received picture, named by its message: on this device, or by a model that sees. */
export const ocr = {
  /** `confidence` goes from 0 to 100. */
  image: op<(messageId: string) => AiResult<{ text: string; confidence: number }>>(),
  vision: op<(messageId: string) => AiText>(),
};

export const assistantChats = {
  listAiChats: op<() => AiChatInfo[]>(),
  createAiChat: op<() => AiChatInfo>(),
  renameAiChat: op<(id: string, name: string) => AiChatInfo[]>(),
  deleteAiChat: op<(id: string) => AiChatInfo[]>(),
  /** Messages that mean the same, best first. */
  searchSemantic: op<(query: string) => StoredMessage[]>(),
  onAiChatsChanged: stream<AiChatInfo[]>(),
};

/** Samples a second, as the speech model takes them. */
export const SPEECH_RATE = 16_000;

/** Voice messages become text on this device, from samples that the page decodes, or on the AI server. */
export const speech = {
  voiceAudioBytes: op<(messageId: string) => Uint8Array | null>(),
  /** Of one channel, at `SPEECH_RATE`. */
  sttTranscribePcm: op<(samples: Float32Array) => AiText>(),
  transcribeVoice: op<(messageId: string) => AiText>(),
};
