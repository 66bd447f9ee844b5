/** The menus of the list's column, and the one of its documents. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { API, quietly } from '../../state.ts';
import { chosenText, fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { type MenuEntry, menuTitle, openMenu, openPopup, type Place } from '../../ui/menu.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { done } from '../answers.ts';
import { openCleanup } from '../cleanup/screen.ts';
import { openConverters } from '../converters.ts';
import { rootLabel } from '../facts.ts';
import { library, libraryChanged, pathKey } from '../library.ts';
import { GROUPS, list, listing, SORTS, sortBy } from '../listing.ts';
import {
  deleteCollection,
  editTags,
  newCollection,
  renameCollection,
  toggleCollection,
  toggleStar,
} from '../mark-actions.ts';
import { allTags, isStarred, marks } from '../marks.ts';
import { panels } from '../panels.ts';
import { addRoot, removeRoot, setRootEnabled } from '../roots.ts';
import { scan } from '../scanning.ts';
import { canSend, sendFiles } from '../send.ts';
import { openTemplates } from '../templates/templates.ts';
import { trashFiles } from '../trash.ts';
import { selectedAway } from './arrange.ts';
import { sourceChoices } from './sources.ts';

const count = (n: number): Html => html`<span class="meta">${fmtCount(n)}</span>`;

/**
 * Panels that are not set leave a falsy value instead of an entry. The notice is drawn with the
 * general privacy text at first, under an id by which `tellSharing` finds it again.
 */
export function openMoreMenu(button: HTMLElement) {
  openMenu(
    [
      { icon: 'refresh-cw', text: t('fm.rescan'), run: () => scan({ force: true }) },
      { icon: 'folder', text: t('fm.folders'), run: () => openFolders(button) },
      panels.colleagues && { icon: 'users', text: t('share.rowTitle'), run: panels.colleagues.openSharing },
      { icon: 'sparkles', text: t('fm.clean.menu'), run: () => openCleanup() },
      { icon: 'file-plus', text: t('fm.tpl.menu'), run: () => openTemplates() },
      panels.content && { icon: 'search', text: t('fm.idx.menu'), run: panels.content.openSettings },
      { icon: 'layers', text: t('fm.convert.menu'), run: openConverters },
      'line',
      html`<div class="menu-notice"><b>${t('fm.menu.privacy')}</b><p><span id="filesPrivacy">${t('fm.privacy')}</span> ${panels.content?.privacyNote()}</p></div>`,
    ],
    button,
  );
  // Not awaited: the menu is up at once, and its notice changes when the answer has come.
  void tellSharing();
}

/** The user may have let colleagues read what else would stay here. */
async function tellSharing() {
  // Without a config, or with sharing turned off, the number is 0 and the general text stays. With
  // sharing on and two of three shares enabled it is 2, and the notice is drawn anew with that
  // number.
  const config = await quietly(API.fm.share.get());
  const n = config?.enabled ? config.shares.filter(({ enabled }) => enabled).length : 0;
  // Looked up only after the answer, as the menu may have been closed in the meantime; then there
  // is nothing to draw into.
  const notice = document.getElementById('filesPrivacy');
  if (n && notice) render(notice, html`${t('fm.privacyShared', { n })}`);
}

// Finds an open popup by the class that `openFolders` gives it, so the two names have to stay the
// same. While none is open, nothing is drawn.
libraryChanged.on(() => {
  const popup = document.querySelector('.folders-menu');
  if (popup) render(popup, folders());
});

/** Which folders are scanned. It stays open while they are changed. */
function openFolders(button: HTMLElement) {
  const popup = openPopup(folders(), button, 'folders-menu');
  if (!popup) return;
  const { element } = popup;
  // The handlers sit on the popup and pick their targets by selector, because the rows inside are
  // rendered again with each change of the library.
  on(element, 'change', {
    // After a refusal the box is drawn as the library has it.
    '[data-root]': async box => {
      // The browser has already changed the box when `change` is told, so this is the state that
      // the user wants. It is read before the wait, in which the box may be drawn anew.
      const { checked } = box as HTMLInputElement;
      try {
        await setRootEnabled(box.dataset.root!, checked);
      } catch (error) {
        // Back to the state before the press: a box just ticked was read as true and becomes
        // false. The error is thrown on, so that the refusal isn't swallowed here.
        (box as HTMLInputElement).checked = !checked;
        throw error;
      }
    },
  });
  on(element, 'click', {
    '[data-remove-root]': sign => removeRoot(sign.dataset.removeRoot!),
    '#filesAddRoot': addRoot,
  });
  // The first control in the order of the markup takes the focus, which is the box of the first
  // folder where there is one.
  element.querySelector<HTMLElement>('input, button')?.focus();
}

