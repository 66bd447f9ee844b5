import archive from 'lucide-static/icons/archive.svg';
import arrowDownUp from 'lucide-static/icons/arrow-down-up.svg';
import arrowLeft from 'lucide-static/icons/arrow-left.svg';
import bell from 'lucide-static/icons/bell.svg';
import bookmark from 'lucide-static/icons/bookmark.svg';
import braces from 'lucide-static/icons/braces.svg';
import cake from 'lucide-static/icons/cake.svg';
import calendar from 'lucide-static/icons/calendar.svg';
import calendarCheck from 'lucide-static/icons/calendar-check.svg';
import calendarClock from 'lucide-static/icons/calendar-clock.svg';
import calendarDays from 'lucide-static/icons/calendar-days.svg';
import calendarHeart from 'lucide-static/icons/calendar-heart.svg';
import calendarPlus from 'lucide-static/icons/calendar-plus.svg';
import camera from 'lucide-static/icons/camera.svg';
import captions from 'lucide-static/icons/captions.svg';
import chartBarBig from 'lucide-static/icons/chart-bar-big.svg';
import chartPie from 'lucide-static/icons/chart-pie.svg';
import check from 'lucide-static/icons/check.svg';
import checkCheck from 'lucide-static/icons/check-check.svg';
import chevronDown from 'lucide-static/icons/chevron-down.svg';
import chevronLeft from 'lucide-static/icons/chevron-left.svg';
import chevronRight from 'lucide-static/icons/chevron-right.svg';
import chevronUp from 'lucide-static/icons/chevron-up.svg';
import circleAlert from 'lucide-static/icons/circle-alert.svg';
import circleCheck from 'lucide-static/icons/circle-check.svg';
import circleDashed from 'lucide-static/icons/circle-dashed.svg';
import circleX from 'lucide-static/icons/circle-x.svg';
import clock from 'lucide-static/icons/clock.svg';
import clockAlert from 'lucide-static/icons/clock-alert.svg';
import cloud from 'lucide-static/icons/cloud.svg';
import copy from 'lucide-static/icons/copy.svg';
import cpu from 'lucide-static/icons/cpu.svg';
import database from 'lucide-static/icons/database.svg';
import download from 'lucide-static/icons/download.svg';
import ellipsis from 'lucide-static/icons/ellipsis.svg';
import externalLink from 'lucide-static/icons/external-link.svg';
import eye from 'lucide-static/icons/eye.svg';
import eyeOff from 'lucide-static/icons/eye-off.svg';
import file from 'lucide-static/icons/file.svg';
import filePlus from 'lucide-static/icons/file-plus.svg';
import fileSpreadsheet from 'lucide-static/icons/file-spreadsheet.svg';
import fileText from 'lucide-static/icons/file-text.svg';
import fileType from 'lucide-static/icons/file-type.svg';
import files from 'lucide-static/icons/files.svg';
import fingerprint from 'lucide-static/icons/fingerprint.svg';
import flag from 'lucide-static/icons/flag.svg';
import folder from 'lucide-static/icons/folder.svg';
import folderKanban from 'lucide-static/icons/folder-kanban.svg';
import folderOpen from 'lucide-static/icons/folder-open.svg';
import folderPlus from 'lucide-static/icons/folder-plus.svg';
import folderTree from 'lucide-static/icons/folder-tree.svg';
import forward from 'lucide-static/icons/forward.svg';
import globe from 'lucide-static/icons/globe.svg';
import hardDrive from 'lucide-static/icons/hard-drive.svg';
import history from 'lucide-static/icons/history.svg';
import hourglass from 'lucide-static/icons/hourglass.svg';
import image from 'lucide-static/icons/image.svg';
import inbox from 'lucide-static/icons/inbox.svg';
import info from 'lucide-static/icons/info.svg';
import keyboard from 'lucide-static/icons/keyboard.svg';
import languages from 'lucide-static/icons/languages.svg';
import layers from 'lucide-static/icons/layers.svg';
import layoutList from 'lucide-static/icons/layout-list.svg';
import library from 'lucide-static/icons/library.svg';
import link from 'lucide-static/icons/link.svg';
import list from 'lucide-static/icons/list.svg';
import listChecks from 'lucide-static/icons/list-checks.svg';
import listTodo from 'lucide-static/icons/list-todo.svg';
import loader from 'lucide-static/icons/loader.svg';
import lock from 'lucide-static/icons/lock.svg';
import logOut from 'lucide-static/icons/log-out.svg';
import mapPin from 'lucide-static/icons/map-pin.svg';
import megaphone from 'lucide-static/icons/megaphone.svg';
import menu from 'lucide-static/icons/menu.svg';
import messageSquare from 'lucide-static/icons/message-square.svg';
import messageSquareText from 'lucide-static/icons/message-square-text.svg';
import mic from 'lucide-static/icons/mic.svg';
import micOff from 'lucide-static/icons/mic-off.svg';
import minus from 'lucide-static/icons/minus.svg';
import monitorUp from 'lucide-static/icons/monitor-up.svg';
import moon from 'lucide-static/icons/moon.svg';
import network from 'lucide-static/icons/network.svg';
import notebookPen from 'lucide-static/icons/notebook-pen.svg';
import notebookText from 'lucide-static/icons/notebook-text.svg';
import panelRight from 'lucide-static/icons/panel-right.svg';
import paperclip from 'lucide-static/icons/paperclip.svg';
import pause from 'lucide-static/icons/pause.svg';
import pencil from 'lucide-static/icons/pencil.svg';
import phone from 'lucide-static/icons/phone.svg';
import phoneMissed from 'lucide-static/icons/phone-missed.svg';
import phoneOff from 'lucide-static/icons/phone-off.svg';
import pin from 'lucide-static/icons/pin.svg';
import pinOff from 'lucide-static/icons/pin-off.svg';
import play from 'lucide-static/icons/play.svg';
import plus from 'lucide-static/icons/plus.svg';
import power from 'lucide-static/icons/power.svg';
import presentation from 'lucide-static/icons/presentation.svg';
import radar from 'lucide-static/icons/radar.svg';
import refreshCw from 'lucide-static/icons/refresh-cw.svg';
import reply from 'lucide-static/icons/reply.svg';
import rocket from 'lucide-static/icons/rocket.svg';
import rotateCw from 'lucide-static/icons/rotate-cw.svg';
import save from 'lucide-static/icons/save.svg';
import scanText from 'lucide-static/icons/scan-text.svg';
import scrollText from 'lucide-static/icons/scroll-text.svg';
import search from 'lucide-static/icons/search.svg';
import send from 'lucide-static/icons/send.svg';
import sendHorizontal from 'lucide-static/icons/send-horizontal.svg';
import server from 'lucide-static/icons/server.svg';
import settings from 'lucide-static/icons/settings.svg';
import shield from 'lucide-static/icons/shield.svg';
import shieldCheck from 'lucide-static/icons/shield-check.svg';
import shieldMinus from 'lucide-static/icons/shield-minus.svg';
import sigma from 'lucide-static/icons/sigma.svg';
import slidersHorizontal from 'lucide-static/icons/sliders-horizontal.svg';
import smile from 'lucide-static/icons/smile.svg';
import smilePlus from 'lucide-static/icons/smile-plus.svg';
import sparkles from 'lucide-static/icons/sparkles.svg';
import squareCheck from 'lucide-static/icons/square-check.svg';
import squareCheckBig from 'lucide-static/icons/square-check-big.svg';
import squareKanban from 'lucide-static/icons/square-kanban.svg';
import star from 'lucide-static/icons/star.svg';
import stickyNote from 'lucide-static/icons/sticky-note.svg';
import sun from 'lucide-static/icons/sun.svg';
import sunMoon from 'lucide-static/icons/sun-moon.svg';
import sunrise from 'lucide-static/icons/sunrise.svg';
import superscript from 'lucide-static/icons/superscript.svg';
import tag from 'lucide-static/icons/tag.svg';
import textCursorInput from 'lucide-static/icons/text-cursor-input.svg';
import trash2 from 'lucide-static/icons/trash-2.svg';
import triangleAlert from 'lucide-static/icons/triangle-alert.svg';
import undo2 from 'lucide-static/icons/undo-2.svg';
import upload from 'lucide-static/icons/upload.svg';
import user from 'lucide-static/icons/user.svg';
import userMinus from 'lucide-static/icons/user-minus.svg';
import userPlus from 'lucide-static/icons/user-plus.svg';
import users from 'lucide-static/icons/users.svg';
import video from 'lucide-static/icons/video.svg';
import videoOff from 'lucide-static/icons/video-off.svg';
import volume2 from 'lucide-static/icons/volume-2.svg';
import wifiOff from 'lucide-static/icons/wifi-off.svg';
import x from 'lucide-static/icons/x.svg';
import zoomIn from 'lucide-static/icons/zoom-in.svg';
import zoomOut from 'lucide-static/icons/zoom-out.svg';
import markShape from '../../../assets/mark.svg';
import { keptAt } from '../../shared/maps.ts';
import { Html, html } from './html.ts';

