import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';

declare const ui: typeof import('./bridge.ts');
declare const told: string[];

test('a colleague of the demo answers once, however much was written', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['demo/bridge.ts']);
  await page.clock.install();
  await page.evaluate(async () => {
    const demo = ui.createDemo();
    const told: string[] = [];
    Object.assign(globalThis, { told });
    await new Promise(resolve => demo.onOpenChat(resolve)); // the news of the start are out
    demo.onMessageState(({ id, state }) => told.push(`${id} ${state}`));
    demo.onTyping(({ senderName }) => told.push(`typing ${senderName}`));
    demo.onMessageNew(message => told.push(`from ${message.senderName} in ${message.peerId}`));
    await demo.send('4', 'a');
    await demo.send('6', 'b');
    await demo.send('6', 'c');
    const note = await demo.send('note:demo-note', 'd');
    told.push(`note ${note?.state}`);
  });
  await page.clock.runFor(10_000);
  const name = 'Nguyễn Thị Phương Thảo';
  assert.deepEqual(await page.evaluate(() => told), [
    'note read',
    'mock-1001 read',
    'mock-1002 read',
    `typing ${name}`,
    `from ${name} in 6`,
  ]);
});
