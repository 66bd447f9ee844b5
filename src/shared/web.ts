/** What browsers and Node.js both have. Their own types are left out here, so that neither's other globals slip in. */

interface Utf8Encoder {
  encode(text: string): Uint8Array;
}
interface Decoder {
  decode(bytes: Uint8Array): string;
}
interface Pieces {
  getReader(): { read(): Promise<{ done: boolean; value?: Uint8Array }>; cancel(): Promise<void> };
}
interface Sink {
  getWriter(): {
    ready: Promise<void>;
    write(piece: Uint8Array): Promise<void>;
    close(): Promise<void>;
    abort(): Promise<void>;
  };
}
export interface Transformer {
  readable: Pieces;
  writable: Sink;
}

interface Port {
  onmessage: (() => void) | null;
  postMessage(message: unknown): void;
}

const web = globalThis as unknown as {
  TextEncoder: new () => Utf8Encoder;
  TextDecoder: new (encoding?: string, options?: { fatal?: boolean; ignoreBOM?: boolean }) => Decoder;
  CompressionStream: new (format: 'deflate-raw') => Transformer;
  DecompressionStream: new (format: 'deflate-raw') => Transformer;
  setImmediate?: (run: () => void) => unknown;
  document?: unknown;
  MessageChannel: new () => { port1: Port; port2: Port };
  performance: { now(): number };
  URL: { new (address: string): { hostname: string }; canParse(address: string): boolean };
};
export const { TextEncoder, TextDecoder, CompressionStream, DecompressionStream, performance, URL } = web;

/**
 * Lets the event loop go on, so that lengthy work freezes neither the window nor the network. Not by a timer: a hidden
 * page has them run once a second. In a worker nobody waits.
 */
export const yieldNow = () =>
  new Promise<void>(resolve => {
    if (web.setImmediate) web.setImmediate(resolve);
    else if (web.document) afterOtherTasks(resolve);
    else resolve();
  });

const waiting: (() => void)[] = [];
let channel: { port1: Port; port2: Port } | undefined;
function afterOtherTasks(run: () => void) {
  if (!channel) {
    channel = new web.MessageChannel();
    channel.port1.onmessage = () => waiting.shift()!();
  }
  waiting.push(run);
  channel.port2.postMessage(0);
}
