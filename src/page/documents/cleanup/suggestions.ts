/** How much there is to clean up in the whole library, whatever the list shows. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { filesChanged, library, libraryChanged } from '../library.ts';
import { marksChanged } from '../marks.ts';
import { recentFiles } from '../recent-files.ts';
import { candidates, equalFiles, type ListTab, type Uses } from './candidates.ts';
import { CLEAN_TABS, type CleanTab, USUAL_THRESHOLDS } from './cleaning.ts';

export interface Suggestions {
  /** Equal documents that are still there, the largest gain first. */
  groups: FmFile[][];
  /** Equal documents count by groups, others one by one. */
  counts: Record<CleanTab, number>;
  /** The kinds that there is something of. */
  tabs: CleanTab[];
}

let known: Suggestions | null = null;
for (const change of [filesChanged, libraryChanged, marksChanged])
  change.on(() => {
    known = null;
  });

export function suggestions(): Suggestions {
  if (known) return known;
  const { files, duplicates } = library;
  const count = (tab: ListTab, uses: Uses = new Map()) =>
    candidates(tab, USUAL_THRESHOLDS, files, uses).length;
  const groups = equalFiles(duplicates, files);
  const counts = {
    dups: groups.length,
    big: count('big'),
    old: count('old'),
    recv: count('recv', recentFiles()),
  };
  known = { groups, counts, tabs: CLEAN_TABS.filter(tab => counts[tab]) };
  return known;
}
