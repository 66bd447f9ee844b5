import { test } from 'node:test';
import { openScripted } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const talvero: any;

test('the network check follows the cable, and finds whoever answers', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t, () => {
    const { getPeers } = talvero;
    let cable = 'out';
    talvero.diagnose = async () => [{ label: 'LAN', ok: cable === 'in', detail: `cable ${cable}` }];
    addEventListener('online', () => {
      cable = 'in';
    });
    talvero.getPeers = async () =>
      (await getPeers()).map((peer: object, i: number) => ({ ...peer, lastSeen: i < 2 ? Date.now() : 0 }));
  });
  await page.click('#railAvatar');
  await page.click('#diagBtn');
  await page.getByText('cable out').waitFor();
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await page.getByText('cable in').waitFor();
  await page.getByRole('button', { name: 'Scan network range' }).click();
  await page.getByText('found 2 devices').waitFor();
  await page.getByRole('button', { name: 'Close' }).click();

  await page.click('#newChatBtn');
  await page.getByText('Connect by IP').click();
  await page.keyboard.type('192.168.1.37');
  await page.keyboard.press('Enter');
  await page.getByText('Connected to Trần Quốc Đạt').waitFor();
});
