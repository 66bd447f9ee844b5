import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { chat } from './kit/desks.ts';
import { eventually } from './kit/eventually.ts';
import { withoutNetwork } from './kit/network.ts';
import { withoutBrowser } from './kit/page.ts';
import {
  bePatient,
  ended,
  heardAgain,
  hold,
  loseNext,
  openPhones,
  release,
  signals,
  until,
  type Watched,
  watch,
} from './kit/phones.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;
declare const watched: Watched;
declare const CallUI: typeof import('../src/page/calls/calls.ts').CallUI;

test('two colleagues call each other', { skip: withoutBrowser || withoutNetwork }, async t => {
  const { an, binh, both, computer, talk } = await openPhones(t);

  await t.test('and talk', async () => {
    await an.click('#callBtn');
    await an.locator('#callPeer', { hasText: 'Đang gọi' }).waitFor();
    await an.click('#callMute');
    const muteAt = await an.locator('#callMute').boundingBox();
    await an.keyboard.press('Space'); // who was writing goes on
    await binh.click('#callAccept');
    for (const page of both) await page.locator('#callPeer', { hasText: /\d:(?!00)\d\d/ }).waitFor();
    assert.equal(await an.evaluate(() => watched.tracks[0]!.enabled), false);
    assert.deepEqual(await an.locator('#callMute').boundingBox(), muteAt, 'no other button stands there now');
    await an.click('#callMute');
    assert.equal(await an.evaluate(() => watched.tracks[0]!.enabled), true);
    const [question] = await Promise.all([
      an.waitForEvent('dialog'),
      an.evaluate(() => void setTimeout(() => location.reload())), // as whoever closes the window
    ]);
    assert.equal(question.type(), 'beforeunload');
    await question.dismiss();
    await until(binh, { state: 'active' });
    await binh.click('#callHangup');
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
  });

  await t.test('and by keys alone', async () => {
    const hasHangup = (page: Page) =>
      eventually(async () =>
        assert.equal(await page.evaluate(() => document.activeElement!.id), 'callHangup', 'Enter hangs up'),
      );
    await an.fill('#msgInput', '');
    await an.press('#callBtn', 'Enter');
    await hasHangup(an);
    await an.keyboard.type('Alô');
    assert.equal(await an.inputValue('#msgInput'), 'Alô');
    await binh.press('#callAccept:enabled', 'Enter');
    await hasHangup(binh);
    await binh.keyboard.press('Enter');
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');

    // Whoever was filling in a form comes back there: a blank would end the call.
    await binh.click('#taskBtn');
    const priority = binh.locator('select[name="priority"]');
    await priority.focus();
    await an.fill('#msgInput', '');
    await an.press('#callBtn', 'Enter');
    await binh.locator('#callAccept:enabled').waitFor();
    for (const key of ['Escape', 'Tab', 'Tab', 'Enter']) await binh.keyboard.press(key);
    await until(binh, { state: 'active' });
    assert.ok(await priority.evaluate(one => one === document.activeElement));
    await binh.keyboard.press('Escape');
    await an.keyboard.press('Enter');
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');

    await an.keyboard.type('Alô');
    await an.press('#callBtn', 'Enter');
    await binh.locator('#incomingCall').waitFor();
    await an.keyboard.press('Space');
    assert.equal(await an.inputValue('#msgInput'), 'Alô ', 'who is writing goes on');
    await an.fill('#msgInput', '');
    await an.click('#callHangup');
    await ended(both, 'Đã gọi – không trả lời', 'Cuộc gọi nhỡ');
  });

  await t.test('and are heard or not, whatever lies over the window', async () => {
    await talk();
    await an.click('#taskBtn');
    await an.click('#callMute');
    assert.equal(await an.evaluate(() => watched.tracks[0]!.enabled), false);
    const title = an.locator('.dialog input').first();
    await an.keyboard.type('Gọi lại');
    assert.equal(await title.inputValue(), 'Gọi lại');
    const hangup = an.locator('#callHangup');
    await eventually(async () => {
      await an.keyboard.press('Tab');
      assert.ok(await hangup.evaluate(one => one === document.activeElement));
    });
    await an.keyboard.press('Enter');
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
    await an.keyboard.press('Escape');
    await an.getByRole('button', { name: 'Bỏ', exact: true }).click();
    await title.waitFor({ state: 'detached' });
  });

  await t.test('or not', async () => {
    await an.click('#callBtn');
    await binh.click('#callReject');
    await ended(both, 'Cuộc gọi bị từ chối', 'Bạn đã từ chối cuộc gọi');
    await chat(binh, 'Bảng tin').click();
    await an.click('#callBtn');
    await binh.locator('#incomingCall').waitFor();
    await an.click('#callHangup');
    await chat(binh, 'An').locator('.badge', { hasText: '1' }).waitFor();
    await chat(binh, 'An').click();
    await ended(both, 'Đã gọi – không trả lời', 'Cuộc gọi nhỡ');
  });

  await t.test('at the same moment', async () => {
    for (const page of both) await hold(page, 'before');
    for (const page of both) await page.click('#callBtn');
    for (const page of both) await page.waitForFunction(() => watched.signals.includes('CALL_OFFER'));
    await Promise.all(both.map(release));
    for (const page of both) await until(page, { state: 'active' });
    await an.click('#callHangup');
    await ended(both, ' ·', ' ·');
    await eventually(async () => assert.equal(await binh.locator('#messages .service-line').count(), 8));
  });

  await t.test('and show pictures from camera and screen, on, off and on again', async () => {
    await talk();
    await Promise.all(both.map(signals));
    await an.click('#callCamera');
    await until(binh, { remoteVideoLive: true, stageShown: true, previewShown: false });
    await until(an, { remoteVideoLive: false, stageShown: true, previewShown: true, maxBitrate: 4e6 });
    // On other screens only the bar tells that there is something to see.
    const sign = binh.locator('#callPeer').getByText('Xem hình');
    await binh.click('#railToday');
    await sign.waitFor();
    await binh.click('#callPeer');
    await sign.waitFor({ state: 'hidden' });
    const lefts = await binh
      .locator('#callPeer > :not(.call-picture)')
      .evaluateAll(parts => parts.map(part => part.getBoundingClientRect().left));
    assert.equal(lefts[1], lefts[0], 'the time stays below the name, with that sign and without');
    await an.click('#callScreen');
    await until(an, { videoMode: 'screen', maxBitrate: 8e6 });
    // As the system's own button does it.
    await an.evaluate(() => watched.tracks.at(-1)!.dispatchEvent(new Event('ended')));
    await until(binh, { remoteVideoLive: false, stageShown: false });
    await an.click('#callCamera');
    await until(binh, { remoteVideoLive: true });
    assert.deepEqual(await signals(an), ['CALL_OFFER again'], 'only the first picture needs a new offer');
    await binh.click('#callCamera');
    await until(an, { remoteVideoLive: true });

    const stage = (await an.locator('#callStage').boundingBox())!;
    await an.hover('#localPreview');
    await an.mouse.down();
    await an.mouse.move(5, 5);
    await an.mouse.up();
    await eventually(async () => {
      const { x, y } = (await an.locator('#localPreview').boundingBox())!;
      assert.deepEqual([x - stage.x, y - stage.y], [6, 6], 'the own picture stays on the stage');
    });
    await an.click('#callCamera');
    await until(an, { videoMode: 'off', stageShown: true, previewShown: false });

    await an.evaluate(() => {
      const source = (id: string, name: string) => ({
        id,
        name,
        isScreen: id.startsWith('screen'),
        thumb: '',
      });
      talvero.getScreenSources = async () => [
        source('window:1', '<i>Thư</i>'),
        source('screen:1', 'Màn hình 1'),
      ];
    });
    await an.click('#callScreen');
    const picker = an.getByRole('dialog', { name: 'Chọn nội dung để chia sẻ' });
    await picker
      .getByRole('region', { name: 'CỬA SỔ' })
      .getByRole('button', { name: '<i>Thư</i>' })
      .waitFor();
    await binh.click('#callHangup');
    await picker.waitFor({ state: 'detached' });
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
  });

  await t.test('with pictures that cover the messages, which wait unread', async () => {
    await talk();
    await an.click('#callCamera');
    await until(binh, { stageShown: true });
    await an.fill('#msgInput', 'Tệp ở đâu?');
    await an.press('#msgInput', 'Enter');
    await binh.locator('#railChat .badge').waitFor();
    // Every other chat can be read meanwhile.
    await chat(binh, 'Bảng tin').click();
    await binh.locator('#messages').waitFor();
    assert.ok(await binh.isHidden('#callStage'));
    await binh.click('#callPeer');
    await binh.locator('#callStage').waitFor();
    const tick = an.locator('#messages .msg-row', { hasText: 'Tệp ở đâu?' }).locator('.tick');
    await tick.and(an.locator('[title="Đã nhận"]')).waitFor({ state: 'attached' });
    await an.click('#callCamera');
    await tick.and(an.locator('.read')).waitFor();
    await binh.locator('#railChat .badge').waitFor({ state: 'detached' });
    await an.click('#callHangup');
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
  });

  await t.test('with pictures beside which they write and read', async () => {
    await talk();
    await an.click('#callCamera');
    await until(binh, { stageShown: true });
    await binh.fill('#msgInput', 'Ở trang 3');
    await binh.click('#callStage');
    await binh.click('#msgInput');
    await binh.press('#msgInput', 'Enter');
    await an.fill('#msgInput', 'Điều mấy?');
    await an.press('#msgInput', 'Enter');
    await binh.locator('#railChat .badge').waitFor();
    await binh.click('#callPeer');
    await binh.locator('#railChat .badge').waitFor({ state: 'detached' });
    await binh.locator('#messages .msg-row', { hasText: 'Điều mấy?' }).click();
    await binh.click('#callStage');
    await binh.click('#callPeer');
    await binh.locator('#messages').waitFor({ state: 'hidden' });
    await an.click('#callHangup');
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
  });

  await t.test('with pictures that both sides begin at the same moment', async () => {
    await talk();
    for (const page of both) await hold(page, 'before');
    for (const page of both) await page.click('#callCamera');
    for (const page of both) await page.waitForFunction(() => watched.signals.at(-1) === 'CALL_OFFER again');
    await Promise.all(both.map(release));
    for (const page of both) await until(page, { remoteVideoLive: true, signalingState: 'stable' });
    await an.click('#callHangup');
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
  });

  await t.test('with pictures, however late a back end reports', async () => {
    for (const [one, other] of [both, both.toReversed()] as [Page, Page][]) {
      await talk();
      await hold(one, 'after');
      await one.click('#callCamera');
      await until(other, { remoteVideoLive: true });
      await other.click('#callCamera');
      await until(one, { remoteVideoLive: true });
      await release(one);
      await an.click('#callHangup');
      await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
    }
  });

  await t.test('with pictures, although an offer and an answer were lost', async () => {
    await talk();
    for (const page of both) await loseNext(page);
    await an.click('#callCamera');
    await until(binh, { remoteVideoLive: true });
    await binh.click('#callCamera');
    await until(an, { remoteVideoLive: true, signalingState: 'stable' });
    await an.click('#callHangup');
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
  });

  await t.test('while the network is away for a moment, but not for longer', async () => {
    await talk();
    await an.click('#callCamera');
    await until(binh, { remoteVideoLive: true });
    computer.pullCable();
    await until(binh, { remoteVideoLive: false });
    computer.plugCable();
    await until(binh, { remoteVideoLive: true, state: 'active' });
    await until(an, { state: 'active' });
    await heardAgain(both);

    for (const page of both) await bePatient(page, false);
    computer.pullCable();
    await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
    computer.plugCable();
    await heardAgain(both);
    for (const page of both) await bePatient(page, true);
  });

  await t.test('until one of them loads the page again', async () => {
    const earlier = await an.locator('#messages .service-line').count();
    await talk();
    await an.reload();
    await ended([binh], 'Cuộc gọi đến ·');
    await chat(an, 'Bình').click();
    await an.locator('#messages .service-line').nth(earlier).filter({ hasText: 'Cuộc gọi đi ·' }).waitFor();
    await watch(an);
  });

  await t.test('until one of them opens a second page', async () => {
    await talk();
    await binh.evaluate(() => void open('/'));
    await binh.getByText('Talvero đang mở ở trang khác').waitFor();
    await binh.waitForFunction(() => watched.tracks.every(track => track.readyState === 'ended'));
    await an.waitForFunction(() => !CallUI.active());
  });
});
