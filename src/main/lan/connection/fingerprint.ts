import { X509Certificate } from 'node:crypto';
import type { TLSSocket } from 'node:tls';

/**
 * The fingerprint of the certificate that the other side presented: SHA-256 of its DER bytes as 64 lower-case
 * hexadecimal digits, or the empty text when it presented none.
 */
export const fpOf = (socket: Pick<TLSSocket, 'getPeerCertificate'>): string =>
  (socket.getPeerCertificate()?.fingerprint256 ?? '').replaceAll(':', '').toLowerCase();

/** The fingerprint that peers compute for a certificate in PEM form; null when it can't be read. */
export function fpOfPem(pem: string): string | null {
  try {
    return new X509Certificate(pem).fingerprint256.replaceAll(':', '').toLowerCase();
  } catch {
    return null;
  }
}
