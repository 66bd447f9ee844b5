/** Starts the program: first the window, which takes longest to appear, and meanwhile the back end. */

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { application, choosePlatform, profileOf } from './platform/index.ts';
import { HIDDEN } from './platform/types.ts';
import { I18n, readDictionaries, systemLocale } from './shell/localizer.ts';
import { createMainWindow } from './shell/window/main-window.ts';

const profile = profileOf(process.argv);
const platform = await choosePlatform(profile);
const window = createMainWindow(platform);

// Not awaited: Electron gets ready only when this module has come to its end.
start().catch(error => {
  console.error('[start]', error);
  const { t } = new I18n(systemLocale(platform.locale), readDictionaries(join(application, 'page/locales')));
  platform.fail(t('start.failed', { reason: error.message }));
});

async function start() {
  // A data folder has one back end. Starting it again brings its window up, also where there is no tray.
  if (!(await platform.lock(() => void window.raise()))) return platform.quit();
  await platform.ready;
  // Other users of the computer have no business in it.
  mkdirSync(platform.folders.userData, { recursive: true, mode: 0o700 });
  if (!process.argv.includes(HIDDEN)) await window.prepare();
  const { startBackEnd } = await import('./back-end.ts');
  await startBackEnd({ platform, window, profile });
}
