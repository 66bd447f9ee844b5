/** One line about the connection: where it goes, and how old the issues are. */
import { fmtCount, relTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { jiraHost, jiraState } from './issues.ts';

export function jiraBarHtml(): Html {
  const { error, busy, updatedAt, issues, total } = jiraState;
  const state = error
    ? t(`jira.err.${error}`)
    : busy
      ? t('jira.loading')
      : updatedAt > 0 && t('jira.syncedAt', { when: relTime(updatedAt) });
  const part =
    total > issues.length && t('jira.showingPart', { n: fmtCount(issues.length), total: fmtCount(total) });
  // In a small window only the beginning is read.
  const about = error ? [state, jiraHost()] : [jiraHost(), state];
  const text = ['Jira', ...about, part].filter(Boolean).join(' · ');
  const small = { look: 'small', size: 14 } as const;
  return html`
    <p class="jira-bar meta ${error && 'failed'}">
      ${error ? icon('triangle-alert', 14) : html`<span class="jira-dot"></span>`}
      <span class="ellipsis" title="${text}">${text}</span>
      ${
        error === 'unauthorized'
          ? iconButton('sliders-horizontal', t('jira.settings'), html`data-connect`, small)
          : iconButton('refresh-cw', t('jira.refresh'), html`id="jiraRefresh" ${busy && 'disabled'}`, small)
      }
    </p>`;
}
