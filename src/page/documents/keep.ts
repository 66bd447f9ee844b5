/** Documents and photos of chats are copied into a folder of the user's. */
import type { FmKept, FmRoot } from '../../shared/bridge/library.ts';
import { editedTs } from '../chat/forward.ts';
import { API, answerOf, quietly } from '../state.ts';
import { askDialog } from '../ui/dialogs.ts';
import { fmtReadAt } from '../ui/format.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import { appToast, toastWhile } from '../ui/toast.ts';
import { rootLabel } from './facts.ts';
import { changeFiles } from './library.ts';

/** The back end finds the files by their messages, and never writes over another one. */
export async function keepReceived(messageId: string, album: readonly string[] = []) {
  const [roots, edited] = await Promise.all([quietly(API.fm.getRoots()), editedTs(messageId)]);
  const enabled = roots?.filter(root => root.enabled) ?? [];
  const chosen = await pickRoot(enabled, edited, album.length);
  if (!chosen) return;
  const { saveToFolder, saveToRoot } = API.fm.recv;
  const ids = chosen.isWhole ? [...album] : [messageId];
  const saving = chosen.rootId ? saveToRoot(ids, chosen.rootId) : saveToFolder(ids);
  // Nobody pulls the memory stick out meanwhile.
  const tell = () => void quietly(toastWhile(t('fm.edit.saving'), saving));
  if (chosen.rootId) tell();
  else addEventListener('focus', tell, { once: true }); // the window is back when the user has chosen
  const kept = await answerOf(saving);
  if (!kept) return;
  if (!kept.ok) return appToast(t(kept.message === 'isThere' ? 'fm.drag.isThere' : 'fm.drag.saveFail'));
  changeFiles({ put: kept.kept.flatMap(({ file }) => file ?? []) });
  const [{ name, folder }] = kept.kept as [FmKept];
  if (chosen.isWhole)
    appToast(t('fm.drag.savedPhotos', { n: kept.kept.length, count: album.length, folder }));
  else appToast(t('fm.drag.savedIn', { name, folder }));
}

interface Goal {
  /** Without one the system's own dialog shows all folders. */
  rootId?: string;
  /** All photos that were sent together are meant. */
  isWhole: boolean;
}

function pickRoot(roots: readonly FmRoot[], edited: number | null, photos: number): Promise<Goal | null> {
  const goal = (body: HTMLElement, rootId?: string): Goal => ({
    rootId,
    isWhole: !!body.querySelector('[name="album"]:checked'),
  });
  const saveHere = {
    text: t('fm.drag.saveHere'),
    look: 'solid',
    answer: (body: HTMLElement) =>
      goal(body, body.querySelector<HTMLInputElement>('[name="root"]:checked')!.value),
  } as const;
  return askDialog(
    {
      title: t('fm.drag.pickRoot'),
      body: html`
        ${edited && html`<p class="dialog-text">${t('fm.drag.editedFile', { time: fmtReadAt(edited) })}</p>`}
        <p class="dialog-text">${t(roots.length ? 'fm.drag.pickRootHint' : 'fm.drag.noRoot')}</p>
        <div>${roots.map((root, i) => rootRow(root, !i))}</div>
        ${photos > 1 && html`<label class="row"><input type="checkbox" class="check" name="album" checked>${t('fm.drag.album', { count: photos })}</label>`}`,
    },
    [
      { text: t('modal.cancel') },
      { text: t('fm.drag.another'), answer: body => goal(body), ...(!roots.length && { look: 'solid' }) },
      ...(roots.length ? [saveHere] : []),
    ],
  );
}

const rootRow = (root: FmRoot, isFirst: boolean) => html`
  <label class="row choice">
    <input type="radio" class="unseen" name="root" value="${root.id}" ${isFirst && html`checked autofocus`}>
    ${icon('folder', 18)}
    <span class="file-facts"><span class="ellipsis">${rootLabel(root)}</span><span class="meta ellipsis" title="${root.path}">${root.path}</span></span>
    ${icon('check', 18)}
  </label>`;
