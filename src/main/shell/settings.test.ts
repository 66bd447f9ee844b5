import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { isBday } from '../../shared/birthday.ts';
import type { ThemeChoice } from '../../shared/bridge/shell.ts';
import { IdentityStore } from '../lan/identity.ts';
import { systemLocale } from './localizer.ts';
import { profileOperations } from './profile.ts';
import { settingsOperations } from './settings.ts';
import { createQuickCapture } from './window/quick-capture.ts';

function settings() {
  const parts = shellParts();
  const desktop = {
    source: '' as ThemeChoice,
    zoom: 0,
    trayTexts: 0,
    keys: false,
    free: true,
    broken: false,
  };
  const quickCapture = createQuickCapture({
    ...parts,
    window: { raise: async () => {} },
    platform: {
      registerShortcut: () => {
        if (desktop.broken) throw new Error('no keys');
        desktop.keys = desktop.free;
        return desktop.free;
      },
      unregisterShortcut: () => {
        desktop.keys = false;
      },
    },
  });
  const operations = settingsOperations({
    ...parts,
    platform: {
      theme: {
        get dark() {
          return desktop.source === 'dark';
        },
        setSource: source => {
          desktop.source = source;
        },
        onChange() {},
      },
    },
    window: {
      setZoom: zoom => {
        desktop.zoom = zoom;
      },
      applyThemeOverlay() {},
    },
    tray: { applyTrayTexts: () => void desktop.trayTexts++ },
    login: { set: on => on },
    quickCapture,
    downloads: { current: () => '/home/an/Talvero' },
    factoryReset() {},
  });
  return { ...parts, desktop, operations };
}

test('the zoom takes whole steps within its limits', () => {
  const { operations, desktop, settings: stored } = settings();
  for (const [wanted, zoom] of [
    [85, 90],
    [84, 80],
    [50, 80],
    [155, 150],
    [200, 150],
    ['110', 150],
    [Number.NaN, 150],
  ] as const) {
    assert.equal(operations.setZoom(wanted), zoom, String(wanted));
    assert.equal(desktop.zoom, zoom);
  }
  assert.equal(stored.get('ui.zoom'), '150');
});

test('a theme or language that is none changes nothing', async () => {
  const { operations, desktop, i18n, settings: stored } = settings();
  assert.equal(operations.setTheme('blue'), null);
  assert.equal(operations.setLocale('fr'), 'en');
  assert.equal(stored.size + desktop.trayTexts, 0);
  assert.deepEqual(operations.setTheme('dark'), { theme: 'dark', night: true });
  assert.equal(operations.setLocale('vi'), 'vi');
  assert.equal(desktop.trayTexts, 1);
  assert.equal(i18n.t('tray.quit'), 'Thoát');
  assert.deepEqual(await operations.getUiSettings(), {
    zoom: 100,
    theme: 'dark',
    night: true,
    downloadDir: '/home/an/Talvero',
  });
});

test('quick capture says whether it got its keys, and stays wanted when it did not', () => {
  const { operations, desktop, flags } = settings();
  desktop.free = false;
  assert.equal(operations.setQuickCapture(true), false);
  assert.equal(flags.getFlag('ui.quickCapture'), '1');
  desktop.free = true;
  assert.equal(operations.setQuickCapture(true), true);
  assert.equal(operations.setQuickCapture(false), false);
  assert.equal(desktop.keys, false);
  desktop.broken = true;
  assert.equal(operations.setQuickCapture(true), false);
});

test('the interface language follows the system', () => {
  for (const [code, locale] of [
    ['pt-BR', 'pt'],
    ['VI', 'vi'],
    ['fr-FR', 'en'],
    ['', 'en'],
  ] as const)
    assert.equal(systemLocale(code), locale, code);
});

test('a text falls back to English, then to its key', () => {
  const { i18n } = shellParts();
  Object.assign(i18n.getDicts().vi!, { 'tray.open': undefined });
  i18n.setLocale('vi');
  assert.equal(i18n.t('tray.open'), 'Open Talvero');
  assert.equal(i18n.t('tray.close' as never), 'tray.close');
  assert.equal(i18n.t('notify.missedCallBody', { name: '$& {{name}}' }), '$& {{name}} vừa gọi cho bạn');
});

test('which birthdays a person can have', () => {
  const today = new Date(2027, 0, 1);
  for (const bday of ['25-12', '29-2', '1-1-2027', '05-03-1907']) assert.ok(isBday(bday, today), bday);
  for (const bday of ['31-02', '00-05', '5-13', '25-12-2100', '1-1-1906', '1-1-90', ' 1-1', ''])
    assert.ok(!isBday(bday, today), bday);
});

test('profile changes answer what others may know, and a refused one changes nothing', async () => {
  const dir = temporaryFolder();
  const self = new IdentityStore(dir);
  const { name, deviceId } = self.identity;
  const known = new Map([['binh', 'ab'.repeat(32)]]);
  const profile = profileOperations({
    self,
    store: { getFingerprints: () => known, deleteFingerprint: id => void known.delete(id) },
    chat: { resetKeyWarning: id => void assert.ok(!known.has(id)), renamed: () => {} },
    login: { loginItemOn: () => false },
    quickCapture: { isOn: () => true },
    names: { peerName: () => 'Bình' },
    platform: { lacks: [] },
    pickAvatar: async () => null,
    revokeShares: id => void assert.ok(!known.has(id)),
    now: Date.now,
    chatPort: 45455,
    profile: '',
    version: '1.0',
  });
  assert.deepEqual(profile.setName('  '), { deviceId, name, unnamed: true });
  assert.deepEqual(profile.setName(5), { deviceId, name, unnamed: true });
  assert.deepEqual(profile.setName(name), { deviceId, name });
  assert.deepEqual(profile.setBday('31-02'), { deviceId, name });
  assert.deepEqual(profile.setBday('29-2'), { deviceId, name, bday: '29-2' });
  assert.deepEqual(profile.setBday(null), { deviceId, name });
  assert.doesNotMatch(JSON.stringify([await profile.getMe(), profile.confirmAvatar('data:,')]), /BEGIN/);
  assert.match(String(await profile.getMyFingerprint()), /^[0-9a-f]{64}$/);
  assert.deepEqual(profile.listTrustedDevices(), [{ deviceId: 'binh', fp: known.get('binh'), name: 'Bình' }]);
  assert.equal(profile.forgetFingerprint('binh'), true);
  assert.deepEqual(profile.listTrustedDevices(), []);
});
