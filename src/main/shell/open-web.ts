import type { Platform } from '../platform/types.ts';

/** Opens a page of the web in the system's browser, and nothing else. */
export const openWeb =
  ({ openExternal }: Pick<Platform, 'openExternal'>) =>
  (url: unknown) => {
    if (typeof url === 'string' && /^https?:\/\//.test(url)) openExternal(url);
  };
