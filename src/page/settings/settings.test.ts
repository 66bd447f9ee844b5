import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const talvero: any;
declare const answerFingerprint: (fingerprint: string) => void;

test('the settings on a desktop that has everything', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, () => {
    const { getMe } = talvero;
    talvero.getMe = async () => ({ ...(await getMe()), lacks: [], quickCapture: false });
    talvero.setQuickCapture = async () => false; // another program holds the keys
    talvero.getMyFingerprint = () =>
      new Promise(resolve => Object.assign(globalThis, { answerFingerprint: resolve }));
  });
  await page.click('#railAvatar');
  await page.getByRole('button', { name: 'Settings' }).click();
  const settings = page.getByRole('dialog', { name: 'Settings' });

  await t.test('the copy button has the fingerprint as soon as it is known', async () => {
    const device = settings.locator('.device');
    const copied = () => device.getByRole('button').getAttribute('data-copy');
    assert.equal(await device.locator('code').innerText(), 'demo-device');
    assert.equal(await copied(), 'demo-device');
    await page.evaluate(() => answerFingerprint('0123456789abcdef'));
    await device.getByText('demo-device · 01234567 89abcdef').waitFor();
    assert.equal(await copied(), '0123456789abcdef');
  });

  await t.test('keys that another program holds stay wanted', async () => {
    const keys = settings.getByRole('switch', { name: 'Quick capture' });
    await keys.click();
    await page.getByText('another app is using this shortcut').waitFor();
    assert.equal(await settings.isVisible(), false);
    await page.getByRole('button', { name: 'OK', exact: true }).click();
    assert.equal(await keys.isChecked(), true);
    await keys.click();
    assert.equal(await keys.isChecked(), false);
    assert.equal(await settings.isVisible(), true);
  });
});
