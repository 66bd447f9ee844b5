import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openCallers, settled } from '../../../test/kit/callers.ts';

/** An rings Bình. */
async function ring() {
  const office = openCallers('an', 'binh', 'chi', 'stranger');
  await office.an.calls.startCall('binh');
  assert.deepEqual([office.an.state, office.binh.state], ['outgoing', 'incoming']);
  return office;
}
async function answer() {
  const office = await ring();
  await office.binh.calls.accept();
  await settled();
  assert.deepEqual([office.an.state, office.binh.state], ['connecting', 'connecting']);
  return office;
}
async function talk() {
  const office = await answer();
  office.connect();
  assert.deepEqual([office.an.state, office.binh.state], ['active', 'active']);
  return office;
}
type Office = Awaited<ReturnType<typeof ring>>;
type Act = (office: Office) => unknown;

const declines: Act = ({ binh }) => binh.calls.reject();
const hangsUp: Act = ({ an }) => an.calls.hangup();
const hangsUpLater: Act = async ({ binh, clock }) => {
  await clock.pass(64_600);
  binh.calls.hangup();
};
const hasNoMicrophone: Act = ({ binh }) => {
  binh.allows = () => false;
  return binh.calls.accept();
};
const vanishes: Act = ({ an, clock }) => {
  an.isOnline = false;
  return clock.pass(55_000);
};
const losesHisCaller: Act = async ({ an, binh, clock }) => {
  an.isOnline = false;
  await binh.calls.accept();
  return clock.pass(45_000);
};
const givesUpUnheard: Act = async ({ an, binh }) => {
  an.isOnline = false;
  an.calls.hangup();
  await settled();
  await settled();
  an.isOnline = true;
  await binh.calls.accept();
};
const isNoLongerThere: Act = async ({ an, clock }) => {
  an.isOnline = false;
  an.calls.hangup();
  await settled();
  an.isOnline = true;
  await clock.pass(3_000);
};
const sendsNonsense: Act = ({ an }) => {
  an.hear('binh', { type: 'CALL_ANSWER', callId: an.shown!.callId, sdp: 'nonsense' });
  return settled();
};
const fallsSilent: Act = ({ an }) => an.calls.onPeerOffline('binh');
const givesUpTooSoon: Act = async ({ an, binh }) => {
  let allow = (_: boolean) => {};
  binh.allows = () => new Promise(done => (allow = done));
  const accepting = binh.calls.accept();
  an.calls.hangup();
  await settled();
  allow(true);
  await accepting;
};

test('both sides end together, and each keeps its own log', async t => {
  for (const [what, before, act, an, binh] of [
    ['the caller hangs up', talk, hangsUp, 'ended 0', 'ended 0'],
    ['the callee hangs up', talk, hangsUpLater, 'ended 65', 'ended 65'],
    ['the caller gives up', ring, hangsUp, 'missed', 'missed'],
    ['the caller gives up while the callee allows the microphone', ring, givesUpTooSoon, 'missed', 'missed'],
    ['the caller gives up while the network is away', ring, givesUpUnheard, 'missed', 'ended'],
    ['the caller gave up while this computer slept', ring, isNoLongerThere, 'missed', 'missed'],
    ['nobody answers', ring, ({ clock }) => clock.pass(45_000), 'missed', 'missed'],
    ['the caller vanishes while it rings', ring, vanishes, 'missed', 'missed'],
    ['the callee declines', ring, declines, 'rejected', 'rejected'],
    ['the callee has no microphone', ring, hasNoMicrophone, 'missed', 'missed'],
    ['the answer finds nobody', ring, losesHisCaller, 'missed', 'lost missed'],
    ['the answer makes no sense', ring, sendsNonsense, 'lost missed', 'lost missed'],
    ['hung up before there was a connection', answer, hangsUp, 'ended', 'ended'],
    ['no connection comes about', answer, o => o.an.connections[0]!.become('failed'), 'missed', 'ended'],
    ['the peer falls silent', talk, fallsSilent, 'lost ended 0', ''],
    ['the callee had lost the network before it rang', ring, fallsSilent, 'lost missed', ''],
  ] satisfies [string, typeof ring, Act, string, string][])
    await t.test(what, async () => {
      const office = await before();
      await act(office);
      await settled();
      assert.deepEqual(office.an.logs, [`to binh: ${an}`]);
      if (!binh) return;
      assert.deepEqual(office.binh.logs, [`from an: ${binh}`]);
      assert.deepEqual(office.leftovers(), []);
    });
});