/**
 * Reads the roots at each call, since it serves both the opening and the redrawing. The `data-`
 * attributes carry the ids that the handlers of `openFolders` read; a built-in root gets no button
 * to remove it.
 */
const folders = (): Html => html`
  ${menuTitle(t('fm.folders'))}
  ${library.roots.map(
    root => html`
      <div class="menu-row" data-key="${root.id}">
        <label class="menu-item" title="${root.path}">
          <input type="checkbox" class="check" data-root="${root.id}" ${root.enabled && html`checked`}>
          <span class="row-text"><span class="ellipsis">${rootLabel(root)}</span><span class="meta ellipsis">${root.path}</span></span>
        </label>
        ${!root.builtin && iconButton('x', t('fm.removeFolder'), html`data-remove-root="${root.id}"`, { look: 'small', size: 14 })}
      </div>`,
  )}
  <div class="menu-line" role="separator"></div>
  <button class="menu-item" id="filesAddRoot">${icon('folder-plus', 16)}<span>${t('fm.addFolder')}</span></button>`;

/**
 * The entries come from a function, so each call of it reads sort and direction as they are by
 * then. That matters for the entry that stays open after it was pressed.
 */
export const openSortMenu = (button: HTMLElement) =>
  openMenu(
    () => [
      menuTitle(t('fm.sort.by')),
      ...SORTS.map(key => ({
        text: t(`fm.sort.${key}`),
        checked: key === listing.sort,
        // Another key comes with its usual direction, 1 for name and folder and -1 for date and
        // size. Pressing the chosen key leaves the direction alone.
        run: () => sortBy(key),
      })),
      'line',
      {
        icon: listing.direction === 1 ? 'chevron-up' : 'chevron-down',
        text: t('fm.sort.reverse'),
        after: html`<span class="meta">${t(listing.direction === 1 ? 'fm.sort.asc' : 'fm.sort.desc')}</span>`,
        stays: true,
        // Goes through `list`, which also has the new direction remembered and the list shown from
        // its top.
        run: () => list({ direction: listing.direction === 1 ? -1 : 1 }),
      },
    ],
    button,
  );

/** How the documents are grouped, and of which collection or tag they are. Pressing the chosen one again frees the list. */
export const openViewMenu = (button: HTMLElement) =>
  openMenu(() => {
    // Read inside the function, not once on opening, so that a rebuilt menu has the collections
    // and tags of that moment.
    const { collections } = marks;
    const tags = allTags();
    return [
      menuTitle(t('fm.group.by')),
      ...GROUPS.map(group => ({
        text: t(`fm.group.${group}`),
        checked: group === listing.group,
        run: () => list({ group }),
      })),
      'line',
      menuTitle(t('fm.coll.title')),
      ...collections.map(({ id, name, paths }) => ({
        text: name,
        after: count(paths.size),
        checked: id === listing.collection,
        stays: true,
        run: () => list({ collection: id === listing.collection ? '' : id }),
        beside: [
          { icon: 'pencil' as const, text: t('fm.coll.rename'), run: () => renameCollection(id, name) },
          { icon: 'trash-2' as const, text: t('fm.coll.delete'), run: () => deleteCollection(id, name) },
        ],
      })),
      !collections.length && html`<p class="menu-notice">${t('fm.coll.none')}</p>`,
      { icon: 'plus', text: t('fm.coll.new'), run: () => newCollection() },
      ...(tags.length ? ['line' as const, menuTitle(t('fm.tag.filterTitle'))] : []),
      ...tags.map(({ tag, files }) => {
        // Letter case is ignored, just as where `listing` checks whether its tag still exists: a
        // filter of "Work" ticks the tag "work".
        const checked = tag.toLowerCase() === listing.tag.toLowerCase();
        return {
          text: `#${tag}`,
          after: count(files),
          checked,
          stays: true,
          run: () => list({ tag: checked ? '' : tag }),
        };
      }),
    ];
  }, button);

