/** Whether the file of the open document is there, or else was renamed or deleted, or is away with its whole drive. */
import type { FmResult } from '../../../shared/bridge/library.ts';
import { SECOND_MS } from '../../../shared/units.ts';
import { API, quietly } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { whenQuiet } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { drawWith } from '../draw.ts';
import { absentText, shortFolder } from '../facts.ts';
import { changeFiles, library, libraryChanged } from '../library.ts';
import { opened, openedEdited, whileOpen } from '../opened.ts';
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

/** Other programs put files aside while they save. The list may never hear of that, nor of the end of it. */
const lookAgain = whenQuiet(() => isGone() && quietly(look(opened.file!.path)), 2 * SECOND_MS);
/** Looks whether the open document is still there. What is said about it, here and in the list, follows. */
export async function look(path: string) {
  const isOpen = whileOpen();
  const found = await API.fm.stat(path);
  if (!isOpen()) return found;
  const file = opened.file!;
  showGone(!found.ok && found.error === 'notFound');
  if (isGone() && library.files.has(file.id)) lookAgain();
  if (!found.ok || (found.mtimeMs === file.mtimeMs && found.size === file.size)) return found;
  const { size, mtimeMs } = found;
  opened.file = { ...file, size, mtimeMs };
  openedEdited();
  if (library.files.has(file.id)) changeFiles({ put: [opened.file] });
  return found;
}

/** For what is written: it can be saved once its folder is back, or among the scanned ones again. */
export async function tellAway<T>(written: Promise<FmResult<T>>) {
  const answer = await written;
  if (answer.ok) return answer;
  let text = '';
  if (answer.error === 'notFound') {
    await findAbsent();
    text = awayText();
  } else if (answer.error === 'denied')
    text = t('fm.err.notScanned', { folder: shortFolder(opened.file!.dir), menu: t('fm.folders') });
  return text ? { ...answer, error: 'failed' as const, fvMessage: text } : answer;
}
