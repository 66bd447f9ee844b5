import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { findBrowser } from '../../src/main/platform/browser/chrome.ts';
import { DATES_FOLLOW_PAGE } from '../../src/main/platform/types.ts';

/** Without a window to draw it starts three times as fast. */
const SMALL = '/usr/bin/chromium-headless-shell';

export const testBrowser = process.platform === 'linux' && existsSync(SMALL) ? SMALL : findBrowser();

/** Milliseconds; nothing on a page takes so long, also while the machine is busy with something else. */
export const PATIENCE_MS = 90_000;

/** Its files are large; an import would read them twice. */
const { chromium }: typeof import('playwright-core') = createRequire(import.meta.url)('playwright-core');

/** Without a graphics card, drawing needs no process of its own, and nor does the network. Each takes long to start. */
const FEW_PROCESSES = ['--disable-gpu', '--in-process-gpu'];
const FEATURES = `--enable-features=NetworkServiceInProcess2,${DATES_FOLLOW_PAGE}`;

export const launchBrowser = (executablePath: string, ...args: string[]) =>
  chromium.launch({ executablePath, args: [...FEW_PROCESSES, FEATURES, '--disable-quic', ...args] });

/** Why there are no page tests here, for their `skip` option. CI must have a browser. */
export const withoutBrowser: string | false =
  !testBrowser && !process.env.CI && 'no Chromium, Chrome or Edge is installed';
