import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { TestContext } from 'node:test';
import type { Computer } from './network.ts';
import { temporaryFolder } from './temporary-folder.ts';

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

/** On a computer of another network: a socket that is a file belongs to none. */
const DOOR = `
  const { connect, createServer } = require('node:net');
  const server = createServer(near => {
    const far = connect(process.argv[1]);
    for (const [from, to] of [[near, far], [far, near]]) from.pipe(to).on('error', () => from.destroy());
  }).listen(0, '127.0.0.1', () => console.log(server.address().port));
  process.stdin.on('end', () => process.exit()).resume();`;

/** Answers its port. */
async function openDoor(t: TestContext, computer: Computer, file: string): Promise<string> {
  const [node, args] = computer.command(process.execPath, '-e', DOOR, file);
  const door = spawn(node, args, { stdio: ['pipe', 'pipe', 'inherit'] });
  t.after(() => door.stdin.end());
  const [port] = await once(door.stdout, 'data');
  return String(port).trim();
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
  const server = createServer(async (request, response) => {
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
  });
  const file = computer && join(temporaryFolder(), 'ai.sock');
  await once(file ? server.listen(file) : server.listen(0, '127.0.0.1'), 'listening');
  const port = file ? await openDoor(t, computer, file) : (server.address() as AddressInfo).port;
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return {
    url: `http://127.0.0.1:${port}/v1`,
    /** Every request so far. */
    calls,
    chats: () => calls.filter(({ path }) => path === 'chat/completions').map(({ body }) => body),
  };
}
