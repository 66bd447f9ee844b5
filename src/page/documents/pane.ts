/** The right pane: one open document, or what the library has to say while there is none. */
import type { FmFile } from '../../shared/bridge/library.ts';
import { API } from '../state.ts';
import { confirmModal } from '../ui/dialogs.ts';
import { emptyState } from '../ui/empty.ts';
import { html } from '../ui/html.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import type { ViewerHandle } from '../viewer/contract.ts';
import { FileViewer } from '../viewer/viewer.ts';
import { touchRecent } from './marks.ts';
import { opened, openedChanged } from './opened.ts';
import './pane.css';

let viewer: ViewerHandle | null = null;
/** Counts openings and closings: what an older one still answers is dropped. */
let turn = 0;

export function setUpPane() {
  render(document.getElementById('filesView')!, html`<div id="filesBody"></div>`);
  drawIdle();
}

function drawIdle() {
  render(
    document.getElementById('filesBody')!,
    emptyState({ icon: 'folder-open', title: t('fm.viewer.empty') }),
  );
}

/** Asks whether unsaved edits may be lost; every caller that would lose them asks this first. */
export const mayDropEdits = async (): Promise<boolean> =>
  !opened.dirty || (await confirmModal({ title: t('fm.edit.unsavedConfirm') }));

/** Shows a document. The one that is open already stays as it is, unless it is to be read again. */
export async function openFile(file: FmFile, { again = false } = {}) {
  if (opened.file?.id === file.id && !again) return;
  if (!(await mayDropEdits())) return;
  const own = ++turn;
  viewer?.destroy();
  viewer = null;
  Object.assign(opened, { file, editing: false, dirty: false });
  openedChanged();
  touchRecent(file, 'open');
  const host = document.createElement('div');
  host.className = 'document-host';
  document.getElementById('filesBody')!.replaceChildren(host);
  const handle = await FileViewer.render(host, { file, api: API.fm });
  if (own === turn) viewer = handle;
  else handle.destroy();
}

/** Closes the open document without asking. */
export function closeFile() {
  turn++;
  viewer?.destroy();
  viewer = null;
  Object.assign(opened, { file: null, editing: false, dirty: false });
  openedChanged();
  drawIdle();
}

/** The Escape key: closes the document, after asking about its edits. */
export async function stepBack() {
  if (opened.file && (await mayDropEdits())) closeFile();
}

export const saveFile = async () => void (await viewer?.save());
