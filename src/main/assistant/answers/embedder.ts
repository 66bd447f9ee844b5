import type { Store } from '../../store/store.ts';
import type { Ai } from '../client.ts';

/** Of the newest messages so many can be found by meaning. */
const RECENT = 10_000;
const BATCH = 32;
/** Lets everything else have its turn. */
const PAUSE_MS = 400;
/** Many texts on a slow computer take longer than a question may. */
const TIMEOUT_MS = 120_000;
/** For a server that takes only a few calls in a while. */
const BUSY_MS = 60_000;
/** For a server that only writes: each new message would bring it the old ones again. */
const REST_MS = 10 * 60_000;
/** Every model has room for so many. */
const SAFE_CHARS = 1_000;
/** What a model answers to a text that it can't take, though also for reasons of its own. */
const REFUSALS = ['http', 'key', 'model', 'badResponse', 'builtinFail'].map(reason => `ai.err.${reason}`);

/** The flag that tells whose vectors are stored. */
const MADE_BY = 'ai.embedder';

interface Waiting {
  id: string;
  text: string;
}

/** Gives each text message its vector, a few at a time, whenever something wakes it. */
export function createEmbedder(deps: {
  store: Pick<Store, 'embeddings' | 'getFlag' | 'setFlag'>;
  ai: Pick<Ai, 'getMode' | 'embed' | 'embedder'>;
  pauseMs?: number;
}) {
  const { store, ai, pauseMs = PAUSE_MS } = deps;
  /** Ends what the AI was asked for. */
  let calls = new AbortController();
  let isStopped = false;
  let isRunning = false;
  let next: NodeJS.Timeout | undefined;
  /** How often in a row a model has refused any text, and until when nobody asks it again. */
  let refusal = { embedder: '', count: 0, until: 0 };
  /** Of the stored vectors, once this run has seen one. */
  let length: number | undefined;
  /** Texts that the model can't take. They wait for the next start. */
  const refused = new Set<string>();

  const batch = (): Waiting[] =>
    store.embeddings
      .pending(RECENT, BATCH + refused.size)
      .filter(({ id }) => !refused.has(id))
      .slice(0, BATCH);

  /** Answers whether any text got its vector; a server may answer empty ones by mistake. */
  async function keep(texts: Waiting[], vectors: number[][]): Promise<boolean> {
    if (vectors.length !== texts.length) return false;
    const filled = texts.flatMap(({ id }, i) => (vectors[i]!.length ? [{ id, vector: vectors[i]! }] : []));
    const now = filled[0]?.vector.length;
    // Under the same name may stand another model by now.
    if (now && now !== length) await store.embeddings.forget(now);
    length = now ?? length;
    if (isStopped) return false;
    for (const { id, vector } of filled) store.embeddings.set(id, vector);
    return filled.length > 0;
  }

  /** Whether the model takes texts at all; then the length of its vectors. */
  async function probe(): Promise<number> {
    const embedder = ai.embedder();
    const answer = await ai.embed(['ok'], { signal: calls.signal });
    const length = answer.ok ? (answer.vectors[0]?.length ?? 0) : 0;
    const isRefused = answer.ok ? !length : REFUSALS.includes(answer.error);
    const count = isRefused ? (refusal.embedder === embedder ? refusal.count : 0) + 1 : 0;
    refusal = { embedder, count, until: count > 1 ? performance.now() + REST_MS : 0 };
    return length;
  }

  /** Answers whether the vectors that are here can be compared with those to come. */
  async function isReady(): Promise<boolean> {
    const embedder = ai.embedder();
    const known = store.getFlag(MADE_BY);
    if (known === embedder) return true;
    const length = await probe();
    if (!length || ai.embedder() !== embedder) return false;
    // Older versions didn't note who has made them.
    await store.embeddings.forget(known ? undefined : length);
    store.setFlag(MADE_BY, embedder);
    refused.clear();
    return true;
  }

  /** One text beyond the model's limits spoils its whole batch, and would keep all others waiting for ever. */
  async function keepEach(texts: Waiting[]): Promise<boolean> {
    if (!(await probe())) return false; // It isn't the texts.
    for (const each of texts) {
      const answer = await ai.embed([each.text.slice(0, SAFE_CHARS)], { signal: calls.signal });
      if (!answer.ok && !REFUSALS.includes(answer.error)) return false;
      if (!answer.ok || !(await keep([each], answer.vectors))) refused.add(each.id);
    }
    return true;
  }

  /** Answers how long to wait before the next texts; nothing when none can follow. */
  async function embedSome(signal: AbortSignal): Promise<number | undefined> {
    await store.embeddings.load();
    if (!(await isReady())) return;
    const embedder = ai.embedder();
    const waiting = batch();
    if (!waiting.length) return;
    const texts = waiting.map(({ text }) => text);
    const answer = await ai.embed(texts, { signal, timeoutMs: TIMEOUT_MS });
    if (ai.embedder() !== embedder) return pauseMs; // the user has chosen another one meanwhile
    if (answer.ok) return (await keep(waiting, answer.vectors)) ? pauseMs : undefined;
    if (answer.error === 'ai.err.busy') return BUSY_MS;
    if (REFUSALS.includes(answer.error) && (await keepEach(waiting))) return pauseMs;
  }

  async function tick(): Promise<void> {
    if (isRunning || isStopped || ai.getMode() === 'off') return;
    if (refusal.embedder === ai.embedder() && performance.now() < refusal.until) return;
    clearTimeout(next);
    isRunning = true;
    const { signal } = calls;
    try {
      const waitMs = await embedSome(signal);
      if (waitMs !== undefined && !signal.aborted) next = setTimeout(tick, waitMs);
    } finally {
      isRunning = false;
      if (signal.aborted) void tick();
    }
  }

  return {
    /** Does nothing while it is at work, or when AI is off. */
    tick: () => void tick(),
    /** The AI was set up anew, and may take now what it has refused. */
    retry(): void {
      refusal.until = 0;
      calls.abort(); // the old one may hang for minutes
      calls = new AbortController();
      void tick();
    },
    stop(): void {
      isStopped = true;
      calls.abort();
      clearTimeout(next);
    },
  };
}
