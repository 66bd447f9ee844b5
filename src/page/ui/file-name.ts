import { nameParts } from '../../shared/file-name.ts';
import { type Html, html } from './html.ts';

/** The name of a file on one line. Where it is too long, its middle goes: the end tells what it really is. */
export function fileNameHtml(name: string): Html {
  const [start, end] = nameParts(name);
  return html`<span class="file-name" title="${name}"><span class="ellipsis">${start}</span>${end}</span>`;
}
