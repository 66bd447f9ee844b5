import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo, openScripted } from '../../test/kit/demo.ts';
import { withoutBrowser } from '../../test/kit/page.ts';
import { toast } from '../../test/kit/toasts.ts';

declare const talvero: any;
declare const ui: typeof import('./state.ts');

test('whatever fails is told, and what was there stays', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, () => {
    console.error = () => {}; // here they are meant
    for (const name of ['leaveGroup', 'setMute', 'diagnose', 'setAutostart'])
      talvero[name] = async () => {
        throw new Error('the disk is full');
      };
    const { getMe } = talvero;
    talvero.getMe = async () => ({ ...(await getMe()), lacks: [] });
  });
  const isTold = () => toast(page, "That didn't work");
  await page.locator('#chatList [data-chat="3"]').click();
  await page.click('#panelToggle');

  await page.click('#rpLeaveGroupBtn');
  await page.getByRole('dialog').getByRole('button', { name: 'Leave group' }).click();
  await isTold();
  assert.ok(await page.isVisible('#rpLeaveGroupBtn'), 'still a member');

  await page.click('#rpNotifyRow');
  await isTold();
  assert.equal(await page.getAttribute('#rpNotifyRow', 'aria-checked'), 'true');

  await page.click('#railAvatar');
  await page.click('#settingsBtn');
  await page.click('#autostart');
  await isTold();
  assert.ok(!(await page.isChecked('#autostart')));

  await page.click('#settingsDiag');
  await page.locator('#diagStatus', { hasText: "That didn't work" }).waitFor();
  assert.equal(await page.getByText('Checking').count(), 0);
});

test('the demo says what only the program can do', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['state.ts']);
  assert.equal(await page.evaluate(() => ui.answerOf(ui.API.installUpdate())), null);
  await toast(page, 'chỉ dùng được trong ứng dụng');
});
