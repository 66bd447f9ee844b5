/** A document's row in the list, and the title above a group. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { fileBadge } from '../../ui/file-badge.ts';
import { fmtBytes, fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { HEAD_HEIGHT } from '../../ui/long-list.ts';
import { t } from '../../ui/texts.ts';
import { dateText, placeText } from '../facts.ts';
import { selected } from '../listing.ts';
import { isStarred, tagsOf } from '../marks.ts';
import { opened } from '../opened.ts';
import { canSend } from '../send.ts';
import type { Section } from './sections.ts';

export const headRow = ({ head, from, count, top }: Section): Html | null =>
  head &&
  html`<div class="file-group ellipsis" role="presentation" data-key="head ${from}" title="${head.title}" style="top: ${top - HEAD_HEIGHT}px">${head.label} (${fmtCount(count)})</div>`;

interface Place {
  /** Among the listed documents. */
  index: number;
  top: number;
  isCursor: boolean;
  /** Under the pointer, a row has buttons of its own, of which the star stays where it is seen. */
  isPointed: boolean;
}

export function fileRow(file: FmFile, { index, top, isCursor, isPointed }: Place): Html {
  const { id, name, cat, path } = file;
  const isStar = isStarred(file);
  const starText = t(isStar ? 'fm.action.unstar' : 'fm.action.star');
  const act = (what: string) => html`data-do="${what}" tabindex="-1"`;
  return html`<div class="row file-row ${isCursor && 'cursor'}" role="option" id="file-${id}" data-key="${id}" data-file="${index}"
      aria-selected="${String(selected.has(id))}" ${opened.file?.id === id && html`aria-current="true"`}
      title="${path}" draggable="${String(canSend)}" style="top: ${top}px">
      <span class="file-lead">${fileBadge(cat)}<input type="checkbox" class="check" tabindex="-1" aria-label="${name}" ${selected.has(id) && html`checked`}></span>
      <span class="file-facts"><span class="ellipsis">${name}</span><span class="meta file-about">${factsOf(file)}</span></span>
      ${isStar && !isPointed && html`<span class="file-star">${icon('star', 16)}</span>`}
      ${
        isPointed &&
        html`<span class="file-actions">
        ${canSend && iconButton('send-horizontal', t('fm.action.sendToChat'), act('send'), { look: 'small', size: 16 })}
        ${iconButton('trash-2', t('fm.action.trash'), act('trash'), { look: 'small', size: 16 })}
        ${iconButton('star', starText, html`${act('star')} aria-pressed="${String(isStar)}"`, { look: 'small', size: 16 })}
      </span>`
      }
    </div>`;
}

/** Where it is from, how old and how large it is, and its first tags. */
function factsOf(file: FmFile): Html {
  const tags = tagsOf(file).map(tag => `#${tag}`);
  const more = tags.length > 2 ? ` +${tags.length - 2}` : '';
  const tagText = tags.length > 0 && ` · ${tags.slice(0, 2).join(' ')}${more}`;
  return html`<span><span class="ellipsis">${placeText(file)}</span><span class="file-date"> · ${dateText(file)}</span></span><span> · ${fmtBytes(file.size)}</span>${tagText && html`<span class="ellipsis file-tags">${tagText}</span>`}`;
}
