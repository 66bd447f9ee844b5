import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { TestContext } from 'node:test';
import type { Browser, BrowserContextOptions } from 'playwright-core';
import { findBrowser } from '../../src/main/platform/browser/chrome.ts';
import { keepToasts } from './toasts.ts';

/** Without a window to draw it starts three times as fast. */
const SMALL = '/usr/bin/chromium-headless-shell';

export const testBrowser = process.platform === 'linux' && existsSync(SMALL) ? SMALL : findBrowser();

/** Milliseconds; nothing on a page takes so long, also while the machine is busy with something else. */
export const PATIENCE_MS = 90_000;

/** Its files are large; an import would read them twice. */
const { chromium }: typeof import('playwright-core') = createRequire(import.meta.url)('playwright-core');

/** Without a graphics card, drawing needs no process of its own, and nor does the network. Each takes long to start. */
const FEW_PROCESSES = ['--disable-gpu', '--in-process-gpu'];
const FEATURES = '--enable-features=NetworkServiceInProcess2';

export const launchBrowser = (executablePath: string, ...args: string[]) =>
  chromium.launch({ executablePath, args: [...FEW_PROCESSES, FEATURES, '--disable-quic', ...args] });

/** A page and what it reports, for `checkReports`. Errors in its console are none while it rightly complains. */
export async function openPage(
  browser: Browser,
  options: BrowserContextOptions,
  complainsRightly: () => boolean = () => false,
) {
  const errors: string[] = [];
  const warnings: string[] = [];
  // Without motion, since a click waits until nothing moves.
  const page = await browser.newPage({ locale: 'vi', reducedMotion: 'reduce', ...options });
  page.context().setDefaultTimeout(PATIENCE_MS);
  await page.addInitScript(keepToasts);
  page.on('pageerror', error => errors.push(error.stack || error.message));
  page.on('console', message => {
    if (message.type() === 'warning') warnings.push(message.text());
    // The frame of a document takes no scripts, and so none of the test's either.
    const isExpected = complainsRightly() || message.text().startsWith('Blocked script execution');
    if (message.type() === 'error' && !isExpected) errors.push(message.text());
  });
  return { page, errors, warnings };
}

/** A test that waits in vain only knows what it waited for; the page mostly knows why. */
export function checkReports(t: TestContext, { errors, warnings }: { errors: string[]; warnings: string[] }) {
  const { passed } = t as { passed?: boolean }; // its types are older
  if (passed === false && warnings.length)
    console.error(`${t.name}: the page warned of\n  ${warnings.join('\n  ')}`);
  assert.deepEqual(errors.splice(0), [], 'the page reported errors');
}

/** Why there are no page tests here, for their `skip` option. CI must have a browser. */
export const withoutBrowser: string | false =
  !testBrowser && !process.env.CI && 'no Chromium, Chrome or Edge is installed';
