import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { openLink } from '../../src/main/platform/browser/link.ts';
import type { Handlers } from '../../src/main/platform/types.ts';
import { temporaryFolder } from './temporary-folder.ts';

/** An empty page with the bridge, and behind it nothing but these. */
export function openBarePage(handlers: Handlers) {
  const root = temporaryFolder();
  writeFileSync(join(root, 'index.html'), '<html><head></head></html>');
  return openLink({
    window: async () => ({
      icon: '',
      root,
      localeData: () => ({ locale: 'vi', dicts: {} }),
      media: () => null,
    }),
    script: readFileSync(join(process.env.TALVERO_BUILD!, 'bridge/socket.js')),
    handlers,
    upload: async () => '',
    connected: () => {},
    disconnected: () => {},
    port: 0,
  });
}
