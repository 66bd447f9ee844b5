/** The line in the settings, from which the dialog opens. */
import { API, quietly } from '../../state.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { buttonRow } from '../../ui/setting-row.ts';
import { t } from '../../ui/texts.ts';
import { openSharing } from './dialog.ts';

export async function sharesSection(root: HTMLElement) {
  async function draw() {
    const config = await quietly(API.fm.share.get());
    const n = config?.shares.filter(({ enabled }) => enabled).length;
    const status = config?.enabled ? t('share.status.on', { n }) : t('share.status.off');
    render(root, buttonRow('setShareRow', { icon: 'folder-open', title: t('share.rowTitle') }, status));
  }
  on(root, 'click', { '#setShareRow': () => openSharing(draw) });
  await draw();
}
