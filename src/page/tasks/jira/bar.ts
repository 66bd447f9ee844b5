/** One line about the connection: where it goes, and how old the issues are. */
import { fmtCount, relTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { ownIssues } from './issues.ts';
import { jiraHost } from './jira.ts';

export function jiraBarHtml(): Html {
  const { answer, error, busy, at } = ownIssues;
  const state = error
    ? t(`jira.err.${error}`)
    : busy
      ? t('jira.loading')
      : at > 0 && t('jira.syncedAt', { when: relTime(at) });
  const part =
    answer &&
    answer.total > answer.issues.length &&
    t('jira.showingPart', { n: fmtCount(answer.issues.length), total: fmtCount(answer.total) });
  // In a small window only the beginning is read.
  const about = error ? [state, jiraHost()] : [jiraHost(), state];
  const text = ['Jira', ...about, part].filter(Boolean).join(' · ');
  const small = { look: 'small', size: 14 } as const;
  return html`
    <p class="jira-bar meta ${error && 'failed'}">
      ${error ? icon('triangle-alert', 14) : html`<span class="jira-dot"></span>`}
      <span class="ellipsis" title="${text}">${text}</span>
      ${error === 'unauthorized' && iconButton('sliders-horizontal', t('jira.settings'), html`data-connect`, small)}
      ${iconButton('refresh-cw', t('jira.refresh'), html`id="jiraRefresh" ${busy && 'disabled'}`, small)}
    </p>`;
}
