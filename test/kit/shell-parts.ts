import { join } from 'node:path';
import type { Notice } from '../../src/main/platform/types.ts';
import { I18n, readDictionaries } from '../../src/main/shell/localizer.ts';
import { createNotices } from '../../src/main/shell/notices/notices.ts';
import type { ToPage } from '../../src/shared/bridge/index.ts';

/** What most components of the shell are given, on a clock that stands still and a desktop that takes notes. */
export function shellParts({ flags: stored = {} as Record<string, string>, now = Date.now() } = {}) {
  const settings = new Map(Object.entries(stored));
  const clock = { now };
  const shown: Notice[] = [];
  /** Raising the window and every event to the page, in order. */
  const events: unknown[][] = [];
  let flashed = 0;
  const flags = {
    getFlag: (key: string) => settings.get(key),
    setFlag: (key: string, value: string) => void settings.set(key, value),
  };
  const i18n = new I18n('en', readDictionaries(join(process.env.TALVERO_BUILD!, 'page/locales')));
  const notices = createNotices({
    platform: { notify: notice => void shown.push(notice) },
    window: { raise: async () => void events.push(['raised']), flash: () => void flashed++ },
    flags,
    t: i18n.t,
    now: () => clock.now,
    icon: 'icon.png',
  });
  const toPage = new Proxy({} as ToPage, {
    get:
      (_, name) =>
      (...payload: unknown[]) =>
        void events.push([name, ...payload]),
  });
  return {
    flags,
    settings,
    clock,
    now: () => clock.now,
    getSelf: () => ({ deviceId: 'me', name: 'An' }),
    notices,
    shown,
    events,
    flashes: () => flashed,
    toPage,
    i18n,
    t: i18n.t,
  };
}
