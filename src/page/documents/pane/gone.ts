/** What is said of an open document whose file isn't there: it was renamed or deleted, or its whole drive is away. */
import type { FmResult } from '../../../shared/bridge/library.ts';
import { html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { absentText } from '../facts.ts';
import { drawWith, library, libraryChanged } from '../library.ts';
import { opened } from '../opened.ts';
import { findAbsent } from '../scanning.ts';

const banner = () => document.getElementById('filesGone')!;
export const isGone = (): boolean => !banner().hidden;
export function showGone(on: boolean) {
  banner().hidden = !on;
  draw();
}

export const setUpGone = () => drawWith(draw, libraryChanged);

function draw() {
  if (!isGone()) return;
  const text = awayText() || t('fm.err.notFound');
  render(banner(), html`${icon('triangle-alert', 16)}<span class="fv-banner-text">${text}</span>`);
}

/** Empty while the document's folder can be reached. */
const awayText = () =>
  absentText({
    roots: library.roots.filter(({ id }) => id === opened.file?.rootId),
    absent: library.absent,
  });

/** For what is written: while the drive is away there is no use in asking whether to save the document there again. */
export async function tellAway<T>(written: Promise<FmResult<T>>) {
  const answer = await written;
  if (answer.ok || answer.error !== 'notFound') return answer;
  await findAbsent();
  const text = awayText();
  return text ? { ...answer, error: 'failed' as const, fvMessage: text } : answer;
}
