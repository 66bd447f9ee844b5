import type { Socket } from 'node:net';
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';

/** Where another device is to be called. */
export interface Address {
  ip: string;
  chatPort: number;
}

const allAddresses = (interfaces = networkInterfaces): NetworkInterfaceInfo[] =>
  Object.values(interfaces()).flatMap(addresses => addresses ?? []);

/** The IPv4 addresses by which others can reach this computer, as the system lists them. */
export const ownAddresses = (interfaces = networkInterfaces): NetworkInterfaceInfo[] =>
  allAddresses(interfaces).filter(({ family, internal }) => family === 'IPv4' && !internal);

const LOOK_MS = 1_000;
let listed = new Set<string>();
let listedAt = Number.NEGATIVE_INFINITY;

/** Whether this computer still has an address. Asking the system takes a while, so the answer may be a second old. */
export function isStillOwn(address: string): boolean {
  if (!listed.has(address) || performance.now() - listedAt > LOOK_MS) {
    listed = new Set(allAddresses().map(known => known.address));
    listedAt = performance.now();
  }
  return listed.has(address);
}

/** A socket that takes IPv6, too, writes IPv4 addresses in a way of its own. */
export const plainAddress = (address = ''): string => address.replace(/^::ffff:/, '');

/**
 * Where a connection comes from, for counting. A computer can make up names and certificates, but hardly addresses;
 * only of IPv6 it has any number, where no colleague ever comes from, so those count as one.
 */
export function sourceOf({ remoteAddress }: Pick<Socket, 'remoteAddress'>): string {
  const address = plainAddress(remoteAddress);
  return address.includes(':') && address !== '::1' ? 'IPv6' : address;
}
