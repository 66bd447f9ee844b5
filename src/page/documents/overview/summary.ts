/** What the whole library holds, whatever the list shows. */
import { eachInSteps } from '../../../shared/rests.ts';
import { signal } from '../../ui/signal.ts';
import { candidateTest, equalFiles, LIST_TABS } from '../cleanup/candidates.ts';
import { CLEAN_TABS, type CleanTab, USUAL_THRESHOLDS } from '../cleanup/cleaning.ts';
import { usesNow } from '../cleanup/uses.ts';
import { drawWith } from '../draw.ts';
import { library, libraryChanged } from '../library.ts';
import { marksChanged } from '../marks.ts';
import { countStats, type OverviewStats } from './stats.ts';

export const summary = {
  /** Null until the library was counted. */
  stats: null as OverviewStats | null,
  /** How much there is to clean up, as the screen for it counts; equal documents by their groups. */
  counts: { dups: 0, big: 0, old: 0, recv: 0 } as Record<CleanTab, number>,
  /** What there would be to gain if one of each group were left. */
  spare: 0,
  /** Whatever there is something of to clean up. */
  tabs: [] as CleanTab[],
};
export const summaryChanged = signal();

const LATEST_MS = 1000;

/** The list comes first. */
export const setUpSummary = () =>
  drawWith(
    () => requestIdleCallback(() => void summarize(), { timeout: LATEST_MS }),
    libraryChanged,
    marksChanged,
  );

let runs = 0;

/** Counts in steps, so that nothing has to wait for it; after a change it begins anew. */
async function summarize() {
  const own = ++runs;
  const { files, duplicates } = library;
  const stats = countStats();
  const groups = equalFiles(duplicates, files);
  const counts = { dups: groups.length, big: 0, old: 0, recv: 0 };
  const uses = usesNow();
  const tests = LIST_TABS.map(tab => [tab, candidateTest(tab, USUAL_THRESHOLDS, uses)] as const);
  await eachInSteps(files.values(), file => {
    if (own !== runs) return;
    stats.add(file);
    for (const [tab, isCandidate] of tests) if (isCandidate(file)) counts[tab]++;
  });
  if (own !== runs) return;
  Object.assign(summary, {
    stats: stats.result(),
    counts,
    spare: groups.reduce((sum, group) => sum + group[0]!.size * (group.length - 1), 0),
    tabs: CLEAN_TABS.filter(tab => counts[tab]),
  });
  summaryChanged();
}
