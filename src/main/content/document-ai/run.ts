/*
 * Puts a document to a model in as many questions as its plan has parts, and makes one result of
 * the answers. A summary takes one more question to merge the partial ones, translations are
 * joined in order, and tasks are gathered in one map. The questions go one after another through
 * `ask`, which throws a Refusal when one fails; that leaves the loops and becomes an error code at
 * the end.
 */
import { AI_LANG_NAMES, type WorkItem } from '../../../shared/assistant.ts';
import type { AiMode } from '../../../shared/bridge/assistant.ts';
import type { DocAiKind } from '../../../shared/bridge/content.ts';
import { isLocale } from '../../../shared/texts.ts';
import { addItem, MOST_ITEMS, parseWorkItems } from '../../../shared/work-items.ts';
import type { Ai } from '../../assistant/client.ts';
import { limitsFor, planDocAi } from './parts.ts';
import { summarySystem, tasksSystem, translateSystem } from './prompts.ts';

/** For a server of the office the client has a longer limit. */
const TIMEOUT = 90_000;
/**
 * Used for the streamed gap as well as for the joined text, so that both read the same.
 */
const BETWEEN_PARTS = '\n\n';

export interface DocAiRequest {
  kind: DocAiKind;
  /** The whole document's. */
  text: string;
  /**
   * Decides on the size and number of the parts, and on the time limit.
   */
  mode: AiMode;
  /** To translate into. */
  lang?: string;
  signal?: AbortSignal;
  /**
   * Hears only what belongs to the final text: nothing of partial summaries, and nothing of tasks.
   */
  onToken?: (token: string) => void;
  /** A question to the model begins, one of `total`. */
  onProgress?: (step: number, total: number) => void;
}

/** Ends the run with a code that the page has a text for. */
class Refusal extends Error {}

/** Goes through a document part by part. One question that fails ends it all. */
export async function runDocAi({ chat }: Pick<Ai, 'chat'>, request: DocAiRequest) {
  const { kind, mode, signal, onToken } = request;
  const timeoutMs = mode === 'local' ? undefined : TIMEOUT;
  const { chunks, ...extent } = planDocAi(request.text, kind, mode);
  const parts = chunks.length;

  async function ask(system: string, content: string, how: { onToken?: typeof onToken; json?: true } = {}) {
    let isStreamed = false;
    const take = (token: string) => {
      isStreamed = true;
      how.onToken?.(token);
    };
    const messages = [{ role: 'user' as const, content }];
    // `onToken` has to come after the spread, or the caller's own would replace `take` and a
    // streamed answer would be sent a second time as a whole.
    const answer = await chat({ system, messages, signal, timeoutMs, ...how, onToken: how.onToken && take });
    // Looked at before the answer, so a stopped run ends as cancelled even if the model answered
    // or failed otherwise.
    if (signal?.aborted) throw new Refusal('ai.err.cancelled');
    if (!answer.ok) throw new Refusal(answer.error);
    const text = answer.text.trim() + (answer.isCut ? ' …' : '');
    if (!isStreamed) how.onToken?.(text); // servers send no pieces
    return text;
  }

  async function summarize(): Promise<string> {
    // A single part needs no merge, and no step is announced for it.
    if (parts === 1) return ask(summarySystem(false), chunks[0]!, { onToken });
    const summaries: string[] = [];
    for (const [i, chunk] of chunks.entries()) {
      request.onProgress?.(i + 1, parts + 1);
      summaries.push(`Part ${i + 1}:\n${await ask(summarySystem(false), chunk)}`);
    }
    request.onProgress?.(parts + 1, parts + 1);
    // The merge is one question too, so its input must keep to the size of one part.
    const together = joinWithin(summaries, limitsFor(kind, mode).chunkChars);
    return ask(summarySystem(true), together, { onToken });
  }

  async function translate(language: string): Promise<string> {
    const translations: string[] = [];
    for (const [i, chunk] of chunks.entries()) {
      request.onProgress?.(i + 1, parts);
      if (i > 0) onToken?.(BETWEEN_PARTS);
      translations.push(await ask(translateSystem(language), chunk, { onToken }));
    }
    return translations.join(BETWEEN_PARTS);
  }

  async function findWork(): Promise<WorkItem[]> {
    const items = new Map<string, WorkItem>();
    for (const [i, chunk] of chunks.entries()) {
      request.onProgress?.(i + 1, parts);
      const found = parseWorkItems(await ask(tasksSystem(new Date()), chunk, { json: true }));
      if (!found) throw new Refusal('ai.err.badResponse');
      for (const item of found) addItem(items, item);
      // Enough was found, so the parts that are left aren't asked. The last one may have gone past
      // the limit, hence the slice below.
      if (items.size >= MOST_ITEMS) break;
    }
    return [...items.values()].slice(0, MOST_ITEMS);
  }

  const write = () => {
    if (kind === 'summary') return summarize();
    // Also refuses a missing language, and keeps foreign keys out of the lookup below.
    if (!isLocale(request.lang)) throw new Refusal('fm.ai.err.lang');
    return translate(AI_LANG_NAMES[request.lang]);
  };

  async function result(): Promise<{ text: string } | { items: WorkItem[] }> {
    // Comes first, so that `summarize` can rely on there being a first chunk.
    if (!parts) throw new Refusal('fm.ai.err.empty');
    if (kind === 'tasks') return { items: await findWork() };
    return { text: await write() };
  }

  try {
    return { ok: true as const, kind, ...(await result()), ...extent, parts };
  } catch (error) {
    if (error instanceof Refusal) return { ok: false as const, error: error.message };
    throw error;
  }
}

/** Every part keeps its share, so that the end of a long document isn't forgotten. */
function joinWithin(summaries: string[], maxChars: number): string {
  const whole = summaries.join(BETWEEN_PARTS);
  if (whole.length <= maxChars) return whole;
  // With 16 summaries and 6,000 characters each gets 375 - 2 = 373, and with 15 gaps that makes
  // 5,998. Room that a short summary leaves isn't given to the others.
  const share = Math.floor(maxChars / summaries.length) - BETWEEN_PARTS.length;
  return summaries.map(summary => summary.slice(0, share)).join(BETWEEN_PARTS);
}