test('whoever neither ended a call nor was told of a fault hears how it ended', async () => {
  const isBlocked: Act = ({ an }) => an.connections[0]!.become('failed');
  for (const [before, act, an, binh] of [
    [ring, ({ clock }) => clock.pass(45_000), 'missed', 'missed'],
    [ring, hangsUp, '', 'missed'],
    [ring, declines, 'rejected', ''],
    [talk, hangsUp, '', 'ended'],
    [ring, hasNoMicrophone, '', ''],
    [answer, isBlocked, '', ''],
  ] satisfies [typeof ring, Act, string, string][]) {
    const office = await before();
    await act(office);
    await settled();
    assert.deepEqual([office.an.told.join(), office.binh.told.join()], [an, binh], act.name);
  }
});

test("time that the computer slept, or by which its clock was set, isn't time that the two talked", async () => {
  for (const jump of [8 * 3_600_000, -3_600_000]) {
    const { an, clock } = await talk();
    await clock.pass(60_000);
    clock.time += jump;
    an.calls.hangup();
    assert.deepEqual(an.logs, ['to binh: ended 60']);
  }
});

test('two who call each other at the same moment talk at once', async t => {
  for (const first of ['an', 'binh'] as const)
    await t.test(`${first} is a little faster`, async () => {
      const office = openCallers('an', 'binh');
      const { an, binh } = office;
      const second = first === 'an' ? 'binh' : 'an';
      void office[first].calls.startCall(second);
      void office[second].calls.startCall(first);
      await new Promise<void>(process.nextTick); // the offers are made, but not yet delivered
      binh.calls.toggleMute();
      await settled();
      await settled();
      office.connect();
      assert.deepEqual([an.state, binh.state], ['active', 'active']);
      assert.equal(an.calls.current()!.callId, binh.calls.current()!.callId);
      assert.deepEqual([an.calls.current()!.role, binh.calls.current()!.role], ['caller', 'callee']);
      assert.equal(binh.shown!.muted, true, 'who was muted sees it still');
      assert.deepEqual(
        binh.microphones.map(({ enabled }) => enabled),
        [false],
      );
      binh.calls.hangup();
      await settled();
      assert.deepEqual([...an.logs, ...binh.logs], ['to binh: ended 0', 'from an: ended 0']);
      assert.deepEqual(office.leftovers(), []);
    });
});

test('a third call leaves the running one alone', async () => {
  const office = await talk();
  const { an, chi, stranger } = office;
  await chi.calls.startCall('an');
  await stranger.calls.startCall('an');
  await settled();
  assert.equal(an.state, 'active');
  assert.deepEqual(an.logs, ['from chi: busy']);
  assert.deepEqual([...chi.logs, ...stranger.logs], ['to an: busy', 'to an: busy']);
  an.calls.hangup();
  await settled();
  assert.deepEqual(office.leftovers(), []);
});

test('three who call each other in a circle are all busy', async () => {
  const office = openCallers('an', 'binh', 'chi');
  const { an, binh, chi } = office;
  void an.calls.startCall('binh');
  void binh.calls.startCall('chi');
  await chi.calls.startCall('an');
  await settled();
  await settled();
  assert.deepEqual(
    [an, binh, chi].map(({ logs }) => logs.toSorted()),
    [
      ['from chi: busy', 'to binh: busy'],
      ['from an: busy', 'to chi: busy'],
      ['from binh: busy', 'to an: busy'],
    ],
  );
  assert.deepEqual(office.leftovers(), []);
});

test('somebody unknown never rings', async () => {
  const { an, stranger } = openCallers('an', 'stranger');
  await stranger.calls.startCall('an');
  await settled();
  assert.equal(an.shown, null);
  assert.deepEqual([an.logs, stranger.logs], [[], ['to an: busy']]);
});

test('a call that comes in while the own one waits for the microphone goes first', async () => {
  const office = openCallers('an', 'binh', 'chi');
  const { an, binh, chi } = office;
  let allow = (_: boolean) => {};
  an.allows = () => new Promise(done => (allow = done));
  const starting = an.calls.startCall('chi');
  void an.calls.startCall('binh'); // a second press does nothing
  await binh.calls.startCall('an');
  allow(true);
  await starting;
  assert.equal(an.state, 'incoming');
  assert.deepEqual(chi.received, []);
  an.calls.reject();
  await settled();
  assert.deepEqual(office.leftovers(), []);
});

