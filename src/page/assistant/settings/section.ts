/** The line in the settings, from which the dialog opens. */
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { buttonRow } from '../../ui/setting-row.ts';
import { t } from '../../ui/texts.ts';
import { openAiConfig } from './dialog.ts';
import { shownStatus } from './status.ts';

export function aiSection(root: HTMLElement) {
  const draw = () =>
    render(
      root,
      buttonRow('settingsAi', { icon: 'sparkles', title: t('ai.cfgTitle'), note: t(shownStatus().text) }),
    );
  on(root, 'click', { '#settingsAi': () => openAiConfig(draw) });
  draw();
}
