/*
 * Drives the network dialog in a real page whose checks end only when the test says so, which lets
 * them overtake each other. After that come a sweep with two devices that answer, and a connection
 * by address.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const talvero: any;
declare const checks: ((found: string) => void)[];

test('the network check follows the cable, and finds whoever answers', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, () => {
    const { getPeers } = talvero;
    Object.assign(globalThis, { checks: [] });
    // Each call leaves its resolver in `checks`, in the order of the calls, so that a later check
    // can be ended before an earlier one.
    talvero.diagnose = () =>
      new Promise(answer => {
        checks.push(detail => answer([{ label: 'LAN', ok: null, detail }]));
      });
    // Zero lies before the start of any sweep, so heardSince counts just the first two.
    talvero.getPeers = async () =>
      (await getPeers()).map((peer: object, i: number) => ({ ...peer, lastSeen: i < 2 ? Date.now() : 0 }));
  });
  await page.click('#railAvatar');
  await page.click('#diagBtn');
  const checkAgain = async (count: number) => {
    await page.evaluate(() => dispatchEvent(new Event('online')));
    await page.waitForFunction(count => checks.length === count, count);
  };
  const finish = (check: number, found: string) =>
    page.evaluate(([check, found]) => checks[check]!(found), [check, found] as const);
  await checkAgain(2);
  await finish(0, 'cable out');
  await page.getByText('cable out').waitFor(); // in the morning somebody comes before each check has ended
  await checkAgain(3);
  await finish(2, 'cable in');
  await page.getByText('cable in').waitFor();
  // This is the second check, number 2 in check(), while lastShown is 3 already: its answer has to
  // be dropped.
  await finish(1, 'cable out');
  await page.getByRole('button', { name: 'Scan network range' }).click();
  await page.getByText('found 2 devices').waitFor();
  assert.equal(await page.getByText('cable out').count(), 0);
  await page.getByRole('button', { name: 'Close' }).click();

  await page.click('#newChatBtn');
  await page.getByText('Connect by IP').click();
  await page.keyboard.type('192.168.1.37');
  await page.keyboard.press('Enter');
  await page.getByText('Connected to Trần Quốc Đạt').waitFor();
});
