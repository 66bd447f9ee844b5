/** Says in the list's place why there is nothing to choose from. */
import { emptyState } from '../../ui/empty.ts';
import { html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { element, render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { drawWith } from '../draw.ts';
import { absentText } from '../facts.ts';
import { library, libraryChanged, scanProgressed } from '../library.ts';
import { isNarrowed, listAll, listing } from '../listing.ts';
import { addRoot } from '../roots.ts';
import { arranged, arrangedChanged } from './arrange.ts';

export function setUpEmptyList() {
  on(element('filesNone'), 'click', { '[data-do="all"]': listAll, button: addRoot });
  drawWith(draw, arrangedChanged, libraryChanged, scanProgressed);
}

function draw() {
  const none = element('filesNone');
  none.hidden = arranged.layout.files.length > 0 || library.found !== null || !library.from;
  element('filesList').hidden = !none.hidden;
  if (none.hidden) return;
  const isEmpty = !library.files.size && !listing.query && listing.chip === 'all';
  const away = isEmpty && absentText(library);
  if (away) return render(none, emptyState({ icon: 'folder-open', title: away, text: t('fm.absentHint') }));
  render(
    none,
    isEmpty
      ? emptyState({
          icon: 'folder-open',
          title: t('fm.emptyTitle'),
          text: t('fm.empty'),
          button: html`<button class="button solid">${icon('folder-plus', 16)}${t('fm.addFolder')}</button>`,
        })
      : emptyState({
          icon: 'search',
          title: t('fm.noResult'),
          // Who comes from an open sheet or page believes that it was searched.
          text: isNarrowed() ? t('fm.noResultFiltered') : listing.query && t('fm.noResultHint'),
          button: html`${isNarrowed() && html`<button class="button" data-do="all">${t('fm.allDocuments')}</button>`}`,
        }),
  );
}
