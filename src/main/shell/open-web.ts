import type { Platform } from '../platform/types.ts';

/** Opens a page of the web in the system's browser, and nothing else. */
export const openWeb = (platform: Pick<Platform, 'openExternal'>) => (url: unknown) => {
  if (typeof url === 'string' && /^https?:\/\//i.test(url)) platform.openExternal(url);
};
