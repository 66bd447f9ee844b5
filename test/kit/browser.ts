import { existsSync } from 'node:fs';
import { findBrowser } from '../../src/main/platform/browser/chrome.ts';

/** Without a window to draw it starts three times as fast. */
const SMALL = '/usr/bin/chromium-headless-shell';

export const testBrowser = process.platform === 'linux' && existsSync(SMALL) ? SMALL : findBrowser();

/** Milliseconds; nothing on a page takes so long, also while the machine is busy with something else. */
export const PATIENCE_MS = 90_000;

/** Why there are no page tests here, for their `skip` option. CI must have a browser. */
export const withoutBrowser: string | false =
  !testBrowser && !process.env.CI && 'no Chromium, Chrome or Edge is installed';
