/** Where each document of the list stands, so that only those in view have to be drawn. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { FILE_CATEGORIES } from '../../../shared/file-formats.ts';
import { addTo } from '../../../shared/maps.ts';
import { eachInSteps } from '../../../shared/rests.ts';
import { fmtMonth } from '../../ui/format.ts';
import { HEAD_HEIGHT, rowsBetween, type Stretch, topOfRow } from '../../ui/long-list.ts';
import { t } from '../../ui/texts.ts';
import { dateOf, shortFolder } from '../facts.ts';
import type { Group } from '../listing.ts';

export const FILE_HEIGHT = 44;

interface Head {
  label: string;
  /** The whole of what the label shortens. */
  title?: string;
}
export interface Section extends Stretch {
  /** Null where the list isn't grouped. */
  head: Head | null;
}
export interface Layout {
  files: readonly FmFile[];
  sections: readonly Section[];
  height: number;
}
export const NO_ROWS: Layout = { files: [], sections: [], height: 0 };

type Compare<T> = (a: T, b: T) => number;

interface Grouping<K> {
  keyOf: (file: FmFile) => K;
  compare: Compare<K>;
  head: (file: FmFile) => Head;
}
const groupings = (byText: Compare<string>): Record<Exclude<Group, 'none'>, Grouping<any>> => ({
  folder: {
    keyOf: file => file.dir,
    compare: byText,
    head: ({ dir }) => ({ label: shortFolder(dir), title: dir }),
  },
  type: {
    keyOf: file => FILE_CATEGORIES.indexOf(file.cat),
    compare: (a, b) => a - b,
    head: ({ cat }) => ({ label: t(`fm.cat.${cat}`) }),
  },
  month: {
    keyOf: file => {
      const date = new Date(dateOf(file));
      return 12 * date.getFullYear() + date.getMonth();
    },
    compare: (a, b) => b - a,
    head: file => ({ label: fmtMonth(dateOf(file)) }),
  },
});

/** Documents keep their order inside each group. */
export async function layOut(
  files: readonly FmFile[],
  group: Group,
  byText: Compare<string>,
): Promise<Layout> {
  if (group === 'none') {
    const section = { head: null, from: 0, count: files.length, top: 0 };
    return { files, sections: [section], height: files.length * FILE_HEIGHT };
  }
  const { keyOf, compare, head } = groupings(byText)[group];
  const groups = new Map<unknown, FmFile[]>();
  await eachInSteps(files, file => addTo(groups, keyOf(file), file));
  const inOrder: FmFile[] = [];
  const sections: Section[] = [];
  let height = 0;
  for (const key of [...groups.keys()].sort(compare)) {
    const own = groups.get(key)!;
    const top = height + HEAD_HEIGHT;
    sections.push({ head: head(own[0]!), from: inOrder.length, count: own.length, top });
    for (const file of own) inOrder.push(file);
    height = top + own.length * FILE_HEIGHT;
  }
  return { files: inOrder, sections, height };
}

export const topOf = ({ sections }: Layout, index: number): number => topOfRow(sections, index, FILE_HEIGHT);

/** The documents of a section between two heights: the first index, and the one behind the last. */
export const indexesBetween = (section: Section, above: number, below: number): [number, number] =>
  rowsBetween(section, above, below, FILE_HEIGHT);

/** Where a document of the old list stands in the new one; −1 for none, or for one that is no longer there. */
export function indexAfter(before: Layout, now: Layout, index: number): number {
  const id = before.files[index]?.id;
  if (!id || now.files[index]?.id === id) return id ? index : -1;
  return now.files.findIndex(file => file.id === id);
}

/** How far to scroll for the first document in view to stay where it is. Whoever is at the top sees what is new there. */
export function scrollAfter(before: Layout, now: Layout, scrollTop: number): number {
  const section = before.sections.find(({ top, count }) => top + count * FILE_HEIGHT > scrollTop);
  const first = section && scrollTop ? indexesBetween(section, scrollTop, scrollTop)[0] : -1;
  const index = indexAfter(before, now, first);
  // One that was changed has a new place itself.
  if (index < 0 || before.files[first]!.mtimeMs !== now.files[index]!.mtimeMs) return scrollTop;
  return scrollTop + topOf(now, index) - topOf(before, first);
}
