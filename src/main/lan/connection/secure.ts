/** How devices connect: each has a certificate of its own, by whose fingerprint the others know it, and no authority. */
import { randomUUID } from 'node:crypto';
import {
  connect,
  createSecureContext,
  createServer,
  type Server,
  type TLSSocket,
  type TlsOptions,
} from 'node:tls';

/** Far more than the slowest computer needs. */
const HANDSHAKE_TIMEOUT_MS = 10_000;
/** The fastest first: Node's own choice can make a handshake three times as long. */
export const CURVES = 'X25519:P-256:P-384';

interface OwnKey {
  /** PEM. */
  key: string;
  cert: string;
}

/** Names that are being called, each with the certificate of whoever calls. */
const calls = new Map<string, string>();

/**
 * A name to call another device by, to be asked for afterwards whether the call has led back. Anybody can pass it on to a
 * port of this device, which would take itself for the other one; but they can't keep from it which name was called.
 */
export function createCallName({ cert }: OwnKey): { name: string; hasLedBack: () => boolean } {
  const name = `${randomUUID()}.talvero`;
  calls.set(name, cert);
  return { name, hasLedBack: () => !calls.delete(name) };
}

export function createSecureServer(own: OwnKey, take: (socket: TLSSocket) => void): Server {
  const options: TlsOptions = {
    ...own,
    requestCert: true,
    rejectUnauthorized: false,
    handshakeTimeout: HANDSHAKE_TIMEOUT_MS,
    SNICallback(name, goOn) {
      if (calls.get(name) === own.cert) calls.delete(name);
      goOn(null);
    },
  };
  const server = createServer(options, take);
  // Node only reports who never finishes the handshake, and leaves the connection open.
  server.on('tlsClientError', (_, socket) => socket.destroy());
  return server;
}

/** Makes the function that calls other devices. */
export function createCaller(own: OwnKey) {
  const secureContext = createSecureContext({ ...own, ecdhCurve: CURVES });
  return (address: { host: string; port: number; servername?: string }): TLSSocket =>
    connect({ ...address, secureContext, rejectUnauthorized: false });
}
