import { shortName } from '../../shared/file-name.ts';
import { type Html, html } from './html.ts';

/** Some three lines of a card. */
const MAX_SHOWN = 90;

/**
 * The name of a file in as many lines as it needs: what tells one offer from the next may stand anywhere in it. Where it
 * is far too long its middle goes, since the end tells what it really is.
 */
export const fileNameHtml = (name: string): Html =>
  html`<span class="file-name" title="${name}">${shortName(name, MAX_SHOWN)}</span>`;
