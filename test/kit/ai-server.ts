import type { IncomingHttpHeaders, RequestListener } from 'node:http';
import { text } from 'node:stream/consumers';
import type { TestContext } from 'node:test';
import { openHttpServer } from './http-server.ts';
import type { Computer } from './network.ts';

export interface AiServerCall {
  /** What follows "/v1/", such as "chat/completions". */
  path: string;
  headers: IncomingHttpHeaders;
  /** The parsed body; a form is left as it came. */
  body: any;
}

const DIMENSIONS = 256;

/** Counts the words, whatever their accents: texts with common words are near each other. */
export function vectorOf(words: string): number[] {
  const vector = new Array<number>(DIMENSIONS).fill(0);
  const plain = words.normalize('NFD').replace(/\p{M}/gu, '').replace(/đ/gi, 'd').toLowerCase();
  for (const word of plain.match(/[\p{L}\p{N}]+/gu) ?? []) {
    let hash = 7;
    for (const letter of word) hash = (hash * 31 + letter.codePointAt(0)!) % 1_000_003;
    vector[hash % DIMENSIONS]! += 1;
  }
  return vector;
}

/**
 * An AI server on this computer, for `ai.setConfig({ mode: 'local', localUrl: server.url })`. Its vectors know common
 * words; it says what `answer` gives, and hears and sees `answer` too. Without one it repeats the question. It stands on
 * a computer of the test's network, if one is given.
 */
export async function openAiServer(
  t: TestContext,
  answer: (call: AiServerCall) => string | Promise<string> = ({ body }) =>
    String(body.messages?.at(-1).content ?? 'Xin chào'),
  computer?: Computer,
) {
  const calls: AiServerCall[] = [];
  const serve: RequestListener = async (request, response) => {
    const sent = await text(request);
    const isJson = request.headers['content-type'] === 'application/json';
    const call = {
      path: request.url!.replace('/v1/', ''),
      headers: request.headers,
      body: isJson ? JSON.parse(sent) : sent,
    };
    calls.push(call);
    const reply = async () => {
      if (call.path === 'embeddings')
        return {
          data: call.body.input.map((input: string, index: number) => ({
            index,
            embedding: vectorOf(input),
          })),
        };
      const said = await answer(call);
      return call.path === 'chat/completions'
        ? { choices: [{ message: { content: said } }] }
        : { text: said };
    };
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify(await reply()));
  };
  return {
    url: `${await openHttpServer(t, serve, computer)}/v1`,
    /** Every request so far. */
    calls,
    chats: () => calls.filter(({ path }) => path === 'chat/completions').map(({ body }) => body),
  };
}
