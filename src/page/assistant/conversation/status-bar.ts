/** Above a chat with the assistant: whether it can answer, and where it runs. */
import { aiCloudBadge } from '../../shell/ai-readiness.ts';
import { activeChat, drawWithState } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { openAiConfig } from '../settings/dialog.ts';
import { shownStatus } from '../settings/status.ts';
import './status-bar.css';

export function setUpStatusBar() {
  const bar = document.getElementById('aiBar')!;
  drawWithState(() => {
    // The bar is hidden outside assistant chats but its content is still drawn, so it is up to
    // date when such a chat opens.
    bar.hidden = activeChat()?.kind !== 'assistant';
    const { look, text } = shownStatus();
    render(
      bar,
      html`
        <span class="ai-state ${look}"></span><span class="ellipsis" title="${t(text)}">${t(text)} ${aiCloudBadge()}</span>
        <button class="button small text" id="aiBarSettings">${t('ai.cfgOpen')}</button>`,
    );
  });
  // The listener sits on the bar and not on the button, so it works whichever drawing put the
  // button there.
  on(bar, 'click', { '#aiBarSettings': () => openAiConfig() });
}