test("an offer that can't be delivered leaves no log, and the caller is told", async () => {
  const office = openCallers('an', 'binh');
  office.binh.isOnline = false;
  await office.an.calls.startCall('binh');
  assert.deepEqual([office.an.logs, office.an.faults], [[], ['binh: unreachable']]);
  assert.deepEqual(office.leftovers(), []);
});

test('both hear that the network lets no call through', async () => {
  for (const fail of [
    ({ binh }) => binh.connections[0]!.become('failed'),
    ({ clock }) => clock.pass(20_000),
  ] satisfies Act[]) {
    const office = await answer();
    await fail(office);
    await settled();
    assert.deepEqual([office.an.faults, office.binh.faults], [['binh: blocked'], ['an: blocked']]);
    assert.deepEqual(office.leftovers(), []);
  }
});

test('the caller reads why somebody without a microphone could not answer', async () => {
  const office = await ring();
  await hasNoMicrophone(office);
  await settled();
  assert.deepEqual(office.an.faults, ['binh: noMicrophone']);
});

test('colleagues with another version hear what they know', async () => {
  const { an, binh } = await talk();
  binh.calls.hangup();
  await settled();
  const { callId } = binh.received[0]!;
  const way = { type: 'CALL_ICE', callId, candidate: { candidate: 'first' } };
  assert.deepEqual(binh.received, [{ type: 'CALL_OFFER', callId, sdp: 'v=0' }, way]);
  assert.deepEqual(an.received, [
    { type: 'CALL_ICE', callId }, // older versions pass over it
    { type: 'CALL_ANSWER', callId, sdp: 'v=0' },
    way,
    { type: 'CALL_END', callId, reason: 'hangup' },
  ]);
});

test('addresses wait for the description they belong to', async () => {
  const { an, binh } = await ring();
  await settled();
  for (let i = 2; i <= 70; i++) an.connections[0]!.find(String(i));
  await settled();
  binh.hear('an', { type: 'CALL_OFFER', callId: an.shown!.callId, sdp: 'v=0' }); // delivered twice
  binh.hear('chi', { type: 'CALL_ICE', callId: an.shown!.callId, candidate: { candidate: 'false' } });
  await binh.calls.accept();
  assert.deepEqual(binh.connections[0]!.candidates, [
    'first',
    ...Array.from({ length: 63 }, (_, i) => String(i + 2)),
  ]);
  an.connections[0]!.find('late');
  await settled();
  assert.equal(binh.connections[0]!.candidates.at(-1), 'late');
  assert.deepEqual(an.connections[0]!.candidates, ['first']);
});

test('whoever pulls out the headset is heard through the next microphone', async () => {
  const office = await talk();
  const { an, binh } = office;
  an.calls.toggleMute();
  an.microphones[0]!.pullOut();
  await settled();
  const [, next] = an.microphones;
  assert.equal(an.connections[0]!.sound, next);
  assert.equal(next!.enabled, false, 'who was muted stays so');
  an.calls.toggleMute();
  assert.equal(next!.enabled, true);

  // There is no other one, until the headset is back; Windows may need a moment more to let it be used.
  for (const [i, tryAgain] of [an.calls.onMicrophone, () => [1, 2].map(an.calls.toggleMute)].entries()) {
    an.allows = () => false;
    an.microphones.at(-1)!.pullOut();
    await settled();
    an.calls.onMicrophone();
    await settled();
    an.allows = () => true;
    tryAgain();
    await settled();
    assert.equal(an.microphones.length, i + 3);
    assert.equal(an.connections[0]!.sound, an.microphones.at(-1));
  }

  binh.allows = async () => {
    binh.calls.hangup();
    return true;
  };
  binh.microphones[0]!.pullOut();
  await settled();
  assert.deepEqual(office.leftovers(), []);
});

test('a connection has five seconds to come back', async () => {
  const { an, binh, clock } = await talk();
  const [connection] = an.connections;
  connection!.become('disconnected');
  await clock.pass(4_900);
  connection!.become('connected');
  await clock.pass(10_000);
  assert.equal(an.state, 'active');
  connection!.become('disconnected');
  await clock.pass(5_000);
  assert.deepEqual([an.state, binh.state], [undefined, undefined]);
  assert.deepEqual([...an.logs, ...binh.logs], ['to binh: lost ended 20', 'from an: lost ended 20']);
});
