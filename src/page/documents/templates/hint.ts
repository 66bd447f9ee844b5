/** Whoever fills in the template itself would send one customer's name and prices to the next one. */
import { isTemplate } from '../../../shared/templates-folder.ts';
import { html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { drawWith } from '../draw.ts';
import { opened, openedChanged, openedEdited } from '../opened.ts';
import { openTemplates } from './templates.ts';

export function setUpTemplateHint() {
  on(document.getElementById('filesTemplate')!, 'click', { button: () => openTemplates() });
  drawWith(draw, openedChanged, openedEdited);
}

function draw() {
  const hint = document.getElementById('filesTemplate')!;
  hint.hidden = !opened.editing || !opened.file || !isTemplate(opened.file);
  if (!hint.hidden)
    render(
      hint,
      html`${icon('info', 16)}<span class="fv-banner-text">${t('fm.tpl.itself')}</span>
        <button class="button small">${t('fm.tpl.menu')}</button>`,
    );
}