/**
 * Source and person exclude each other here: each entry sets both fields, so two filters never add
 * up by way of this menu.
 */
export function openSourceMenu(button: HTMLElement) {
  const { source, sourceKey } = listing;
  const people = sourceChoices();
  const entries: MenuEntry[] = [
    menuTitle(t('fm.src.filterTitle')),
    ...(['all', 'in', 'mine'] as const).map(mode => ({
      text: t(`fm.src.${mode}`),
      checked: !sourceKey && source === mode,
      // The key has to be cleared too. If it stayed, the person would go on filtering, and no mode
      // would be ticked.
      run: () => list({ source: mode, sourceKey: '' }),
    })),
    people.length > 0 && 'line',
    people.length > 0 && menuTitle(t('fm.src.byPerson')),
    ...people.map(({ key, label, isGroup, count: files }) => ({
      icon: isGroup ? ('users' as const) : ('user' as const),
      text: label,
      after: count(files),
      checked: key === sourceKey,
      // Picking a person while "in" is chosen puts the mode back to "all", so that documents sent
      // to them count as well. Pressing the same person again lifts the key and leaves "all".
      run: () => list({ source: 'all', sourceKey: key === sourceKey ? '' : key }),
    })),
  ];
  openMenu(entries, button);
}

/**
 * Gives false for a single document, so that only a menu for two or more says how many it is
 * about.
 */
const chosenTitle = (files: readonly FmFile[]) =>
  files.length > 1 && menuTitle(chosenText(files.length, selectedAway()));

/** What can be done with documents of the list. */
export function openFileMenu(files: readonly FmFile[], at: Place) {
  const [first] = files;
  if (!first) return;
  // A mixture counts as not starred: with two of three starred, the entry offers to star.
  const isStar = files.every(isStarred);
  openMenu(
    [
      chosenTitle(files),
      {
        icon: 'star',
        text: t(isStar ? 'fm.action.unstar' : 'fm.action.star'),
        run: () => toggleStar(files),
      },
      { icon: 'tag', text: t('fm.tag.add'), run: () => editTags(files) },
      {
        icon: 'library',
        text: t('fm.coll.addTo'),
        // Hands over a way back that opens this menu again for the same documents at the same
        // place.
        run: () => openCollectionMenu(files, at, () => openFileMenu(files, at)),
      },
      'line',
      canSend && {
        icon: 'send-horizontal',
        text: t('fm.action.sendToChat'),
        run: () => sendFiles(files),
      },
      files.length === 1 && {
        icon: 'folder-open',
        text: t('fm.action.reveal'),
        // Takes a single path, which is why the entry is there for exactly one document.
        run: () => done(API.fm.reveal(first.path)),
      },
      { icon: 'trash-2', text: t('fm.action.trash'), danger: true, run: () => trashFiles(files) },
    ],
    at,
  );
}

/** In which collections the documents are. `back` leads to the menu that this one has come from. */
export function openCollectionMenu(files: readonly FmFile[], at: Place, back?: () => void) {
  const { collections } = marks;
  // Collections hold keys made by `pathKey`, so a bare path might not be found in them.
  const keys = files.map(({ path }) => pathKey(path));
  openMenu(
    [
      chosenTitle(files),
      menuTitle(t('fm.coll.addTo')),
      ...collections.map(({ id, name, paths }) => ({
        text: name,
        checked: keys.every(key => paths.has(key)),
        // The tick above stands only if the collection has all the documents; with two of three in
        // it, it is unticked.
        run: () => toggleCollection(id, files),
      })),
      !collections.length && html`<p class="menu-notice">${t('fm.coll.none')}</p>`,
      'line',
      { icon: 'plus', text: t('fm.coll.new'), run: () => newCollection(files) },
      back && { icon: 'chevron-left', text: t('fm.coll.back'), run: back },
    ],
    at,
  );
}
