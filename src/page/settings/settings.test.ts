import assert from 'node:assert/strict';
import { test } from 'node:test';
import { beUnhurried, openScripted } from '../../../test/kit/demo.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const talvero: any;
declare const answerFingerprint: (fingerprint: string) => void;
declare const letTimePass: () => void;

test('the settings on a desktop that has everything', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(
    t,
    () => {
      const { getMe } = talvero;
      let network = 0;
      talvero.getMe = async () => ({
        ...(await getMe()),
        lacks: [],
        quickCapture: false,
        ips: [`10.0.${++network}.7`],
      });
      const { share } = talvero.fm;
      const { readLog } = share;
      const visit = { dir: 'served', deviceId: '6', name: 'Vũ Lan', op: 'SHARES' };
      const results = ['ok', 'denied', 'denied', 'pending', 'pending', 'pending'];
      share.readLog = async (options: object) => [
        ...results.map((result, i) => ({ ...visit, result, ts: Date.now() - i, count: Math.max(1, i - 1) })),
        ...(await readLog(options)),
      ];
      talvero.pickDownloadDir = async () => (await talvero.fm.share.get()).shares[0].path;
      const lans = ['AFAA', '8EC3'].map(fp => ({ deviceId: fp, fp, name: `Lan ${fp}` }));
      talvero.listTrustedDevices = async () => lans;
      talvero.setQuickCapture = async () => false; // another program holds the keys
      talvero.getMyFingerprint = () =>
        new Promise(resolve => Object.assign(globalThis, { answerFingerprint: resolve }));
    },
    beUnhurried,
  );
  await page.click('#railAvatar');
  await page.getByText('10.0.2.7').waitFor(); // the computer has been carried away since the page was loaded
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

  await t.test('a birthday may have the Thai year', async () => {
    await settings.locator('#settingsBday').click();
    const field = page.getByPlaceholder('25-12');
    await field.fill('2512'); // a day and a month
    await page.keyboard.press('Enter');
    await page.getByText('Invalid birthday').waitFor();
    assert.equal(await field.inputValue(), '2512');
    await field.fill('5/3/2517');
    await page.keyboard.press('Enter');
    await settings.locator('#settingsBday', { hasText: '1974' }).waitFor();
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

  await t.test('quiet hours with one time wait for the other, or for none', async () => {
    const from = settings.getByLabel('Quiet from');
    const until = settings.getByLabel('Quiet until');
    const close = settings.getByRole('button', { name: 'Close' });
    const kept = () => page.evaluate(async () => (await talvero.getNotifySettings()).dnd);
    await from.fill('0330');
    await until.click(); // nobody is told before there was time for it
    assert.equal(await page.getByText('Quiet hours need both times').count(), 0);
    await close.click();
    await page.getByText('Quiet hours need both times').waitFor();
    await settings.locator('#quietTo[aria-invalid]:focus').fill('5');
    await close.click();
    await settings.waitFor({ state: 'detached' });
    assert.equal(await kept(), '03:30-05:00');

    await page.click('#railAvatar');
    await page.getByRole('button', { name: 'Settings' }).click();
    await until.fill('');
    await page.keyboard.press('Escape');
    await settings.locator('#quietTo[aria-invalid]:focus').waitFor();
    await until.fill('0330');
    await close.click();
    await page.getByText('Quiet hours need two different times').waitFor();
    await from.fill('4');
    await until.focus();
    await settings.locator('#quietTo:not([aria-invalid])').waitFor();
    await until.fill('');
    await from.fill('');
    await close.click();
    await settings.waitFor({ state: 'detached' });
    assert.equal(await kept(), '');
    await page.click('#railAvatar');
    await page.getByRole('button', { name: 'Settings' }).click();
  });

  await t.test('whoever forgets one of two computers of a name sees which', async () => {
    await settings.locator('#settingsDevices').click();
    await page.getByRole('button', { name: 'Forget: Lan 8EC3' }).click();
    await page.getByRole('dialog', { name: 'Forget “Lan 8EC3”?' }).waitFor();
    for (const name of ['Cancel', 'Close']) await page.getByRole('button', { name }).last().click();
  });

  await t.test('folders are shared only on purpose, and with whom the user says', async () => {
    await settings.getByRole('button', { name: 'Share documents' }).click();
    const sharing = page.getByRole('dialog', { name: 'Shared cabinet' });
    const master = sharing.getByRole('switch', { name: 'Share my cabinet' });
    await master.click();
    await page.getByRole('button', { name: 'Cancel' }).click();
    await sharing.locator('#shareMaster:not(:checked)').waitFor();
    await sharing.locator('[data-do="add"]').click(); // in the list it would look shared
    await page.getByRole('button', { name: 'Turn on' }).click();
    await sharing.locator('.sharing-rest:not([data-off])').waitFor();

    await sharing.getByRole('button', { name: 'By device' }).click();
    const warning = sharing.getByText('nobody can view your folders');
    await warning.waitFor();
    await sharing.getByRole('button', { name: 'Close' }).click();
    await page.locator('.toast', { hasText: 'nobody can view your folders' }).waitFor();
    await settings.getByRole('button', { name: 'Share documents' }).click();
    // The second one before the first is answered.
    await page.evaluate(() => {
      for (const id of ['2', '4'])
        document.querySelector<HTMLElement>(`.sharing-picks [value="${id}"]`)!.click();
    });
    await eventually(async () => {
      const { acl } = await page.evaluate(() => talvero.fm.share.get());
      assert.deepEqual(acl.devices, ['2', '4']);
    });
    await warning.waitFor({ state: 'hidden' });
    const inForce = sharing.getByText('Only “By group” counts now');
    await sharing.getByRole('button', { name: 'By group' }).click();
    await inForce.waitFor();
    await sharing.getByRole('button', { name: 'By device' }).click();
    await inForce.waitFor({ state: 'hidden' });

    // Somebody asks while the user types, and clicks where the button is to be.
    await page.evaluate(() => {
      new MutationObserver((_, observer) => {
        const allow = document.querySelector<HTMLElement>('#shareReqOverlay .solid');
        if (!allow) return;
        observer.disconnect();
        allow.click();
      }).observe(document.body, { childList: true, subtree: true });
    });
    await page.evaluate(() => letTimePass());
    const question = page.getByRole('dialog', { name: 'Allow Phạm Hoàng Gia Bảo' });
    await question.waitFor();
    for (const key of ['a', ' ', 'Enter']) await page.keyboard.press(key);
    assert.deepEqual((await page.evaluate(() => talvero.fm.share.getPending())).length, 1);
    await page.evaluate(() => letTimePass());
    await question.getByRole('button', { name: 'Later' }).click();
    await page.getByText('You can decide in Settings › Share documents').waitFor();
    await page.evaluate(() => letTimePass());
    await sharing.locator('[data-device="8"]').getByRole('button', { name: 'Allow' }).click();
    // The user has chosen others who may look.
    await sharing.locator('[data-device="8"]', { hasText: 'Not among “Who can view”' }).waitFor();
    await sharing.locator('.sharing-picks [value="8"]').click();
    await sharing.locator('[data-device="8"]', { hasText: 'Allowed' }).waitFor();
    // A colleague's computer fetches a file to show it, too.
    await sharing.getByText('viewed or downloaded a file').first().waitFor();
    // Whoever waits for a decision, or was refused, has seen nothing, and asks again and again.
    const visits = sharing.locator('.access .ellipsis', { hasText: 'Vũ Lan' });
    assert.deepEqual(await visits.allTextContents(), [
      'Vũ Lan listed shared folders',
      'Vũ Lan asked for access',
      'Vũ Lan asked for access',
    ]);
    assert.equal(await sharing.locator('.access', { hasText: 'Pending' }).count(), 0, 'it may be decided');
    await sharing.getByRole('button', { name: 'Close' }).click();
  });

  await t.test('whoever has files of chats put into a shared folder is told who sees them', async () => {
    await settings.getByRole('button', { name: 'Download folder' }).click();
    await page.getByText('colleagues can see the files from your chats').waitFor();
  });

  await t.test(
    'erasing everything also takes what the page remembers, and nothing comes back as it goes',
    async () => {
      const kept = () => page.evaluate(() => localStorage.length);
      assert.ok(await kept());
      for (const _ of [1, 2, 3]) await page.getByRole('button', { name: 'Erase all data' }).last().click();
      await page.waitForFunction(() => !localStorage.length);
      await page.evaluate(() => dispatchEvent(new Event('pagehide')));
      assert.equal(await kept(), 0);
    },
  );
});
