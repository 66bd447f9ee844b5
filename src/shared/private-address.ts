import type { AiConfig } from './bridge/assistant.ts';
import { URL } from './web.ts';

/** Suffixes that no name on the Internet ends in. */
const OFFICE_NAME = /\.(local|lan|internal|home\.arpa|intranet|corp|localhost)$/;

/** Whether an AI server stands on this computer or in the office network: what it is given doesn't leave that. */
export function isPrivateAiUrl(address: string): boolean {
  // Parsing also writes an IPv4 address the usual way, however it was given.
  const host = URL.canParse(address) ? new URL(address).hostname : '';
  if (host.startsWith('[')) return isPrivateIpv6(host.slice(1, -1));
  if (/^[\d.]+$/.test(host)) return isPrivateIpv4(host);
  return host !== '' && (!host.includes('.') || OFFICE_NAME.test(host));
}

/** Whether what the AI is given goes beyond the office network: also a server that is called the office's may stand there. */
export const leavesOffice = ({ mode, localUrl }: Pick<AiConfig, 'mode' | 'localUrl'>): boolean =>
  mode === 'cloud' || (mode === 'local' && localUrl !== '' && !isPrivateAiUrl(localUrl));

export function isPrivateIpv4(host: string): boolean {
  const [a, b] = host.split('.').map(Number) as [number, number];
  return (
    a === 127 ||
    a === 10 ||
    (a === 192 && b === 168) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 169 && b === 254) ||
    (a === 100 && b >= 64 && b <= 127) // shared by the customers of one carrier
  );
}

/** This computer, addresses of one site, and addresses of one cable. */
const isPrivateIpv6 = (host: string) => host === '::1' || /^(f[cd]..|fe[89ab].):/.test(host);
