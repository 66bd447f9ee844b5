import type { Message } from '../../../shared/messages/kinds.ts';
import { type Html, html } from '../../ui/html.ts';
import { isWaiting, photoHtml } from './file.ts';
import { introHtml, metaHtml } from './parts.ts';

/** Tiles of an album; the last one tells how many pictures it stands for. */
const ALBUM_GRID_CAP = 10;

/** A picture without a tile couldn't be fetched, so the last tile is that of the next one that still has to be. */
function tilesOf(photos: readonly Message<'image'>[]): readonly Message<'image'>[] {
  if (photos.length <= ALBUM_GRID_CAP) return photos;
  const rest = photos.slice(ALBUM_GRID_CAP - 1);
  return [...photos.slice(0, ALBUM_GRID_CAP - 1), rest.find(isWaiting) ?? rest[0]!];
}

/** Pictures that were sent together, oldest first, as one row. */
export function albumCardHtml(photos: readonly Message<'image'>[], isTail: boolean): Html {
  const newest = photos.at(-1)!;
  const tiles = tilesOf(photos);
  const more = photos.length - tiles.length;
  const tile = (photo: Message<'image'>, i: number) => {
    const isLast = i === tiles.length - 1;
    const hidden = isLast && more > 0 && html`<span class="album-more">+${more}</span>`;
    return html`<div class="album-tile" id="m:${photo.id}" data-msg="${photo.id}">${photoHtml(photo, hidden)}</div>`;
  };
  const look = `${newest.out ? 'out' : ''} ${isTail ? 'tail' : ''}`;
  return html`<div class="msg-row ${look}" tabindex="-1" id="album:${newest.albumId}" data-album="${newest.albumId}" data-from="${newest.from}"><div data-uncovered class="bubble photos">${introHtml(newest)}<div class="album album-${Math.min(
    tiles.length,
    5,
  )}">${tiles.map(tile)}</div>${metaHtml(newest)}</div></div>`;
}
