/** What the clean-up screen shows; the screen is open while there is a tab. */
import type { IconName } from '../../ui/icons.ts';
import { signal } from '../../ui/signal.ts';

export const CLEAN_TABS = ['dups', 'big', 'old', 'recv'] as const;
export type CleanTab = (typeof CLEAN_TABS)[number];
export const CLEAN_ICONS: Record<CleanTab, IconName> = {
  dups: 'copy',
  big: 'hard-drive',
  old: 'history',
  recv: 'inbox',
};

/** Megabytes, and days. */
export const USUAL_THRESHOLDS = { big: 50, old: 365, recv: 90 };
export type Thresholds = typeof USUAL_THRESHOLDS;

export const cleaning = {
  tab: null as CleanTab | null,
  thresholds: USUAL_THRESHOLDS,
  /** The ids of the chosen documents. */
  chosen: new Set() as ReadonlySet<string>,
};
/** To be called after any change of `cleaning`. */
export const cleaningChanged = signal();

export function clean(change: Partial<typeof cleaning>) {
  Object.assign(cleaning, change);
  cleaningChanged();
}

export const closeCleanup = () => cleaning.tab && clean({ tab: null });
