/** The handles that set the widths of the columns, remembered on this computer. */
import { onDrag } from './drag.ts';
import { recall, remember } from './storage.ts';
import { pageZoom } from './zoom.ts';

interface Column {
  /** The element id of the handle. */
  handle: string;
  /** The style variable that holds the column's width. */
  variable: string;
  /** The key under which the width is remembered. */
  storage: string;
  usual: number;
  min: number;
  /** The widest: pixels, and a share of the window. */
  max: number;
  share: number;
  /** Where the column lies: the one on the right grows to the left. */
  side: 'left' | 'right';
  /** The Home key resets it, as a double click does. */
  home: boolean;
}

const COLUMNS: Column[] = [
  {
    handle: 'filesResizer',
    variable: '--files-column',
    storage: 'talvero-fm-w',
    usual: 340,
    min: 280,
    max: 720,
    share: 0.6,
    side: 'left',
    home: false,
  },
  {
    handle: 'notesResizer',
    variable: '--notes-column',
    storage: 'talvero-notes-list-w',
    usual: 340,
    min: 260,
    max: 520,
    share: 0.48,
    side: 'left',
    home: true,
  },
  {
    handle: 'panelResizer',
    variable: '--right-panel',
    storage: 'talvero-notes-info-w',
    usual: 330,
    min: 280,
    max: 520,
    share: 0.48,
    side: 'right',
    home: true,
  },
];

const STEP = 24;

/** Kept between its limits; in a window too narrow for both, the least width wins. */
export const clampWidth = (
  width: number,
  column: Pick<Column, 'min' | 'max' | 'share'>,
  windowWidth: number,
): number =>
  Math.max(column.min, Math.min(Math.round(width), column.max, Math.floor(windowWidth * column.share)));

export function setUpResizers() {
  for (const column of COLUMNS) setUp(column);
}

function setUp(column: Column) {
  const handle = document.getElementById(column.handle)!;
  /** 1 when it becomes wider to the right, −1 when to the left. */
  const way = column.side === 'left' ? 1 : -1;
  let wanted = Number(recall(column.storage)) || column.usual;
  let width = wanted;

  function show() {
    width = clampWidth(wanted, column, innerWidth / pageZoom());
    document.documentElement.style.setProperty(column.variable, `${width}px`);
    handle.ariaValueNow = String(width);
  }
  function set(next: number) {
    wanted = clampWidth(next, column, innerWidth / pageZoom());
    show();
  }
  function settle(next: number) {
    set(next);
    remember(column.storage, String(width));
  }

  const begin = ({ clientX }: PointerEvent) => {
    const before = width;
    return (now: PointerEvent) => set(before + (way * (now.clientX - clientX)) / pageZoom());
  };
  onDrag(handle, begin, () => remember(column.storage, String(width)));
  handle.addEventListener('dblclick', () => settle(column.usual));
  handle.addEventListener('keydown', event => {
    if (event.key === 'ArrowRight') settle(width + way * STEP);
    else if (event.key === 'ArrowLeft') settle(width - way * STEP);
    else if (event.key === 'Home' && column.home) settle(column.usual);
    else return;
    event.preventDefault();
  });
  // A small window narrows the column only for as long as it is small.
  addEventListener('resize', show);
  show();
}
