import { plainText } from '../../shared/fields.ts';

const OWN_HOSTS = ['localhost', '127.0.0.1', '[::1]'];
/** Parts of Jira's own pages, with which addresses are pasted. */
const PAGES = /\/(?:secure|browse|projects|rest|issues)(?:\/.*)?$/i;

/** The address under which Jira's pages and its API begin, of whatever was pasted; null when it can be none. */
export function normalizeBaseUrl(raw: unknown): string | null {
  const text = plainText(raw).trim();
  if (!text) return null;
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`;
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  if (!/^https?:$/.test(url.protocol) || url.username || url.password) return null;
  const path = url.pathname.replace(PAGES, '').replace(/\/+$/, '');
  return url.origin + path;
}

/** What is sent there, the password too, can be read on the way. */
export function isInsecureHttp(baseUrl: string): boolean {
  if (!URL.canParse(baseUrl)) return true;
  const { protocol, hostname } = new URL(baseUrl);
  return protocol === 'http:' && !OWN_HOSTS.includes(hostname);
}
