/** Documents and photos of chats are copied into a folder of the user's. */
import type { FmRoot } from '../../shared/bridge/library.ts';
import { editedTs } from '../chat/forward.ts';
import { API, answerOf, quietly } from '../state.ts';
import { askDialog } from '../ui/dialogs.ts';
import { fmtReadAt } from '../ui/format.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { rootLabel } from './facts.ts';
import { changeFiles } from './library.ts';

/** The back end finds the file by its message, and never writes over another one. */
export async function keepReceived(messageId: string) {
  const [roots, edited] = await Promise.all([quietly(API.fm.getRoots()), editedTs(messageId)]);
  const enabled = roots?.filter(root => root.enabled) ?? [];
  const chosen = await pickRoot(enabled, edited);
  if (!chosen) return;
  const { saveToFolder, saveToRoot } = API.fm.recv;
  const kept = await answerOf(chosen === ANOTHER ? saveToFolder(messageId) : saveToRoot(messageId, chosen));
  if (!kept) return;
  if (!kept.ok) return appToast(t('fm.drag.saveFail'));
  const { file, name, folder } = kept;
  if (file) changeFiles({ put: [file] });
  appToast(file ? t('fm.drag.saved', { name }) : t('fm.drag.savedIn', { name, folder }));
}

/** In place of a root's id: the system's own dialog shows all folders. */
const ANOTHER = 'another';

const pickRoot = (roots: readonly FmRoot[], edited: number | null): Promise<string | null> =>
  askDialog(
    {
      title: t('fm.drag.pickRoot'),
      body: html`
        ${edited && html`<p class="dialog-text">${t('fm.drag.editedFile', { time: fmtReadAt(edited) })}</p>`}
        <p class="dialog-text">${t(roots.length ? 'fm.drag.pickRootHint' : 'fm.drag.noRoot')}</p>
        <div>${roots.map((root, i) => rootRow(root, !i))}</div>`,
    },
    [
      { text: t('modal.cancel') },
      { text: t('fm.drag.another'), answer: () => ANOTHER, ...(!roots.length && { look: 'solid' }) },
      ...(roots.length ? [saveHere()] : []),
    ],
  );

const saveHere = () => ({
  text: t('fm.drag.saveHere'),
  look: 'solid' as const,
  answer: (body: HTMLElement) => body.querySelector<HTMLInputElement>(':checked')!.value,
});

const rootRow = (root: FmRoot, isFirst: boolean) => html`
  <label class="row choice">
    <input type="radio" class="unseen" name="root" value="${root.id}" ${isFirst && html`checked autofocus`}>
    ${icon('folder', 18)}
    <span class="file-facts"><span class="ellipsis">${rootLabel(root)}</span><span class="meta ellipsis" title="${root.path}">${root.path}</span></span>
    ${icon('check', 18)}
  </label>`;
