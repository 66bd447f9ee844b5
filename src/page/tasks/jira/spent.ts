/** How much time work has taken, beside what it should take. */
import { type Html, html } from '../../ui/html.ts';
import { t } from '../../ui/texts.ts';
import { durationText } from './durations.ts';
import './spent.css';

export function spentHtml({
  spent,
  estimate,
  remaining,
}: {
  spent: number;
  estimate?: number;
  remaining?: number;
}): Html {
  return html`
    <p class="jira-sum">${[
      `${durationText(spent)} ${t('jira.logged')}`,
      estimate && ` / ${durationText(estimate)} ${t('jira.estimated')}`,
      remaining !== undefined && ` · ${t('jira.remaining', { v: durationText(remaining) })}`,
    ].filter(Boolean)}</p>
    ${
      !!estimate &&
      html`<progress class="progress ${spent > estimate && 'over'}" value="${Math.min(spent, estimate)}" max="${estimate}" aria-label="${t('jira.logwork')}"></progress>`
    }`;
}
