/** What this computer shares, as the back end last told it. */
import type { Result } from '../../../shared/bridge/entry.ts';
import type { ShareConfigView, ShareRequest, ShareStats } from '../../../shared/bridge/shares.ts';
import { shorten } from '../../../shared/cut.ts';
import { API, findChat, quietly } from '../../state.ts';
import { whenQuiet } from '../../ui/on.ts';
import { signal } from '../../ui/signal.ts';
import { t, textOr } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';

export const sharing = {
  /** The user looks at all of this; else nothing is counted. */
  isShown: false,
  /** Null when it can't be read. */
  config: null as ShareConfigView | null,
  /** Null until the files are counted. */
  stats: null as ShareStats | null,
  /** Devices that wait for the user's consent. */
  waiting: [] as ShareRequest[],
};
/** To be called after any change of `sharing`. */
export const sharingChanged = signal();

export async function loadSharing() {
  const [config, waiting] = await Promise.all([
    quietly(API.fm.share.get()),
    quietly(API.fm.share.getPending()),
  ]);
  Object.assign(sharing, { config, waiting: waiting ?? [] });
  sharingChanged();
}

/** Counting large folders takes seconds, so nothing waits for it. */
export async function loadFigures() {
  if (!sharing.isShown) return;
  const [waiting, stats] = [quietly(API.fm.share.getPending()), quietly(API.fm.share.stats())];
  sharing.waiting = (await waiting) ?? sharing.waiting;
  sharingChanged();
  sharing.stats = (await stats) ?? sharing.stats;
  sharingChanged();
}

const FIGURES_MS = 900;
/** After several changes at once, the figures are read once. */
export const loadFiguresSoon = whenQuiet(loadFigures, FIGURES_MS);

/** Takes over what a change has made of the settings. A refusal is told, except that the user has thought better of it. */
export async function changed(asked: Promise<Result<{ config: ShareConfigView }>>): Promise<boolean> {
  const answer = (await quietly(asked)) ?? { ok: false, error: 'generic' };
  if (answer.ok) sharing.config = answer.config;
  else if (answer.error !== 'cancelled')
    appToast(textOr(`share.err.${answer.error}`, t('share.err.generic')));
  sharingChanged();
  return answer.ok;
}

/** Sharing can be on without a folder. */
export const isAnyShared = ({ shares }: ShareConfigView): boolean => shares.some(({ enabled }) => enabled);

/** What a device is called, whether or not the user still has a chat with it. */
export const deviceName = (deviceId: string, written?: string): string =>
  written ||
  findChat(deviceId)?.name ||
  sharing.config?.approvals.find(approval => approval.deviceId === deviceId)?.name ||
  shorten(deviceId, 14);
