import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';

declare const talvero: any;

test('whoever is called like a colleague is let in by nobody who means that one', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, () => {
    talvero.fm.share.onRequest = (ask: unknown) => Object.assign(globalThis, { ask });
  });
  const name = 'Nguyễn Văn Minh';
  for (const deviceId of ['C0DE', 'BAD1']) {
    const code = `${deviceId}-0000`;
    await tell('onPeerUpdated', { deviceId, name, code, ip: '', chatPort: 1, online: true, lastSeen: 1 });
  }
  await page.evaluate(
    name => (globalThis as any).ask({ deviceId: 'BAD1', name, fpShort: 'BAD1-0000' }),
    name,
  );
  await page.locator('.toast', { hasText: `${name} BAD1` }).waitFor();
  await page.getByRole('dialog', { name: `${name} BAD1` }).waitFor();
});

test('who switches sharing on without a folder hears that there is nothing to see', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, () => {
    const { share } = talvero.fm;
    const usual = share.get;
    const get = async () => ({ ...(await usual()), enabled: true, shares: [] });
    Object.assign(share, {
      get,
      decide: async () => ({ ok: true, config: await get() }),
      onRequest: (ask: unknown) => Object.assign(globalThis, { ask }),
    });
  });
  await page.click('#railAvatar');
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Share documents' }).click();
  await page.getByRole('dialog', { name: 'Shared cabinet' }).getByRole('button', { name: 'Close' }).click();
  await page.locator('.toast', { hasText: 'Nothing is shared yet' }).waitFor();

  await page.evaluate(() => (globalThis as any).ask({ deviceId: 'C0DE', name: 'Nam', fpShort: 'C0DE-0000' }));
  await page.getByRole('button', { name: 'Allow' }).click();
  await page.locator('.toast', { hasText: 'Nam is allowed, but' }).waitFor();
});
