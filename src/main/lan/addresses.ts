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
