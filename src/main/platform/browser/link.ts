import { hash, randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { basename, dirname } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { BLOCK, createFrameReader, FRAME_MAX, REPLACED, toFrames } from '../../../bridge/wire.ts';
import { MIB } from '../../../shared/units.ts';
import { listen } from '../../listen.ts';
import { answerCall } from '../answer.ts';
import { type Answer, asset, readAsset, readMedia, refusal } from '../assets.ts';
import type { Handlers, WindowOptions } from '../types.ts';

/** So long a page that is replaced may take to end its call. */
const LEAVE_MS = 2_000;

/** The page fetches a block of so many bytes: see `BLOCK`. */
const FETCHED_FROM = 4 * MIB;

interface LinkOptions {
  /** Every answer waits for it: the browser asks before the back end is there. */
  window: () => Promise<Pick<WindowOptions, 'icon' | 'root' | 'localeData' | 'media'>>;
  /** The page's half of the bridge. */
  script: Buffer | string;
  /** Looked up at each call, since most are added later. */
  handlers: Handlers;
  /** Stores a file that an ordinary browser hands over and answers its path. */
  upload: (name: string, body: Readable) => Promise<string>;
  connected: () => void;
  disconnected: () => void;
  /** 0 for any free port. */
  port: number;
}

/**
 * Serves the page's files to anyone on this computer, and the bridge and the user's files only to whoever knows the
 * token of this start.
 */
export async function openLink(options: LinkOptions) {
  const { handlers } = options;
  const token = randomBytes(32).toString('hex');
  // An address can be copied out of the page, so media have a token that opens nothing else.
  const mediaRoot = `/media/${randomBytes(32).toString('hex')}/`;

  const server = createServer((request, response) => {
    const block = blocks.get(request.url!);
    if (block && blocks.delete(request.url!))
      return void response.writeHead(200, { 'Cache-Control': 'no-store' }).end(block);
    answer(request)
      .catch(error => {
        console.error('[window]', error);
        return refusal(500);
      })
      .then(found => reply(request, response, found))
      .catch(() => response.destroy()); // the page gave up before the end
  });
  const port = await listen(server, options.port, '127.0.0.1', options.port && options.port - 1);
  const origin = `http://127.0.0.1:${port}`;
  const hosts = [`127.0.0.1:${port}`, `localhost:${port}`];
  const isOwnHost = (request: IncomingMessage) => hosts.includes(request.headers.host ?? '');
  const isOwnPage = (request: IncomingMessage) =>
    isOwnHost(request) && request.headers.origin === `http://${request.headers.host}`;

  async function answer(request: IncomingMessage): Promise<Answer> {
    // A foreign name that was made to point here would give a foreign page our origin.
    if (!isOwnHost(request)) return refusal(421);
    const window = await options.window();
    const path = request.url!.split('?')[0]!;
    if (request.method === 'POST' && path.startsWith('/upload/')) {
      if (!isOwnPage(request) || !isSame(request.headers.authorization, token)) return refusal(403);
      return asset(
        'path.json',
        JSON.stringify(await options.upload(decodeURIComponent(path.slice(8)), request)),
      );
    }
    if (request.method !== 'GET' && request.method !== 'HEAD') return refusal(405);
    if (path.startsWith('/media/')) {
      if (!isSame(path.slice(0, mediaRoot.length), mediaRoot)) return refusal(403);
      return readMedia(window.media, path.slice(mediaRoot.length), request.headers.range);
    }
    // A page that has lost its connection asks whether this is still the one that it belongs to.
    if (path.startsWith('/proof/'))
      return asset('proof', hash('sha256', path.slice('/proof/'.length) + token, 'buffer'));
    if (path === '/favicon.ico') return readAsset(dirname(window.icon), `/${basename(window.icon)}`);
    if (path === '/bridge.js')
      return asset(
        'bridge.js',
        `const LOCALE_DATA=${JSON.stringify(window.localeData())};\n${options.script}`,
      );
    const found = await readAsset(window.root, path);
    if (!found.headers['Content-Security-Policy']) return found;
    return {
      ...found,
      body: found.body.toString().replace('<head>', '<head><script src="/bridge.js"></script>'),
    };
  }

  /** By the address that a page was told. */
  const blocks = new Map<string, Uint8Array>();
  function post(socket: WebSocket, message: object) {
    for (const frame of toFrames(message)) {
      if (typeof frame === 'string' || frame.length < FETCHED_FROM) {
        socket.send(frame);
        continue;
      }
      const address = `${BLOCK}${randomBytes(32).toString('hex')}`;
      blocks.set(address, frame);
      socket.send(address);
    }
  }

  let page: WebSocket | null = null;
  const bridge = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: FRAME_MAX });
  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => socket.destroy()); // nobody else listens here, and whoever dials could end the program
    const given = request.headers['sec-websocket-protocol'];
    if (request.url !== '/bridge' || !isOwnPage(request) || !isSame(given, token))
      return void socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
    bridge.handleUpgrade(request, socket, head, accept);
  });

  function leave() {
    if (page) options.disconnected();
    page = null;
    blocks.clear();
  }

  /** It ends its call by itself and closes; its last words are still heard. */
  function replace(old: WebSocket) {
    post(old, { stream: 'host.replaced' });
    setTimeout(() => old.close(REPLACED), LEAVE_MS).unref();
  }

  function accept(socket: WebSocket) {
    const write = (message: object) => post(socket, message);
    const call = async (message: unknown) => {
      const found = await answerCall(handlers, message, write);
      if (!found) return socket.close(1007, 'no call');
      try {
        write(found);
      } catch (error) {
        write({ id: (found as { id: number }).id, error: String(error) }); // the result is no plain data
      }
    };
    const read = createFrameReader(message => void call(message));
    // There is one window: with two pages, one could decline the call that the other has taken.
    if (page) replace(page);
    leave();
    page = socket;
    socket.on('error', () => socket.terminate());
    socket.on('close', () => page === socket && leave());
    socket.on('message', (data: Buffer, isBinary) => {
      try {
        read(isBinary ? data : data.toString());
      } catch {
        socket.close(1007, 'malformed');
      }
    });
    write({ stream: 'host.media', payload: mediaRoot });
    options.connected();
  }

  return {
    port,
    origin,
    token,
    get connected() {
      return !!page;
    },
    send(stream: string, payload?: unknown) {
      if (page) post(page, { stream, payload });
    },
    close() {
      page?.terminate();
      server.close();
      server.closeAllConnections();
    },
  };
}
export type Link = Awaited<ReturnType<typeof openLink>>;

function isSame(given: string | undefined, secret: string) {
  const bytes = Buffer.from(given ?? '');
  const known = Buffer.from(secret);
  return bytes.length === known.length && timingSafeEqual(bytes, known);
}

async function reply(request: IncomingMessage, response: ServerResponse, { status, headers, body }: Answer) {
  if (!(body instanceof Readable)) {
    // What hasn't changed since the last start needs no reading: the browser has even kept it compiled.
    const ETag = `"${hash('sha256', body, 'base64url')}"`;
    const isKnown = status === 200 && request.headers['if-none-match'] === ETag;
    response.writeHead(isKnown ? 304 : status, { ...headers, ETag });
    return void response.end(isKnown || request.method === 'HEAD' ? undefined : body);
  }
  response.writeHead(status, headers);
  if (request.method !== 'HEAD') return pipeline(body, response);
  body.destroy();
  response.end();
}
