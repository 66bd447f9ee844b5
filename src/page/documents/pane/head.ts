/** What is said above the open document, and what can be done with it. */
import type { FmFile, FmSource } from '../../../shared/bridge/library.ts';
import { extensionOf, formatOf } from '../../../shared/file-formats.ts';
import { openChatAtMessage } from '../../chat/open.ts';
import { API, isDemo } from '../../state.ts';
import { copyText } from '../../ui/copy.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { fileBadge } from '../../ui/file-badge.ts';
import { fmtBytes, fmtDate } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { openMenu } from '../../ui/menu.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { FileViewer } from '../../viewer/viewer.ts';
import { askName, done } from '../answers.ts';
import { drawWith } from '../draw.ts';
import { changedText, dateOf, originText, typeLabel } from '../facts.ts';
import { changeFiles } from '../library.ts';
import { arrangedChanged } from '../list/arrange.ts';
import { openCollectionMenu } from '../list/menus.ts';
import { selected, selectionChanged } from '../listing.ts';
import { editTags, toggleStar } from '../mark-actions.ts';
import { collectionsOf, isStarred, loadMarks, marksChanged, tagsOf } from '../marks.ts';
import { opened, openedChanged, openedEdited } from '../opened.ts';
import { panels, panelsChanged } from '../panels.ts';
import { canSend, sendFiles } from '../send.ts';
import { trashFiles } from '../trash.ts';
import { hasVersions, history, historyChanged, toggleHistory } from '../versions/history.ts';
import { discardEdits, mayDropEdits, saveFile } from './edits.ts';
import { closeFile, editFile, openOutside, showFile } from './pane.ts';
import './head.css';

export function setUpPaneHead() {
  const head = document.getElementById('filesHead')!;
  const panel = document.getElementById('filesAssistant')!;
  const onFile = (act: (file: FmFile) => unknown) => () => act(opened.file!);
  on(head, 'click', {
    '[data-do="save"]': saveFile,
    '[data-do="discard"]': () => discardEdits({ maySave: false }),
    '[data-do="edit"]': editFile,
    '[data-do="history"]': toggleHistory,
    '[data-do="chat"]': onFile(({ source }) => openChatAtMessage(source!.chatId, source!.msgId)),
    '[data-do="assistant"]': onFile(file => {
      panels.assistant!.toggle(file, panel);
      panelsChanged();
    }),
    '[data-do="star"]': onFile(file => toggleStar([file])),
    '[data-do="send"]': onFile(file => sendFiles([file])),
    '[data-do="copy"]': onFile(copyPath),
    '[data-do="more"]': openFileActions,
  });
  // Whoever does this with the mouse writes on where they were. The button that saves couldn't keep the focus either.
  const isAside = ['save', 'star', 'copy'].map(what => `[data-do="${what}"]`).join();
  on(head, 'mousedown', { [isAside]: (_, event) => event.preventDefault() });
  openedChanged.on(() => panels.assistant?.fileChanged(opened.file));
  const all = [openedChanged, openedEdited, marksChanged, historyChanged, panelsChanged];
  drawWith(draw, ...all, selectionChanged, arrangedChanged);
}

const copyPath = ({ path }: FmFile) => copyText(path, t('fm.action.pathCopied'));

function draw() {
  const head = document.getElementById('filesHead')!;
  const { file } = opened;
  head.hidden = !file;
  document.getElementById('filesAssistant')!.hidden =
    !file || !!history.picked || !panels.assistant?.isOpen();
  if (file) render(head, html`${facts(file)}<div class="head-actions">${actions(file)}</div>`);
}

const mark = (name: IconName, text: string): Html =>
  html`<span class="chip" title="${text}">${icon(name, 14)}<span class="ellipsis">${text}</span></span>`;

function facts(file: FmFile): Html {
  const { name, path, size, source } = file;
  const about = [
    typeLabel(file),
    fmtBytes(size),
    t('fm.meta.modified', { date: fmtDate(dateOf(file)) }),
  ].join(' · ');
  const more = [
    ...(source ? [origin(file, source)] : []),
    ...tagsOf(file).map(tag => mark('tag', tag)),
    ...collectionsOf(file).map(collection => mark('library', collection.name)),
  ];
  return html`
    ${fileBadge(file.cat)}
    <div class="head-facts">
      <div class="head-name">
        <h2 class="ellipsis" title="${name}">${name}</h2>
        ${opened.dirty && html`<span class="chip ink">${t('fm.edit.dirty')}</span>`}
      </div>
      <button class="head-path" data-do="copy" title="${t('fm.action.copyPath')}">
        <span class="ellipsis">${path}</span>${icon('copy', 14)}</button>
      <div class="head-meta">${about}</div>
      ${more.length > 0 && html`<div class="head-more">${more}</div>`}
    </div>`;
}

function origin(file: FmFile, source: FmSource): Html {
  const { changedTs, isSentOld } = opened;
  const changed = changedTs ? t('fm.src.changed') : '';
  // Whoever has got it back corrected has this version.
  const known = source.others && !isSentOld ? [originText(file, changed)] : [changed, originText(file)];
  const text = [...known, fmtDate(source.ts)].filter(Boolean).join(' · ');
  return html`<span class="head-origin" title="${changedTs ? changedText(source, changedTs, isSentOld) : text}">
    ${icon('inbox', 14)}<span class="ellipsis">${text}</span></span>`;
}

