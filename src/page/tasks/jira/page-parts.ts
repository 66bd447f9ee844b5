/** What the pages of Jira are made of. */
import type { JiraError } from '../../../shared/jira.ts';
import { emptyState } from '../../ui/empty.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { jiraAvatar } from '../rows.ts';
import { jiraHost } from './jira.ts';
import './page-parts.css';

export const pageHead = (title: string, about: string): Html => html`
  <header class="task-top">
    <div>
      <p class="section-label ellipsis">${['Jira', jiraHost()].filter(Boolean).join(' · ')}</p>
      <h1>${title}</h1>
      <p class="meta ellipsis" title="${about}">${about}</p>
    </div>
  </header>`;

export const refreshButton = (isBusy: boolean): Html =>
  iconButton('refresh-cw', t('jira.refresh'), html`data-reload ${isBusy && 'disabled'}`, {
    size: 18,
  });

export const waiting = (text: string): Html => html`
  <div class="task-none jira-waiting" role="status"><span class="spinner"></span><p class="meta">${text}</p></div>`;

/** A password that Jira has refused is refused again. */
const wayOut = (error: JiraError, look: string): Html =>
  error === 'unauthorized'
    ? html`<button class="button ${look}" data-connect>${t('jira.settings')}</button>`
    : html`<button class="button ${look}" data-reload>${t('jira.retry')}</button>`;

/** Nothing came, so the user learns why, and what to do. */
export const failed = (error: JiraError, text: string = t(`jira.err.${error}`)): Html =>
  emptyState({
    icon: 'triangle-alert',
    title: t('jira.errTitle'),
    text,
    button: wayOut(error, ''),
  });

/** What is shown stays, but is older than the user thinks. */
export const staleLine = (error: JiraError, text: string = t(`jira.err.${error}`)): Html => html`
  <p class="jira-failed" role="alert">${icon('triangle-alert', 16)}<span>${text}</span>
    ${wayOut(error, 'text small')}</p>`;

interface Load {
  /** Empty for what nobody has. */
  name: string;
  count: number;
  done?: number;
  text: string;
}

/** Who has how much, each beside whoever has most. */
export function workload(people: readonly Load[], most: number): Html {
  const percent = (count: number) => Math.round((count / Math.max(1, most)) * 100);
  return html`<ul class="jira-loads">${people.map(({ name, count, done = 0, text }) => {
    const who = name || t('jira.sprintUnassigned');
    return html`
      <li>${jiraAvatar(name)}<span>${who}</span>
        <span class="jira-load" aria-hidden="true"><i class="done" style="width: ${percent(done)}%"></i><i style="width: ${percent(count - done)}%"></i></span>
        <span class="meta">${text}</span></li>`;
  })}</ul>`;
}
