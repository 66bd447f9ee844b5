import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import type * as contract from '../../shared/bridge/assistant.ts';
import type { Handlers } from '../../shared/bridge/entry.ts';
import type { ToPage } from '../../shared/bridge/index.ts';
import { asText, fields } from '../../shared/fields.ts';
import { isAiPeer } from '../../shared/messages/chats.ts';
import { fileOf, type StoredFile } from '../../shared/messages/kinds.ts';
import { MIB } from '../../shared/units.ts';
import { mimeOf } from '../messages/file-types.ts';
import type { Store } from '../store/store.ts';
import type { createQuestions } from './answers/questions.ts';
import type { AiChatOptions, BuiltinAi } from './builtin/engine.ts';
import type { Ai } from './client.ts';
import type { DocConsentRule } from './doc-consent.ts';
import { failed } from './failed.ts';
import type { Ocr } from './ocr/ocr.ts';
import type { Speech } from './speech/speech.ts';

const MAX_PICTURE = 20 * MIB;
const MAX_VOICE = 25 * MIB;
/** Pictures and voices take a model longer than words. */
const MEDIA_TIMEOUT_MS = 120_000;

const OCR_VISION_PROMPT = `Read all text in this image, including handwriting. Transcribe it exactly, with its line \
breaks. Output only the transcribed text, without any explanation. If the image holds no text, output nothing.`;

type ModelOperations = Pick<
  Handlers<typeof contract.ai>,
  'modelStatus' | 'downloadModel' | 'cancelDownload' | 'pickModelFile' | 'genCatalog' | 'setGenModel'
>;
export interface AssistantParts {
  store: Store;
  ai: Ai;
  builtin: Pick<BuiltinAi, 'warmup' | 'dispose'>;
  models: ModelOperations;
  ocr: Pick<Ocr, 'recognize'>;
  speech: Pick<Speech, 'transcribe'>;
  questions: ReturnType<typeof createQuestions>;
  consent: DocConsentRule;
  wakeEmbedder: () => void;
  /** Another AI may be able to read messages and documents. */
  readAgain: () => void;
  toPage: Pick<ToPage, 'ai'>;
  now: () => number;
}

/** What the page asks of the AI and of the assistant's chats. */
export function assistantOperations(
  parts: AssistantParts,
): Handlers<typeof contract.assistantChats & typeof contract.speech & Pick<typeof contract, 'ai' | 'ocr'>> {
  const { store, ai, builtin, questions, consent } = parts;
  /** What is being written, by stream id. */
  const writing = new Map<string, AbortController>();

  /** The file of a picture or voice clip that is here as a whole. */
  function mediaOf(messageId: unknown, kind: 'image' | 'voice'): (StoredFile & { path: string }) | null {
    const message = store.getById(asText(messageId));
    const file = fileOf(message);
    return message?.kind === kind && file?.fstate === 'done' && file.path
      ? { ...file, path: file.path }
      : null;
  }
  /** Null for a file that is empty, too large or gone. */
  async function voiceOf(messageId: unknown) {
    const file = mediaOf(messageId, 'voice');
    const bytes = file && (await readWithin(file.path, MAX_VOICE).catch(() => null));
    return bytes ? { ...file, bytes } : null;
  }

  return {
    ai: {
      ...parts.models,
      getConfig: ai.getConfig,
      async setConfig(patch) {
        const config = await ai.setConfig(patch);
        if (config.mode === 'builtin') void builtin.warmup();
        else builtin.dispose();
        parts.readAgain();
        return config;
      },
      async test() {
        const answer = await ai.ping();
        if (answer.ok) parts.readAgain();
        return answer;
      },
      chat: options => ai.chat(readChat(options)),
      async chatStream(streamId, options) {
        const id = asText(streamId);
        const onToken = (token: string) => parts.toPage.ai.onChatToken({ streamId: id, token });
        const abort = new AbortController();
        writing.set(id, abort);
        try {
          return await ai.chat({ ...readChat(options), onToken, signal: abort.signal });
        } finally {
          writing.delete(id);
        }
      },
      embed: texts => ai.embed(Array.isArray(texts) ? texts : []),
      chatCancel(streamId) {
        writing.get(asText(streamId))?.abort();
        return true;
      },
      assistantAsk: questions.ask,
      assistantWaiting: questions.waiting,
      assistantAnswer: questions.answer,
      assistantCancel(streamId) {
        questions.cancel(streamId);
        return true;
      },
      docCloudGet: () => ({ always: consent.isAlways() }),
      docCloudSet(always) {
        consent.setAlways(always === true);
        return { always: always === true };
      },
    },

    ocr: {
      async image(messageId) {
        const file = mediaOf(messageId, 'image');
        return file ? parts.ocr.recognize(file.path) : failed('ocrNoImage');
      },
      async vision(messageId) {
        const file = mediaOf(messageId, 'image');
        if (!file) return failed('ocrNoImage');
        try {
          const bytes = await readWithin(file.path, MAX_PICTURE);
          if (!bytes) return failed('ocrFail');
          const picture = `data:${mimeOf(file.path)};base64,${bytes.toString('base64')}`;
          return await ai.vision(picture, OCR_VISION_PROMPT, { timeoutMs: MEDIA_TIMEOUT_MS });
        } catch {
          return failed('ocrNoImage'); // the user has tidied up
        }
      },
    },

    voiceAudioBytes: async messageId => (await voiceOf(messageId))?.bytes ?? null,
    sttTranscribePcm: samples =>
      samples instanceof Float32Array ? parts.speech.transcribe(samples) : failed('transcribeNoAudio'),
    async transcribeVoice(messageId) {
      const voice = await voiceOf(messageId);
      if (!voice) return failed('transcribeNoAudio');
      const { bytes, name, mime } = voice;
      const audio = { bytes, filename: name || 'voice.webm', mime: mime || 'audio/webm' };
      return ai.transcribe(audio, { timeoutMs: MEDIA_TIMEOUT_MS });
    },

    listAiChats: () => store.getAiChats(),
    createAiChat: () => store.createAiChat(randomUUID(), parts.now()),
    renameAiChat(id, name) {
      store.renameAiChat(asText(id), asText(name));
      return store.getAiChats();
    },
    deleteAiChat(id) {
      const chatId = asText(id);
      if (isAiPeer(chatId)) {
        questions.cancelAll(chatId);
        store.deleteAiChat(chatId);
      }
      return store.getAiChats();
    },

    async searchSemantic(query) {
      const words = asText(query).trim();
      if (ai.getMode() === 'off' || words.length < 2) return [];
      parts.wakeEmbedder(); // first, so that the newest message is found, too
      await store.embeddings.load();
      const answer = await ai.embed([words]);
      const vector = answer.ok ? answer.vectors[0] : undefined;
      return vector?.length ? store.embeddings.search(vector).map(({ m }) => m) : [];
    },
  };
}

/** Null for an empty file and one beyond the limit, which is never loaded. */
async function readWithin(path: string, limit: number) {
  const { size } = await stat(path);
  return size > 0 && size <= limit ? readFile(path) : null;
}

function readChat(options: unknown): AiChatOptions {
  const { system, messages, json } = fields(options);
  return {
    ...(typeof system === 'string' && { system }),
    messages: Array.isArray(messages) ? messages : [],
    json: !!json,
  };
}
