import type { AiResult } from '../../shared/bridge/assistant.ts';
import { AI_OFF } from '../../shared/bridge/assistant.ts';
import type { BackEnd } from '../../shared/bridge/index.ts';
import type { Store } from '../store/store.ts';

const off = (): AiResult<never> => ({ ok: false, error: 'ai.err.off' });

/** AI wherever it runs, and the assistant that answers from the user's messages and documents. */
export function createAssistant({ store }: { store: Store }) {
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
      getConfig: () => AI_OFF,
      setConfig: () => AI_OFF,
      test: off,
      chat: off,
      chatStream: off,
      embed: off,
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
  return { operations };
}
