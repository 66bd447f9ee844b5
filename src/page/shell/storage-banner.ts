/** The line below the title strip that tells when nothing can be saved, and of files that couldn't be read. */
import type { StorageNews } from '../../shared/bridge/shell.ts';
import { API, quietly } from '../state.ts';
import { html } from '../ui/html.ts';
import { iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';

export async function setUpStorageBanner() {
  API.onStorageNews(draw);
  on(document.getElementById('storageBanner')!, 'click', {
    '.icon-button': () => void quietly(API.setAsideRead()),
  });
  const news = await quietly(API.getStorageNews());
  if (news) draw(news);
}

/** That nothing can be saved stays until it can again; of a file set aside the user hears until the line is closed. */
function draw({ fault, setAside }: StorageNews) {
  const banner = document.getElementById('storageBanner')!;
  banner.hidden = !fault && !setAside.length;
  banner.classList.toggle('error', !!fault);
  banner.classList.toggle('mandatory', !fault);
  render(
    banner,
    fault
      ? html`<span class="selectable">${t(`storage.${fault}`)}</span>`
      : html`<span class="selectable">${setAside.map(({ what, path }) => html`<div>${t(`storage.${what}`, { path })}</div>`)}</span>${iconButton('x', t('modal.close'), html``, { size: 16 })}`,
  );
}
