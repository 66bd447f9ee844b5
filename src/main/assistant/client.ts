import { isRestrictedProviderUrl } from '../../shared/assistant.ts';
import type { AiConfig, AiMode, AiResult, AiText, AiVectors } from '../../shared/bridge/assistant.ts';
import { type Fields, fields, list } from '../../shared/fields.ts';
import { isPrivateAiUrl } from '../../shared/private-address.ts';
import { answerText } from '../answer-text.ts';
import { unlessAborted, within } from '../patience.ts';
import { BUILTIN_EMBEDDER } from './builtin/catalog.ts';
import { withoutThoughts } from './builtin/conversation.ts';
import type { AiCallOptions, AiChatOptions, BuiltinAi } from './builtin/engine.ts';
import { type AiConfigDeps, createAiConfig, type Endpoint } from './config.ts';
import { failed } from './failed.ts';
import { leadsIntoOffice } from './office-server.ts';

const CLOUD_PING_TIMEOUT = 10_000;
/** No model writes so much unless it has gone astray, and every page that shows it would have to draw it. */
const MAX_ANSWER = 50_000;
/** The restricted provider wants a limit to be named. */
const RESTRICTED_PROVIDER_MAX_TOKENS = 2048;

export interface Audio {
  bytes: Uint8Array<ArrayBuffer>;
  filename?: string;
  mime?: string;
}

/** The only way to a model, wherever it runs. Each call takes the settings as they are when it begins; none throws. */
export interface Ai {
  getMode(): AiMode;
  getConfig(): AiConfig;
  setConfig(patch: unknown): Promise<AiConfig & { keyNotKept?: true }>;
  /** An answer that says nothing is none. */
  chat(options: AiChatOptions): Promise<AiText>;
  /** Names who makes vectors now: those of another one can't be compared with them. */
  embedder(): string;
  /** One vector for each text, in their order; a server may answer fewer. */
  embed(texts: unknown[], options?: AiCallOptions): Promise<AiVectors>;
  /** Does with a picture, given as a data URL, what the instruction says. */
  vision(picture: string, instruction: string, options?: AiCallOptions): Promise<AiText>;
  transcribe(audio: Audio, options?: AiCallOptions): Promise<AiText>;
  /** Asks for a word, to try the connection. */
  ping(): Promise<AiResult>;
  /** Whether what the AI is given goes beyond the office network. */
  leavesOffice(): boolean;
}

export function createAi(deps: AiConfigDeps & { builtin: Pick<BuiltinAi, 'ready' | 'chat' | 'embed'> }): Ai {
  const { builtin } = deps;
  const { endpoint, transcribeModel, ...config } = createAiConfig(deps);
  const isBuiltin = () => config.getMode() === 'builtin';

  async function complete(
    server: Endpoint,
    request: { messages: unknown[]; [option: string]: unknown },
    options: AiCallOptions,
  ): Promise<AiText> {
    const answer = await post(server, 'chat/completions', { model: server.model, ...request }, options);
    if (!answer.ok) return answer;
    const { choices } = answer.data;
    const { message, finish_reason: reason } = fields(list(choices)[0]);
    const { content } = fields(message);
    if (typeof content !== 'string') return failed('badResponse');
    const text = withoutThoughts(content);
    const isCut = reason === 'length' || text.length > MAX_ANSWER;
    return { ok: true, text: text.slice(0, MAX_ANSWER), ...(isCut && { isCut }) };
  }

  async function chat(options: AiChatOptions): Promise<AiText> {
    const answer = await (isBuiltin() ? builtin.chat(options) : askServer(options));
    return answer.ok && !answer.text.trim() ? failed('badResponse') : answer;
  }

  async function askServer(options: AiChatOptions, to = endpoint()): Promise<AiText> {
    const { system, messages, json, ...call } = options;
    if ('error' in to) return to;
    const request = {
      messages: [...(system ? [{ role: 'system', content: system }] : []), ...messages],
      ...(isRestrictedProviderUrl(to.url) && { max_tokens: RESTRICTED_PROVIDER_MAX_TOKENS }),
    };
    if (!json) return complete(to, request, call);
    const answer = await complete(to, { ...request, response_format: { type: 'json_object' } }, call);
    // Some servers refuse that wish. The instruction asks for the same.
    return !answer.ok && answer.error === 'ai.err.http' ? complete(to, request, call) : answer;
  }

  /** A model that writes makes no vectors in the cloud, and only one can be set. */
  const isMadeHere = (url: string) =>
    (isRestrictedProviderUrl(url) || config.getMode() === 'cloud') && builtin.ready('embed');

  return {
    ...config,
    chat,

    embedder() {
      const to = isBuiltin() ? null : endpoint();
      if (!to || 'error' in to || isMadeHere(to.url)) return BUILTIN_EMBEDDER;
      return `${config.getMode()}:${to.url}#${to.model}`;
    },

    async embed(texts, options = {}) {
      if (isBuiltin()) return builtin.embed(texts, options);
      const to = endpoint();
      if ('error' in to) return to;
      if (!texts.length) return { ok: true, vectors: [] };
      if (isMadeHere(to.url)) return builtin.embed(texts, options);
      if (isRestrictedProviderUrl(to.url)) return failed('embedUnsupported');
      const answer = await post(to, 'embeddings', { model: to.model, input: texts.map(String) }, options);
      return answer.ok ? vectorsOf(answer.data) : answer;
    },

    async vision(picture, instruction, options = {}) {
      if (isBuiltin()) return failed('visionUnsupported');
      const to = endpoint();
      if ('error' in to) return to;
      const content = [
        { type: 'text', text: instruction },
        { type: 'image_url', image_url: { url: picture } },
      ];
      return complete(to, { messages: [{ role: 'user', content }] }, options);
    },

    async transcribe({ bytes, filename = 'audio.webm', mime = 'audio/webm' }, options = {}) {
      if (isBuiltin()) return failed('transcribeUnsupported');
      const to = endpoint();
      if ('error' in to) return to;
      if (isRestrictedProviderUrl(to.url)) return failed('transcribeUnsupported');
      const form = new FormData();
      form.set('model', transcribeModel());
      form.set('file', new Blob([bytes], { type: mime }), filename);
      const answer = await post(to, 'audio/transcriptions', form, options);
      if (!answer.ok) return answer;
      const { text } = answer.data;
      return typeof text === 'string' ? { ok: true, text: text.trim() } : failed('badResponse');
    },

    async ping() {
      const mode = config.getMode();
      const question = {
        messages: [{ role: 'user' as const, content: 'ping' }],
        timeoutMs: mode === 'cloud' ? CLOUD_PING_TIMEOUT : undefined,
      };
      const to = endpoint();
      const answer = await chat(question);
      if (answer.ok) return { ok: true };
      // Many type in the address without the version, under which most servers answer.
      if (isBuiltin() || 'error' in to || !WITHOUT_PATH.test(to.url) || !NOTHING_THERE.has(answer.error))
        return answer;
      const url = joinUrl(to.url, 'v1');
      const isThere = (await askServer(question, { ...to, url })).ok;
      const now = endpoint();
      if (!isThere || 'error' in now || now.url !== to.url) return answer;
      await config.setConfig({ [mode === 'cloud' ? 'cloudUrl' : 'localUrl']: url });
      return { ok: true };
    },
  };
}

