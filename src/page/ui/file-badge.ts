import type { FileCategory } from '../../shared/file-formats.ts';
import { type Html, html } from './html.ts';
import { type IconName, icon } from './icons.ts';
import './file-badge.css';

export const CATEGORY_ICONS: Record<FileCategory, IconName> = {
  doc: 'file-text',
  sheet: 'file-spreadsheet',
  slide: 'presentation',
  pdf: 'file-type',
  text: 'file-text',
};

/** The white sign of a kind of documents on its colour. */
export const fileBadge = (category: FileCategory): Html =>
  html`<span class="file-badge" data-category="${category}">${icon(CATEGORY_ICONS[category], 16)}</span>`;
