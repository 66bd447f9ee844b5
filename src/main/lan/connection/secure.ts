/** How devices connect: each has a certificate of its own, by whose fingerprint the others know it, and no authority. */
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

export function createSecureServer(options: OwnKey & TlsOptions, take: (socket: TLSSocket) => void): Server {
  const asked = { requestCert: true, rejectUnauthorized: false, handshakeTimeout: HANDSHAKE_TIMEOUT_MS };
  const server = createServer({ ...options, ...asked }, take);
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