const WITHOUT_PATH = /^\w+:\/\/[^/]+\/*$/;
/** What a server says, or seems to, at an address that it doesn't know. */
const NOTHING_THERE = new Set(['ai.err.badResponse', 'ai.err.http', 'ai.err.model']);

/** Servers may answer in any order. */
function vectorsOf({ data }: Fields): AiVectors {
  if (!Array.isArray(data)) return failed('badResponse');
  const vectors = data
    .map(fields)
    .sort((a, b) => (Number(a.index) || 0) - (Number(b.index) || 0))
    .map(({ embedding }) => embedding);
  return vectors.every(isVector) ? { ok: true, vectors } : failed('badResponse');
}
const isVector = (value: unknown): value is number[] => Array.isArray(value) && value.every(Number.isFinite);

/** What the user can do something about, by the status of the answer. */
const REFUSALS: { [status: number]: Parameters<typeof failed>[0] } = {
  401: 'key',
  403: 'key',
  404: 'model',
  429: 'busy',
  503: 'busy', // it may be loading its model
};

/** Logs neither what is sent nor what comes back. */
async function post(
  server: Endpoint,
  path: string,
  body: object,
  { signal, timeoutMs = server.timeoutMs }: AiCallOptions,
): Promise<AiResult<{ data: Fields }>> {
  const isForm = body instanceof FormData;
  const ending = within(timeoutMs, signal);
  try {
    if (isPrivateAiUrl(server.url) && !(await unlessAborted(ending, leadsIntoOffice(server.url)))) {
      console.error('[ai] the name of the server leads out of the office');
      return failed('network');
    }
    const key = await server.key();
    const response = await server.fetch(joinUrl(server.url, path), {
      method: 'POST',
      headers: {
        ...(!isForm && { 'Content-Type': 'application/json' }),
        ...(key && { Authorization: `Bearer ${key}` }),
      },
      body: isForm ? body : JSON.stringify(body, wellFormed),
      redirect: 'manual', // or the key would travel to another host
      signal: ending,
    });
    if (!response.ok) {
      response.body?.cancel().catch(() => {}); // nobody reads it
      console.error('[ai] HTTP', response.status);
      return failed(REFUSALS[response.status] ?? 'http');
    }
    const text = await answerText(response);
    return text === null ? failed('badResponse') : { ok: true, data: fields(JSON.parse(text)) };
  } catch (error) {
    if (signal?.aborted) return failed('cancelled');
    if (ending.aborted) return failed('timeout');
    if (error instanceof SyntaxError) return failed('badResponse');
    console.error(isForm ? '[ai] transcribe network error' : '[ai] network error');
    return failed('network');
  }
}

/** A text that was cut in the middle of an emoji makes some servers fail. */
const wellFormed = (_key: string, value: unknown) =>
  typeof value === 'string' ? value.replace(/\p{Surrogate}/gu, '\ufffd') : value;

const joinUrl = (base: string, path: string) => `${base.replace(/\/+$/, '')}/${path}`;
