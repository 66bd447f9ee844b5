/** Where the user is: among the colleagues who share, in what one of them shares, or in a folder of that. */
import type { RemotePeer, RemoteShare } from '../../../shared/bridge/shares.ts';
import { nameNow } from '../../people.ts';
import { isWindowShown } from '../../shell/window.ts';
import { API, quietly } from '../../state.ts';
import { answered } from '../../ui/answered.ts';
import { whenQuiet } from '../../ui/on.ts';
import { signal } from '../../ui/signal.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { closeFolder, pauseFolder, readFolder, renewFolder } from './folder.ts';
import { createRetries, type Refusal } from './refusals.ts';

const DEEPEST = 16;

export const place = {
  /** Somebody looks. */
  isShown: false,
  peers: [] as RemotePeer[],
  /** The colleague whose shares are shown; with `share` one of them is open. */
  peer: null as RemotePeer | null,
  shares: [] as RemoteShare[],
  hiddenShares: 0,
  share: null as RemoteShare | null,
  /** The names of the folders from the share down to the open one. */
  path: [] as string[],
  /** Colleagues, or what one of them shares, are being asked for. */
  isLoading: false,
  /** Why they can't be shown. */
  refusal: null as Refusal | null,
};
/** To be called after any change of `place`. */
export const placeChanged = signal();
/** Another colleague was opened, or a share left: what was open in it is to be closed. */
export const shareLeft = signal();

export const labelOf = ({ name, deviceId }: RemotePeer): string => name || deviceId;
/** What a colleague's computer is called, also when it is gone by now. */
export const nameOf = (peerId: string): string =>
  place.peers.find(({ deviceId }) => deviceId === peerId)?.name || nameNow(peerId) || '';
/** The way to an entry of the open folder. */
export const pathTo = (name: string): string => [...place.path, name].join('/');

/** An answer counts only while the user is where it was asked for. */
let turn = 0;
const retries = createRetries(loadShares);

function goTo(next: Partial<typeof place>) {
  turn++;
  retries.begin();
  Object.assign(place, { isLoading: false, refusal: null, path: [] }, next);
}

export function enter() {
  place.isShown = true;
  lookAgain();
  waitForPeers();
  placeChanged();
}
/** Everything stays as it is until somebody looks again. */
export function leave() {
  place.isShown = false;
  retries.stop();
  waitForPeers.stop();
  pauseFolder();
}

const PEERS_MS = 15_000;
/** Colleagues switch their computers on and off. */
const waitForPeers = whenQuiet(async () => {
  if (!place.peer && isWindowShown()) await loadPeers();
  if (place.isShown) waitForPeers();
}, PEERS_MS);

async function loadPeers() {
  if (place.isLoading) return;
  const mine = turn;
  Object.assign(place, { isLoading: true, refusal: null });
  placeChanged();
  const peers = await quietly(API.fm.remote.peers());
  if (mine !== turn) return;
  Object.assign(place, { isLoading: false, peers: peers ?? [] });
  place.refusal = peers ? null : { ok: false, error: 'failed' };
  placeChanged();
}

export function goPeers() {
  goTo({ peer: null, share: null, shares: [] });
  closeFolder();
  shareLeft();
  void loadPeers();
}

export function openPeer(peer: RemotePeer) {
  goTo({ peer, shares: [], hiddenShares: 0 });
  shareLeft();
  void loadShares();
}

/** Back to what the colleague shares. */
function goShares() {
  goTo({ share: null });
  closeFolder();
  shareLeft();
  void loadShares();
}

/** The automatic retries begin anew. */
export function retryShares() {
  retries.begin();
  void loadShares();
}
/** The user is back. Meanwhile colleagues share other folders, save their documents, and let others in after lunch. */
export function lookAgain() {
  if (!place.isShown) return;
  if (!place.peer) void loadPeers();
  else if (place.share) void renewFolder();
  else retryShares();
}

/** Meanwhile the page goes on saying what it waits for. */
async function loadShares() {
  const { peer } = place;
  if (!peer || place.isLoading) return;
  retries.stop();
  const mine = turn;
  place.isLoading = true;
  placeChanged();
  const answer = await answered(API.fm.remote.shares(peer.deviceId));
  if (mine !== turn) return;
  place.isLoading = false;
  place.shares = answer.ok ? answer.shares : [];
  place.hiddenShares = answer.ok ? answer.hidden : 0;
  place.refusal = answer.ok ? null : answer;
  if (!answer.ok && place.isShown) retries.after(answer);
  placeChanged();
}

export function openShare(share: RemoteShare) {
  goTo({ share });
  read();
}

function read() {
  placeChanged();
  void readFolder({
    peerId: place.peer!.deviceId,
    shareId: place.share!.id,
    path: place.path.join('/'),
  });
}

export function enterFolder(name: string) {
  if (place.path.length >= DEEPEST) return appToast(t('fmr.tooDeep'));
  place.path = [...place.path, name];
  read();
}

/** Up to the folder that so many names lead to; none is the share itself. */
export function goUpTo(names: number) {
  if (names >= place.path.length) return;
  place.path = place.path.slice(0, names);
  read();
}

export function goUp() {
  if (place.path.length) goUpTo(place.path.length - 1);
  else if (place.share) goShares();
  else goPeers();
}

/** Asks anew for whatever is shown. */
export function refresh() {
  if (!place.peer) void loadPeers();
  else if (!place.share) {
    place.refusal = null;
    retryShares();
  } else void readFolder();
}
