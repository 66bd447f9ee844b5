/** A program of its own that runs one model, or answers one question about this computer or a file. */
import { availableParallelism } from 'node:os';
import {
  getLlama,
  type Llama,
  LlamaChatSession,
  type LlamaContext,
  type LlamaEmbeddingContext,
} from 'node-llama-cpp';
import { performTasks } from '../../engine-process.ts';
import { unlessAborted } from '../../patience.ts';
import type { BuiltinKind } from './catalog.ts';
import { type Question, withinRoom } from './conversation.ts';
import type { ModelAnswer, ModelTask, RuntimeGpu } from './runtime.ts';

/** Room for five passages of documents and a few turns of Vietnamese. */
const GEN_CONTEXT = 4096;
/** A passage of a document has 450 to 600 tokens. */
const EMBED_CONTEXT = 1024;
/** What the model itself puts around a text. */
const AROUND_TEXT = 4;
const MAX_GEN_TOKENS = 512;
/** Tokens may join differently where texts meet. */
const SPARE_TOKENS = 32;

const [, , purpose, path = '', threads, place] = process.argv;

performTasks(perform);

async function perform(task: ModelTask, signal: AbortSignal, say: (piece: string) => void) {
  if (purpose === 'gpu') return readGpu();
  if (purpose === 'check') return check();
  // Whoever stops doesn't wait for a model that is still being loaded; the next question finds it.
  if ('answer' in task) return answer(await unlessAborted(signal, writer()), task.answer, signal, say);
  if ('embed' in task) return embed(await unlessAborted(signal, embedder()), task.embed);
  await unlessAborted<unknown>(signal, purpose === 'gen' ? writer() : embedder());
}

const writer = loadedOnce(async llama => {
  const gpuLayers = { fitContext: { contextSize: GEN_CONTEXT } };
  const model = await llama.loadModel({ modelPath: path, gpuLayers });
  return model.createContext({ contextSize: GEN_CONTEXT });
});
const embedder = loadedOnce(async llama => {
  const gpuLayers = { fitContext: { contextSize: EMBED_CONTEXT, embeddingContext: true } };
  const model = await llama.loadModel({ modelPath: path, gpuLayers });
  // It has to see a text at once, or the vector is that of the text's end.
  return model.createEmbeddingContext({ contextSize: EMBED_CONTEXT, batchSize: EMBED_CONTEXT });
});

async function answer(
  context: LlamaContext,
  asked: Question,
  signal: AbortSignal,
  onTextChunk: (piece: string) => void,
): Promise<ModelAnswer> {
  const { model } = context;
  const { system, history, text } = withinRoom(asked, GEN_CONTEXT - MAX_GEN_TOKENS - SPARE_TOKENS, {
    count: text => model.tokenize(text).length,
    end: (text, count) => model.detokenize(model.tokenize(text).slice(-count)),
  });
  const sequence = context.getSequence();
  try {
    const session = new LlamaChatSession({ contextSequence: sequence, systemPrompt: system || undefined });
    if (history.length) {
      const turns = history.map(({ by, text }) =>
        by === 'user' ? { type: by, text } : { type: by, response: [text] },
      );
      session.setChatHistory(system ? [{ type: 'system', text: system }, ...turns] : turns);
    }
    const { responseText, stopReason } = await session.promptWithMeta(text, {
      signal,
      maxTokens: MAX_GEN_TOKENS,
      budgets: { thoughtTokens: 0 },
      onTextChunk,
    });
    return { text: responseText, isCut: stopReason === 'maxTokens' };
  } finally {
    await sequence.dispose(); // The next question needs it.
  }
}

async function embed(context: LlamaEmbeddingContext, text: string): Promise<number[]> {
  const { model } = context;
  const tokens = model.tokenize(text).slice(0, EMBED_CONTEXT - AROUND_TEXT);
  // Blanks alone may be no token at all, for which there would be no vector.
  if (!tokens.length && model.tokens.bos !== null) tokens.push(model.tokens.bos);
  return [...(await context.getEmbeddingFor(tokens)).vector];
}

async function readGpu(): Promise<RuntimeGpu | null> {
  const llama = await startRuntime();
  if (!llama.gpu) return null;
  const { total } = await llama.getVramState();
  return { backend: llama.gpu, names: await llama.getGpuDeviceNames(), vramBytes: total };
}

/**
 * What the model in a file is for, or null for no whole model. Even for the words alone, the runtime compares the file's
 * length with what it should hold.
 */
async function check(): Promise<BuiltinKind | null> {
  const llama = await startRuntime();
  const model = await llama.loadModel({ modelPath: path, vocabOnly: true }).catch(() => null);
  if (!model) return null;
  const { metadata, architectureMetadata } = model.fileInfo;
  const isEmbedder =
    /bert|embed/.test(metadata.general.architecture) || 'pooling_type' in architectureMetadata;
  return isEmbedder ? 'embed' : 'gen';
}

async function startRuntime() {
  const gpu = place === 'processor' ? false : 'auto';
  const llama = await getLlama({ build: 'never', skipDownload: true, gpu });
  llama.maxThreads = Number(threads) || ownThreads(llama.cpuMathCores);
  return llama;
}

/**
 * The threads of a model wait for each other. As soon as one of them has no processor to itself, all become many times
 * slower. So the two models share the processors, and the one that writes leaves some to the rest of the computer.
 */
function ownThreads(mathCores: number): number {
  const all = availableParallelism();
  const writing = Math.min(mathCores, all - Math.ceil(all / 4));
  return Math.max(1, purpose === 'gen' ? writing : all - writing);
}

/** After a failure, which leaves nothing in memory, the next question tries again. */
function loadedOnce<T>(load: (llama: Llama) => Promise<T>): () => Promise<T> {
  let loaded: Promise<T> | undefined;
  async function begin() {
    const llama = await startRuntime();
    try {
      return await load(llama);
    } catch (error) {
      await llama.dispose();
      throw error;
    }
  }
  return () => {
    loaded ??= begin().catch(error => {
      loaded = undefined;
      throw error;
    });
    return loaded;
  };
}
