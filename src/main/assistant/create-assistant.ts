import type { AiResult } from '../../shared/bridge/assistant.ts';
import type { BackEnd } from '../../shared/bridge/index.ts';
import { fields } from '../../shared/fields.ts';
import type { Platform } from '../platform/types.ts';
import type { Store } from '../store/store.ts';
import type { BuiltinAi } from './builtin/engine.ts';
import { createAi } from './client.ts';
import { createDocEmbedder } from './doc-embedder.ts';

const off = (): AiResult<never> => ({ ok: false, error: 'ai.err.off' });
const missing = async () => ({ ok: false as const, error: 'ai.err.modelMissing' });
const builtin: BuiltinAi = {
  getGenId: () => '',
  setGenId() {},
  ready: () => false,
  chat: missing,
  embed: missing,
  async warmup() {},
  dispose() {},
  stop() {},
  hardware: async () => ({ cpuName: '', cores: 1, ramGB: 1, gpu: null }),
};

/** AI wherever it runs, and the assistant that answers from the user's messages and documents. */
export function createAssistant({ store, platform }: { store: Store; platform: Platform }) {
  const { protect, unprotect } = platform;
  const ai = createAi({ flags: store, builtin, protect, unprotect });
  const operations = {
    listAiChats: () => store.getAiChats(),
    createAiChat: () => store.createAiChat(crypto.randomUUID(), Date.now()),
    renameAiChat(id, name) {
      store.renameAiChat(String(id), String(name));
      return store.getAiChats();
    },
    deleteAiChat(id) {
      store.deleteAiChat(String(id));
      return store.getAiChats();
    },
    searchSemantic: () => [],
    voiceAudioBytes: () => null,
    sttTranscribePcm: off,
    transcribeVoice: off,
    ai: {
      getConfig: ai.getConfig,
      setConfig: ai.setConfig,
      test: ai.ping,
      chat: options => ai.chat(readChat(options)),
      chatStream: (_streamId, options) => ai.chat(readChat(options)),
      embed: texts => ai.embed(Array.isArray(texts) ? texts : []),
      modelStatus: () => [],
      downloadModel: off,
      cancelDownload: () => true,
      pickModelFile: off,
      genCatalog() {
        throw new Error('no models');
      },
      setGenModel() {
        throw new Error('no models');
      },
      assistantAsk: off,
      assistantCancel: () => true,
      docCloudGet: () => ({ always: false }),
      docCloudSet: () => ({ always: false }),
    },
    ocr: { image: off, vision: off },
  } satisfies Partial<BackEnd>;
  return { operations, ai, docEmbedder: createDocEmbedder({ ai, builtin }) };
}

function readChat(options: unknown) {
  const { system, messages, json } = fields(options);
  return {
    system: typeof system === 'string' ? system : undefined,
    messages: Array.isArray(messages) ? messages : [],
    json: !!json,
  };
}