/** Where there is little room only the sign is seen. It is as wide as with its other text. */
export const action = (
  what: string,
  sign: IconName,
  text: string,
  look = '',
  more: Html | false = false,
  otherText = '',
): Html =>
  html`<button class="button ${look}" data-key="${what}" data-do="${what}" ${more} title="${text}" aria-label="${text}">
    ${icon(sign, 16)}<span class="ellipsis" data-other="${otherText}">${text}</span></button>`;

/**
 * The first key changes it, but leaves the document below where the next click aims. Its sign may stand alone, and an arrow
 * would be taken for one that undoes the last step.
 */
function endButton(dirty: boolean): Html {
  const [end, discard] = [t('fm.action.endEdit'), t('fm.action.discard')];
  return dirty
    ? action('discard', 'x', discard, '', false, end)
    : action('discard', 'check', end, '', false, discard);
}

const signOnly = (what: string, sign: IconName, text: string, more: Html | false = false): Html =>
  iconButton(sign, text, html`data-key="${what}" data-do="${what}" ${more}`);

function actions(file: FmFile): Html[] {
  const { editing, dirty } = opened;
  const target = FileViewer.editAs(file);
  const isStar = isStarred(file);
  const isChoosing = selected.size > 0;
  const isAssisted = !!panels.assistant?.isOpen();
  /** Neither a colleague nor an AI gets another version than the user sees. */
  const isAsShown = !history.picked;
  const pressed = (on: boolean) => html`aria-pressed="${String(on)}"`;
  /** There is less room for them while somebody edits. */
  const aside: typeof action = (what, sign, text, ...rest) =>
    editing ? signOnly(what, sign, text) : action(what, sign, text, ...rest);
  const save = (sign: IconName, text: string) =>
    action('save', sign, text, 'solid', !dirty && html`disabled`);
  const shown = [
    editing &&
      (file.ext === 'doc' ? save('file-plus', t('fm.doc.saveAsDocx')) : save('save', t('fm.action.save'))),
    editing && endButton(dirty),
    !editing &&
      !history.file &&
      FileViewer.canEdit(file) &&
      (target || !opened.failed) &&
      action('edit', 'pencil', target ? t('fm.convert.editAs', { ext: target }) : t('fm.action.edit')),
    hasVersions(file) &&
      aside('history', 'history', t('fm.hist.button'), history.file ? 'soft' : '', pressed(!!history.file)),
    !isDemo && file.source?.chatId && signOnly('chat', 'message-square-text', t('fm.src.openChat')),
    isAsShown &&
      panels.assistant?.supports(file) &&
      action(
        'assistant',
        'sparkles',
        t('fm.ai.menu'),
        isAssisted ? 'soft' : '',
        html`title="${t('fm.ai.menuTitle')}" ${pressed(isAssisted)}`,
      ),
    signOnly('star', 'star', t(isStar ? 'fm.action.unstar' : 'fm.action.star'), pressed(isStar)),
    isAsShown &&
      canSend &&
      // Those that are ticked have a button of their own, which is the main one then.
      (isChoosing ? action : aside)(
        'send',
        'send-horizontal',
        t(isChoosing ? 'fm.action.sendThis' : 'fm.action.sendToChat'),
        isChoosing ? '' : 'solid',
      ),
    signOnly('more', 'ellipsis', t('fm.menu.more'), html`aria-haspopup="menu"`),
  ];
  return shown.filter(part => !!part) as Html[];
}

function openFileActions(button: HTMLElement) {
  const file = opened.file!;
  openMenu(
    [
      { icon: 'external-link', text: t('fm.action.open'), run: openOutside },
      { icon: 'folder-open', text: t('fm.action.reveal'), run: () => done(API.fm.reveal(file.path)) },
      { icon: 'pencil', text: t('fm.action.rename'), run: renameFile },
      { icon: 'tag', text: t('fm.tag.add'), run: () => editTags([file]) },
      { icon: 'library', text: t('fm.coll.addTo'), run: () => openCollectionMenu([file], button) },
      { icon: 'copy', text: t('fm.action.copyPath'), run: () => copyPath(file) },
      { icon: 'x', text: t('fm.action.close'), run: async () => (await mayDropEdits()) && closeFile() },
      { icon: 'trash-2', text: t('fm.action.trash'), danger: true, run: () => trashFiles([file]) },
    ],
    button,
  );
}

/** It makes no other kind of file of it, and most can't be read any more. One that nothing knows is refused anyway. */
async function mayChangeEnding({ ext }: FmFile, name: string): Promise<boolean> {
  const next = extensionOf(name);
  const to = formatOf(next);
  const isTextAsBefore = to?.view === 'text' && formatOf(ext)?.view === 'text';
  if (next === ext || !to || isTextAsBefore) return true;
  const title = t('fm.rename.ending', { ext, next });
  return confirmModal({ title, desc: t('fm.rename.endingDesc'), act: t('fm.action.rename') });
}

async function renameFile() {
  const file = opened.file!;
  if (!(await mayDropEdits())) return;
  const prompt = t('fm.rename.prompt');
  const title = t('fm.action.rename');
  const answer = await askName(
    { title, desc: prompt, placeholder: prompt, value: file.name, act: title },
    async name => ((await mayChangeEnding(file, name)) ? API.fm.rename(file.path, name) : null),
    { invalid: 'fm.rename.invalid' },
  );
  if (!answer) return;
  const renamed = answer.file;
  if (selected.has(file.id)) selected.add(renamed.id);
  const moved = [{ from: file.path, to: renamed.path }];
  changeFiles({ put: [renamed], gone: renamed.id === file.id ? [] : [file.id], moved });
  await Promise.all([loadMarks(), opened.file?.id === file.id && showFile(renamed)]);
}
