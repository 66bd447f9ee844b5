import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';

/** Where another device is to be called. */
export interface Address {
  ip: string;
  chatPort: number;
}

/** The IPv4 addresses by which others can reach this computer, as the system lists them. */
export const ownAddresses = (interfaces = networkInterfaces): NetworkInterfaceInfo[] =>
  Object.values(interfaces())
    .flatMap(addresses => addresses ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal);

const LOOK_MS = 1_000;
let listed = new Set<string>();
let listedAt = Number.NEGATIVE_INFINITY;

/** Whether this computer still has an address. Asking the system takes a while, so the answer may be a second old. */
export function isStillOwn(address: string): boolean {
  if (!listed.has(address) || performance.now() - listedAt > LOOK_MS) {
    const all = Object.values(networkInterfaces()).flatMap(addresses => addresses ?? []);
    listed = new Set(all.map(known => known.address));
    listedAt = performance.now();
  }
  return listed.has(address);
}
