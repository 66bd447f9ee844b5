/** The content of each tab. */
import { categoryOf, FILE_CATEGORIES, type FileCategory } from '../../../shared/file-formats.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { briefName, writerOf } from '../../people.ts';
import type { ChatRecord } from '../../state.ts';
import { fileNameHtml } from '../../ui/file-name.ts';
import { fmtBytes, fmtDateTime, fmtMonth, fmtShort, stampOf } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { mediaUrl } from '../../ui/media.ts';
import { t } from '../../ui/texts.ts';
import { previewUrl } from '../cards/file.ts';
import { cardText } from '../cards/parts.ts';
import { doerOf, statusLabel } from '../cards/task.ts';
import { isViewable } from '../files/documents.ts';
import { taskStateOf } from '../task-changes.ts';
import {
  eventsOf,
  filesOf,
  linksOf,
  photosOf,
  type SharedLink,
  tasksOf,
  type WithFile,
} from './collections.ts';
import { line, panelRow } from './rows.ts';

export interface View {
  /** How many entries of a long list are shown. */
  shown: number;
  category: FileCategory | 'all';
}

/** Of a chat whose older messages aren't loaded, nobody knows yet. */
const nothing = (chat: ChatRecord, text: string): Html =>
  html`${!chat.hasMoreOlder && html`<p class="meta panel-none">${text}</p>`}`;

const sizeOf = (messages: readonly WithFile<'image' | 'file'>[]): string =>
  fmtBytes(messages.reduce((sum, { file }) => sum + file.size, 0));

/** The first entries of a list, and a button for more. */
const paged = <T>(
  entries: readonly T[],
  { shown }: View,
  draw: (entry: T) => Html,
  className = '',
): Html => html`
  <div class="${className}">${entries.slice(0, shown).map(draw)}</div>
  ${
    entries.length > shown &&
    html`<button class="button text small panel-more">${t('rp.showMore', { count: entries.length - shown })}</button>`
  }`;

export function photosTab(chat: ChatRecord, view: View): Html {
  const photos = photosOf(chat);
  if (!photos.length) return nothing(chat, t('rp.mediaEmpty'));
  // Pictures of this month need no heading.
  let month = fmtMonth(Date.now());
  const photo = (message: WithFile<'image'>) => {
    const label = fmtMonth(placeTs(message));
    const isNew = label !== month;
    month = label;
    const url = previewUrl(message) || mediaUrl(message.id, 'preview');
    return html`${isNew && html`<h4 class="meta">${label}</h4>`}<button class="panel-photo" data-photo="${message.id}" title="${message.file.name}" aria-label="${message.file.name}">${
      url ? html`<img src="${url}" alt="" loading="lazy" decoding="async">` : icon('image')
    }</button>`;
  };
  return html`<p class="section-label">${t('rp.mediaStat', { count: photos.length, size: sizeOf(photos) })}</p>
    ${paged(photos, view, photo, 'panel-photos')}`;
}

/** Where a press leads. */
const toMessage = (id: string): Html => html`data-goto="${id}" title="${t('rp.fileJumpTitle')}"`;
const toSheet = (id: string): Html => html`data-sheet="${id}" title="${t('rp.fileOpenTitle')}"`;

export function filesTab(chat: ChatRecord, view: View): Html {
  const files = filesOf(chat);
  if (!files.length) return nothing(chat, t('rp.filesEmpty'));
  const held = files.filter(({ file }) => file.fstate === 'done');
  const filesIn = (category: View['category']) =>
    files.filter(({ file }) => category === 'all' || categoryOf(file.name) === category);
  const present = FILE_CATEGORIES.filter(category => filesIn(category).length);
  const chosen = present.find(category => category === view.category) ?? 'all';
  const chip = (category: View['category']) =>
    html`<button class="filter-chip" data-category="${category}" aria-pressed="${String(category === chosen)}">${t(`fm.cat.${category}`)} <span>${filesIn(category).length}</span></button>`;
  return html`
    ${held.length > 0 && html`<p class="section-label">${t('rp.filesStat', { count: held.length, size: sizeOf(held) })}</p>`}
    ${present.length > 0 && html`<div class="panel-chips">${chip('all')}${present.map(chip)}</div>`}
    ${paged(filesIn(chosen).reverse(), view, message => fileRow(chat, message))}`;
}

/** Colleagues who correct one file send it back under its old name: what tells them apart is from whom they are, and when. */
function fileRow(chat: ChatRecord, message: WithFile<'file'>): Html {
  const { id, file } = message;
  const name = file.name || t('file.defaultName');
  const writer = message.out ? t('service.you') : briefName(writerOf(message, chat));
  const ts = placeTs(message);
  const facts = html`${chat.kind !== 'note' && html`${writer} · `}<time title="${stampOf(ts)}">${fmtShort(ts)}</time> · ${fmtBytes(file.size)}`;
  const isSheet = isViewable(message);
  return html`<div class="panel-pair">${panelRow(isSheet ? toSheet(id) : toMessage(id), 'file', fileNameHtml(name), facts)}${
    isSheet && iconButton('message-square-text', t('rp.fileJumpTitle'), html`data-goto="${id}"`, { size: 18 })
  }${
    file.fstate === 'done' &&
    iconButton('folder', t('file.openFolderTitle'), html`data-folder="${id}"`, { size: 18 })
  }</div>`;
}

/** What is still to be done comes first, the newest on top. */
export function tasksTab(chat: ChatRecord): Html {
  const tasks = tasksOf(chat).map(message => ({ message, task: taskStateOf(message) }));
  if (!tasks.length) return nothing(chat, t('rp.tasksEmpty'));
  const isOver = ({ task }: (typeof tasks)[number]) => task.status === 'done' || task.status === 'cancelled';
  tasks.sort((a, b) => Number(isOver(a)) - Number(isOver(b)) || placeTs(b.message) - placeTs(a.message));
  return html`${tasks.map(({ message, task }) =>
    panelRow(
      toMessage(message.id),
      task.status === 'done' ? 'square-check-big' : 'square-check',
      line(task.title),
      [statusLabel(task.status), doerOf(task, chat.id)].filter(Boolean).join(' · '),
    ),
  )}`;
}

export function eventsTab(chat: ChatRecord): Html {
  const events = eventsOf(chat);
  if (!events.length) return nothing(chat, t('rp.eventsEmpty'));
  return html`${events.map(({ id, event }) =>
    panelRow(
      toMessage(id),
      'calendar',
      line(event.title),
      [fmtDateTime(event.at), cardText(event.place)].filter(Boolean).join(' · '),
    ),
  )}`;
}

export function linksTab(chat: ChatRecord, view: View): Html {
  const links = linksOf(chat);
  return links.length ? paged(links, view, linkRow) : nothing(chat, t('rp.linksEmpty'));
}

const linkRow = ({ url }: SharedLink): Html =>
  panelRow(
    html`data-url="${url}" title="${t('rp.openLinkTitle')}"`,
    'link',
    html`<span class="ellipsis">${URL.parse(url)?.host || url}</span>`,
    html`<span title="${url}">${url}</span>`,
  );
