/*
 * Runs the main window and the tray icon against a fake platform that records calls instead of
 * showing anything. `desktop` notes each call in `done` as a name followed by its values, and
 * keeps the listeners for theme changes and page loads, so that a test can fire them with `turn`
 * and `load`. Reading the record with `done.splice(0)` also empties it, so the next check sees
 * only later calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellParts } from '../../../../test/kit/shell-parts.ts';
import type { AppWindow, Platform, Tray, WindowOptions, WindowSize } from '../../platform/types.ts';
import { createMainWindow } from './main-window.ts';
import { createTrayIcon } from './tray.ts';

/**
 * Both sets repeat colours that main-window.ts doesn't export, so a change there has to be made
 * here too.
 */
const DAY = { overlay: '#ffffff', symbols: '#111827', background: '#eaf0ed' };
const NIGHT = { overlay: '#101b1f', symbols: '#f3f6f5', background: '#0a1215' };
const options = {
  title: 'Talvero',
  icon: '',
  root: '',
  hidden: true,
  localeData: () => ({}),
  editTexts: () => ({ cut: '', copy: '', paste: '', selectAll: '' }),
  media: () => null,
};

/** A desktop that notes what is done to its window. */
function desktop(dark = false) {
  const done: unknown[][] = [];
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void done.push([name, ...values]);
  let changed = (_dark: boolean) => {};
  let loaded = () => {};
  const platform = {
    theme: {
      dark,
      setSource() {},
      onChange: (listener: typeof changed) => {
        changed = listener;
      },
    },
    prepareWindow: async ({ width, height }: WindowSize) => note('prepare')(width, height),
    openWindow(opened: WindowOptions): AppWindow {
      // This is the window's own wrapper around the caller's `listening`, so `load` also runs the
      // step that repeats the unused mark to a new page.
      loaded = opened.listening!;
      done.push(['open', opened.width, opened.height, opened.hidden]);
      return {
        attended: true,
        hears: true,
        show: async () => note('show')(),
        flash: note('flash'),
        setZoom: note('zoom'),
        setColors: note('colors'),
        send: note('send'),
      };
    },
  };
  // The arrows read the variables when they are called. Handing out `changed` and `loaded`
  // themselves would fix the empty functions they hold before the window is opened.
  return { done, platform, turn: (night: boolean) => changed(night), load: () => loaded() };
}

test('the window opens as the user left it, and follows the look of the system', async () => {
  const { flags, toPage, events } = shellParts({ flags: { 'ui.zoom': '120' } });
  const { done, platform, turn } = desktop();
  const window = createMainWindow(platform);
  // Others hold the window before it is there; an event without a window is lost on purpose.
  window.send('onPeerUpdated');
  window.flash();
  assert.equal(window.attended(), false);
  assert.deepEqual(done, []);

  await window.prepare();
  window.open(options, {}, { flags, toPage });
  // The flag '120' reaches the window as 120 / 100 = 1.2, and the colours are sent once more after
  // opening, chosen by `theme.dark`.
  assert.deepEqual(done.splice(0), [
    ['prepare', 1120, 740],
    ['open', 1120, 740, true],
    ['zoom', 1.2],
    ['colors', DAY],
  ]);
  turn(true);
  assert.deepEqual(done, [['colors', NIGHT]]);
  assert.deepEqual(events, [['onThemeNight', true]]);
});

test('a window that was asked for while the program starts for the tray alone is shown', async () => {
  const { flags, toPage } = shellParts();
  const { done, platform } = desktop();
  const window = createMainWindow(platform);
  await window.raise();
  window.open(options, {}, { flags, toPage });
  // Although `options.hidden` is true, `raise` has marked the window as wanted, so it opens with
  // true && !true = false. There was no window to send to or show before, which makes this the
  // first entry.
  assert.deepEqual(done[0], ['open', 1120, 740, false]);
});

test('a window that came up by itself is attended once somebody uses it, or has asked for it', async () => {
  const { flags, toPage } = shellParts();
  const { done, platform, load } = desktop();
  const window = createMainWindow(platform);
  window.open(options, {}, { flags, toPage });
  done.splice(0);
  for (const attend of [window.use, window.raise]) {
    await window.raiseUnasked();
    assert.equal(window.attended(), false);
    assert.deepEqual(done.splice(0)[0], ['send', 'onWindowUnused', true], 'before the page has the focus');
    load();
    assert.deepEqual(
      done.splice(0),
      [['send', 'onWindowUnused', true]],
      'a new page can tell of its use, too',
    );
    await attend();
    assert.equal(window.attended(), true);
  }
  // Left by the second round: `raise` tells the page that the mark is gone, whereas `use` clears
  // it without sending.
  assert.deepEqual(done[0], ['send', 'onWindowUnused', false]);
});

test('the tray speaks the language of the user, and the program runs without one', () => {
  const { i18n, t } = shellParts();
  const shown: string[][] = [];
  const tray: Tray = {
    setTexts: (tooltip, items) => shown.push([tooltip, ...items.map(item => item?.label ?? '-')]),
  };
  const icon = (createTray: Platform['createTray']) =>
    createTrayIcon({ platform: { createTray, quit() {} }, window: { raise: async () => {} }, icon: '', t });
  const own = icon(() => tray);
  // Does nothing yet, as the tray is only made in `show`. That is why two sets of texts are
  // expected below and not three.
  own.applyTrayTexts();
  own.show();
  i18n.setLocale('vi');
  own.applyTrayTexts();
  assert.deepEqual(
    shown.map(([, ...items]) => items),
    [
      ['Open Talvero', '-', 'Quit'],
      ['Mở Talvero', '-', 'Thoát'],
    ],
  );
  // `show` catches and logs the error, so this passes as long as nothing is thrown out of it.
  icon(() => {
    throw new Error('no tray');
  }).show();
});
