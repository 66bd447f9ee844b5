/** The document in the right pane: opening, editing and closing it. */
import type { DocLoc } from '../../../shared/assistant.ts';
import type { FmFile, FmMove } from '../../../shared/bridge/library.ts';
import { isLocalChat } from '../../../shared/messages/chats.ts';
import { isTemplate } from '../../../shared/templates-folder.ts';
import { API, quietly } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { closeNewest } from '../../ui/newest.ts';
import { element, render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import type { ViewerOptions } from '../../viewer/contract.ts';
import { FileViewer } from '../../viewer/viewer.ts';
import { done } from '../answers.ts';
import { cleaning, closeCleanup } from '../cleanup/cleaning.ts';
import { keepKeyboard } from '../draw.ts';
import { changedText } from '../facts.ts';
import { changeFiles, type FilesChange, filesChanged, library } from '../library.ts';
import { touchRecent } from '../marks.ts';
import { opened, openedChanged, openedEdited, whileOpen } from '../opened.ts';
import { chatsOf } from '../origin.ts';
import { hasEdits, mayDropEdits, saveBefore, setEditing, stay, watchEdits, writeOn } from './edits.ts';
import { isGone, look, setUpGone, showGone, tellAway } from './gone.ts';
import { askWhatToEdit, askWhatToOpen } from './which.ts';
import './pane.css';

/** Settles when the newest document is shown. */
let shown: Promise<unknown> = Promise.resolve();

let fillIn: (file: FmFile) => unknown;

/** Each region draws itself; one of the last three is seen. */
export function setUpPane(makeFrom: typeof fillIn) {
  fillIn = makeFrom;
  render(
    document.getElementById('filesView')!,
    html`
      <header class="document-head" id="filesHead" hidden></header>
      <p class="fv-banner" data-kind="warn" role="status" id="filesGone" hidden></p>
      <p class="fv-banner" data-kind="info" role="status" id="filesTemplate" hidden></p>
      <div id="filesAssistant" hidden></div>
      <div id="filesBody" hidden><div class="document-host"></div><aside id="filesHistory" tabindex="-1" hidden></aside></div>
      <div id="filesCleanup" hidden></div>
      <div id="filesOverview"></div>`,
  );
  setUpGone();
  filesChanged.on(followFile);
  watchEdits();
  // Around the document nothing else could take the next keys, such as Ctrl+Z. A marked name may be copied.
  element('filesView').addEventListener('click', ({ target }) => {
    const isReading = (target as Element).closest('#filesAssistant, #filesHistory');
    if (document.activeElement === document.body && !isReading && getSelection()!.isCollapsed) writeOn();
  });
}

/** Shows a document, if need be at a place. The one that is open already stays as it is, unless it is to be read again. */
export async function openFile(
  file: FmFile,
  { again = false, place }: { again?: boolean; place?: DocLoc | null } = {},
) {
  if (opened.file?.id !== file.id || again) {
    if (!(await mayDropEdits())) return;
    await showFile(file);
  } else stay();
  if (place && opened.file?.id === file.id) opened.viewer?.goTo(place);
}

/** Shows a document in place of the open one, whose edits are lost. */
export async function showFile(file: FmFile) {
  change(file);
  closeCleanup();
  void touchRecent(file, 'open');
  void compareSent(whileOpen());
  shown = mount(file);
  await shown;
}

/** Closes the open document without asking. */
export const closeFile = () => change(null);
/** The window shows something else. Whoever was reading finds the document at the same place again. */
export const leaveFile = () => void (hasEdits() && closeFile());

function change(file: FmFile | null) {
  Object.assign(opened, {
    file,
    turn: opened.turn + 1,
    editing: false,
    failed: false,
    dirty: false,
    changedTs: null,
    isSentOld: false,
  });
  keepKeyboard(() => {
    vacate();
    element('filesBody').hidden = !file;
  });
  showGone(false);
  openedChanged();
}

/** Ends the view and answers its empty place, for an older version of the document. `showFile` brings it back. */
export function vacate(): HTMLElement {
  const before = element('filesBody').querySelector('.document-host')!;
  const hadFocus = before.contains(document.activeElement);
  opened.viewer?.destroy();
  opened.viewer = null;
  const host = document.createElement('div');
  host.className = 'document-host';
  before.replaceWith(host);
  if (hadFocus && opened.file) holdFocus(host);
  return host;
}

/** Until there is a view to give it to. */
function holdFocus(host: HTMLElement) {
  host.tabIndex = -1;
  host.focus();
  host.addEventListener('blur', () => host.removeAttribute('tabindex'), { once: true });
}

const adapter = (): ViewerOptions['api'] => ({
  ...API.fm,
  stat: look,
  writeText: (...written) => tellAway(API.fm.writeText(...written)),
  writeBinary: (...written) => tellAway(API.fm.writeBinary(...written)),
});

async function mount(file: FmFile) {
  const host = element('filesBody').querySelector<HTMLElement>('.document-host')!;
  // What is filled in there would be in the next document, too.
  const form = !isTemplate(file) && { fillIn: () => fillIn(opened.file!) };
  await mountView(host, { file, api: adapter(), editHint, ...form, ...listeners(whileOpen()) });
}

/** Beside the versions there is no such button. */
const editHint = () => (element('filesHistory').hidden ? undefined : t('fm.hist.pressEdit'));

/** Shows a file in the document's place until that is vacated. */
export async function mountView(host: HTMLElement, options: ViewerOptions) {
  const isOpen = whileOpen();
  const handle = await FileViewer.render(host, options);
  if (isOpen() && host.isConnected) opened.viewer = handle;
  else handle.destroy();
}

const messagesOf = ({ source }: FmFile) => (source ? chatsOf(source).map(({ msgId }) => msgId) : []);
let comparisons = 0;

/** "Sent to Mai" would else stand above what she has never got. */
async function compareSent(isOpen: () => boolean, isSaved = false) {
  const { source, path } = opened.file!;
  if (!source || isLocalChat(source.chatId)) return;
  const own = ++comparisons;
  const messages = messagesOf(opened.file!);
  const found = await Promise.all(messages.map(id => quietly(API.fm.recv.editedTs(id, path))));
  if (own !== comparisons || !isOpen()) return;
  const changedTs = found.find(Boolean) ?? null;
  const isSentOld = found.slice(source.direction === 'in' ? 1 : 0).some(Boolean);
  if (changedTs === opened.changedTs && isSentOld === opened.isSentOld) return;
  const isNews = isSentOld && !opened.isSentOld;
  Object.assign(opened, { changedTs, isSentOld });
  openedEdited();
  if (isSaved && isNews) appToast(changedText(source, changedTs!, true));
}

/** As the list knows it by now. */
const listed = (file: FmFile) => library.files.get(file.id) ?? file;

const listeners = (isOpen: () => boolean): Partial<ViewerOptions> => ({
  onShown(isShown) {
    if (!isOpen() || isShown !== opened.failed) return;
    opened.failed = !isShown; // what can't be shown can't be edited either
    openedEdited();
  },
  onDirty(dirty) {
    if (!isOpen()) return;
    opened.dirty = dirty;
    openedEdited();
  },
  onSaved() {
    if (!isOpen()) return;
    opened.dirty = false;
    openedEdited();
    void touchRecent(opened.file!, 'edit');
    appToast(t('fm.action.saved'));
    void quietly(look(opened.file!.path));
    void compareSent(isOpen, true);
  },
  onRequestOpenExternal: () => void openOutside(),
  onCreated: file => void changeFiles({ put: [listed(file)] }),
  onOpenFile: file => void openFile(listed(file), { again: true }),
  async onConverted(file) {
    if (!isOpen()) return;
    await openFile(listed(file), { again: true });
    if (opened.file?.id !== listed(file).id) return;
    appToast(t('fm.convert.done', { name: file.name }));
    await editFile();
  },
});

/** It, or a folder above it, may have been moved more than once. */
const pathAfter = (moved: readonly FmMove[], path: string): string =>
  moved.reduce((now, { from, to }) => {
    const rest = now.slice(from.length);
    return now.startsWith(from) && /^([\\/]|$)/.test(rest) ? to + rest : now;
  }, path);

/** The library has news of the open document: the viewer finds out whether somebody else has changed it. */
async function followFile(news: FilesChange) {
  const { file } = opened;
  const now = file && library.files.get(file.id);
  if (!file || now === file || (!now && news && !news.gone.includes(file.id))) return;
  const path = news && !now ? pathAfter(news.moved, file.path) : file.path;
  const moved = path !== file.path && news?.put.find(other => other.path === path);
  if (moved && opened.editing) {
    opened.viewer?.moveTo(moved);
    opened.file = moved;
    return openedEdited();
  }
  if (moved) return showFile(moved);
  if (now) {
    opened.file = now;
    openedEdited();
    if (`${messagesOf(now)}` !== `${messagesOf(file)}`) void compareSent(whileOpen()); // it was sent again
  }
  // One that was gone, as with its drive, comes back as it was.
  if (now?.mtimeMs === file.mtimeMs && !isGone()) return;
  const isOpen = whileOpen();
  const found = await quietly(look(file.path));
  if (found?.ok && isOpen()) await opened.viewer?.checkChanged();
}

const WRITTEN_IN = 'textarea, [contenteditable]';
/** An old format is first converted; then the new document is opened in its place. */
export async function editFile() {
  const { file } = opened;
  const isOpen = whileOpen();
  await shown;
  if (!file || !opened.viewer || !isOpen()) return;
  const target = FileViewer.editAs(file);
  const meant = await askWhatToEdit(file);
  if (!meant || !isOpen()) return;
  if (meant !== file) {
    if (!meant.rootId) return editOutside(meant);
    void showFile(meant);
    return editFile(); // waits until it is shown, unless another one is opened by then
  }
  if (target && (await opened.viewer.beginEdit()) !== 'inplace') return;
  if (!isOpen()) return;
  setEditing(true);
  // Whoever edits wants to type.
  const field = element('filesBody').querySelector<HTMLElement>(WRITTEN_IN);
  field?.focus({ preventScroll: true });
  if (!target && opened.editing) void tellReadOnly(file);
}

/** The library can't show it. */
async function editOutside({ name, path }: FmFile) {
  if (await done(API.fm.open(path))) appToast(t('fm.edit.outside', { name }));
}

/** Said at once: whoever hears it when they save has nowhere to put what they have written. */
async function tellReadOnly({ path }: FmFile) {
  const isOpen = whileOpen();
  if (!(await quietly(API.fm.isReadOnly(path))) || !isOpen()) return;
  if (!hasEdits()) setEditing(false);
  appToast(t('fm.edit.readOnly'));
}

export async function openOutside() {
  const { file } = opened;
  const isOpen = whileOpen();
  if (!file || !(await saveBefore([file]))) return;
  const meant = await askWhatToOpen(file);
  if (!meant || !isOpen()) return;
  if (meant !== file && meant.rootId) void showFile(meant);
  await done(API.fm.open(meant.path));
}

/** The Escape key: leaves what was opened over the document, the clean-up screen, or the document with its edits. */
export async function stepBack() {
  if (closeNewest(element('filesView'))) return;
  if (cleaning.tab) closeCleanup();
  else if (opened.file && (await mayDropEdits())) closeFile();
}
