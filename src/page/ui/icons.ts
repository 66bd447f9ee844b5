import archive from 'lucide-static/icons/archive.svg';
import arrowUp from 'lucide-static/icons/arrow-up.svg';
import bell from 'lucide-static/icons/bell.svg';
import bellOff from 'lucide-static/icons/bell-off.svg';
import bookmark from 'lucide-static/icons/bookmark.svg';
import calendarDays from 'lucide-static/icons/calendar-days.svg';
import check from 'lucide-static/icons/check.svg';
import checkCheck from 'lucide-static/icons/check-check.svg';
import clock from 'lucide-static/icons/clock.svg';
import ellipsis from 'lucide-static/icons/ellipsis.svg';
import file from 'lucide-static/icons/file.svg';
import folderOpen from 'lucide-static/icons/folder-open.svg';
import image from 'lucide-static/icons/image.svg';
import listChecks from 'lucide-static/icons/list-checks.svg';
import megaphone from 'lucide-static/icons/megaphone.svg';
import menu from 'lucide-static/icons/menu.svg';
import messageSquareText from 'lucide-static/icons/message-square-text.svg';
import moon from 'lucide-static/icons/moon.svg';
import notebookPen from 'lucide-static/icons/notebook-pen.svg';
import pin from 'lucide-static/icons/pin.svg';
import plus from 'lucide-static/icons/plus.svg';
import search from 'lucide-static/icons/search.svg';
import sparkles from 'lucide-static/icons/sparkles.svg';
import sun from 'lucide-static/icons/sun.svg';
import users from 'lucide-static/icons/users.svg';
import x from 'lucide-static/icons/x.svg';
import { Html } from './html.ts';

/** The icons in use, under their names in the icon set; only these enter the page. */
const ICONS = {
  archive,
  'arrow-up': arrowUp,
  bell,
  'bell-off': bellOff,
  bookmark,
  'calendar-days': calendarDays,
  check,
  'check-check': checkCheck,
  clock,
  ellipsis,
  file,
  'folder-open': folderOpen,
  image,
  'list-checks': listChecks,
  megaphone,
  menu,
  'message-square-text': messageSquareText,
  moon,
  'notebook-pen': notebookPen,
  pin,
  plus,
  search,
  sparkles,
  sun,
  users,
  x,
};
export type IconName = keyof typeof ICONS;

const shapes = new Map<IconName, string>();

/** An icon as markup: 14, 16, 18 or 20 pixels, in the colour of the text around it. */
export function icon(name: IconName, size: 14 | 16 | 18 | 20 = 20): Html {
  let shape = shapes.get(name);
  if (shape === undefined) {
    shape = ICONS[name].replace(/^[\s\S]*?<svg[^>]*>|<\/svg>\s*$/g, '').trim();
    shapes.set(name, shape);
  }
  return new Html(
    `<svg class="icon" width="${size}" height="${size}" viewBox="0 0 24 24" aria-hidden="true">${shape}</svg>`,
  );
}
