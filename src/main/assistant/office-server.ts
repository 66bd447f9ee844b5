import dns from 'node:dns/promises';
import { isPrivateIpv4 } from '../../shared/private-address.ts';

/**
 * Whether the name of a private server leads there now. At home and in hotels some networks answer for names that don't
 * exist, and would get what is meant for the office.
 */
export async function leadsIntoOffice(address: string): Promise<boolean> {
  // When a name isn't found, the call itself tells. Global IPv6 addresses are usual inside offices.
  const found = await dns.lookup(new URL(address).hostname, { all: true }).catch(() => []);
  return found.every(({ family, address }) => family === 6 || isPrivateIpv4(address));
}
