import { test } from 'node:test';
import { withoutNetwork } from './kit/network.ts';
import { withoutBrowser } from './kit/page.ts';
import { bePatient, ended, heardAgain, openPhones, until } from './kit/phones.ts';

test('a call outlives a short break of the network', { skip: withoutBrowser || withoutNetwork }, async t => {
  const { an, binh, both, computers, talk } = await openPhones(t);
  const [computer] = computers;
  await talk();
  await an.click('#callCamera');
  await until(binh, { remoteVideoLive: true });
  const hurryAgain = await Promise.all(both.map(bePatient));
  computer.pullCable();
  await until(binh, { remoteVideoLive: false });
  computer.plugCable();
  await until(binh, { remoteVideoLive: true, state: 'active' });
  await until(an, { state: 'active' });
  await heardAgain(both);
  for (const hurry of hurryAgain) await hurry();

  computer.pullCable();
  await ended(both, 'Cuộc gọi đi ·', 'Cuộc gọi đến ·');
  computer.plugCable();
  await heardAgain(both);
  await talk();
});