/** The icons in use, under their names in the icon set; only these enter the page. */
const ICONS = {
  archive,
  bell,
  bookmark,
  cake,
  calendar,
  'calendar-check': calendarCheck,
  'calendar-days': calendarDays,
  'calendar-heart': calendarHeart,
  'calendar-plus': calendarPlus,
  camera,
  captions,
  'scan-text': scanText,
  'scroll-text': scrollText,
  'chart-bar-big': chartBarBig,
  check,
  'check-check': checkCheck,
  'chevron-down': chevronDown,
  'chevron-left': chevronLeft,
  'chevron-right': chevronRight,
  'chevron-up': chevronUp,
  clock,
  copy,
  download,
  ellipsis,
  'external-link': externalLink,
  file,
  fingerprint,
  folder,
  'folder-kanban': folderKanban,
  'folder-open': folderOpen,
  forward,
  globe,
  image,
  languages,
  link,
  'list-checks': listChecks,
  'list-todo': listTodo,
  lock,
  'log-out': logOut,
  'map-pin': mapPin,
  megaphone,
  menu,
  'message-square': messageSquare,
  'message-square-text': messageSquareText,
  mic,
  'mic-off': micOff,
  'monitor-up': monitorUp,
  'phone-off': phoneOff,
  video,
  'video-off': videoOff,
  moon,
  'notebook-pen': notebookPen,
  'notebook-text': notebookText,
  paperclip,
  pause,
  pencil,
  pin,
  'pin-off': pinOff,
  play,
  plus,
  reply,
  rocket,
  search,
  'send-horizontal': sendHorizontal,
  settings,
  shield,
  'shield-minus': shieldMinus,
  smile,
  'smile-plus': smilePlus,
  'sliders-horizontal': slidersHorizontal,
  sparkles,
  'square-check': squareCheck,
  sun,
  'trash-2': trash2,
  'undo-2': undo2,
  upload,
  user,
  'user-minus': userMinus,
  'user-plus': userPlus,
  users,
  'rotate-cw': rotateCw,
  phone,
  'phone-missed': phoneMissed,
  'square-check-big': squareCheckBig,
  'triangle-alert': triangleAlert,
  'eye-off': eyeOff,
  keyboard,
  minus,
  power,
  'sun-moon': sunMoon,
  sunrise,
  'volume-2': volume2,
  'zoom-in': zoomIn,
  x,
  network,
  radar,
  'circle-check': circleCheck,
  'circle-x': circleX,
  info,
  cloud,
  braces,
  sigma,
  superscript,
  'text-cursor-input': textCursorInput,
  eye,
  'file-text': fileText,
  'file-plus': filePlus,
  'file-type': fileType,
  'refresh-cw': refreshCw,
  'zoom-out': zoomOut,
  'file-spreadsheet': fileSpreadsheet,
  star,
  tag,
  inbox,
  files,
  presentation,
  'folder-plus': folderPlus,
  library,
  layers,
  'layout-list': layoutList,
  history,
  'chart-pie': chartPie,
  'hard-drive': hardDrive,
  save,
  'arrow-left': arrowLeft,
  'circle-alert': circleAlert,
  'folder-tree': folderTree,
  hourglass,
  'shield-check': shieldCheck,
  'wifi-off': wifiOff,
  'panel-right': panelRight,
  'sticky-note': stickyNote,
  flag,
  'arrow-down-up': arrowDownUp,
  list,
  'square-kanban': squareKanban,
  'circle-dashed': circleDashed,
  loader,
  'clock-alert': clockAlert,
  'calendar-clock': calendarClock,
  send,
  cpu,
  server,
  database,
};
export type IconName = keyof typeof ICONS;

const shapes = new Map<IconName, string>();

/** An icon as markup: 14, 16, 18 or 20 pixels, in the colour of the text around it. */
export function icon(name: IconName, size: 14 | 16 | 18 | 20 = 20): Html {
  const shape = keptAt(shapes, name, () =>
    ICONS[name].replace(/^[\s\S]*?<svg[^>]*>|<\/svg>\s*$/g, '').trim(),
  );
  return new Html(
    `<svg class="icon" width="${size}" height="${size}" viewBox="0 0 24 24" aria-hidden="true">${shape}</svg>`,
  );
}

/** The product's mark, in the colour of the text around it. */
export const mark = new Html(markShape);

/**
 * A button that shows only a sign; the text is read out, and seen under the pointer. The attributes say which button
 * it is: `iconButton('x', t('modal.close'), html`id="rpClose"`)`.
 */
export const iconButton = (
  sign: IconName,
  text: string,
  attributes: Html,
  { look = '', size }: { look?: string | false; size?: 14 | 16 | 18 | 20 } = {},
): Html =>
  html`<button class="icon-button ${look}" ${attributes} title="${text}" aria-label="${text}">${icon(sign, size)}</button>`;
