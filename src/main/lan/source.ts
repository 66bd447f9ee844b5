import type { Socket } from 'node:net';

/**
 * Where a connection comes from, for counting. A computer can make up names and certificates, but hardly addresses;
 * only of IPv6 it has any number, where no colleague ever comes from, so those count as one.
 */
export function sourceOf({ remoteAddress = '' }: Pick<Socket, 'remoteAddress'>): string {
  const address = remoteAddress.replace(/^::ffff:/, '');
  return address.includes(':') && address !== '::1' ? 'IPv6' : address;
}
