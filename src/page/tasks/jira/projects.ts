/** All projects of Jira, to search, pin and open. */
import { fold } from '../../../shared/fold.ts';
import type { JiraProject } from '../../../shared/jira.ts';
import { searchWell } from '../../ui/controls.ts';
import { emptyState } from '../../ui/empty.ts';
import { fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { typed } from '../../ui/typed.ts';
import { changeHub, hubChanged } from '../hub.ts';
import { failed, pageHead, refreshButton, staleLine, waiting } from './page-parts.ts';
import { isPinned, loadProjects, projectState, togglePin } from './project-list.ts';
import './projects.css';

let query = '';

export function setUpProjects(root: HTMLElement) {
  on(root, 'input', {
    '#projSearch': field => {
      query = typed(field as HTMLInputElement);
      hubChanged();
    },
  });
  on(root, 'click', {
    '#projectsPage [data-reload]': () => loadProjects(true),
    '[data-pin]': ({ dataset }) => togglePin(dataset.pin!),
    '.project-card': card => changeHub({ page: 'project', openProject: card.dataset.key!, selected: null }),
  });
}

export function projectsPage(): Html {
  const { answer, busy, error } = projectState;
  const count = answer?.projects.length ?? 0;
  return html`
    <div class="jira-page" id="projectsPage" aria-busy="${String(busy)}">
      ${pageHead(t('jira.projects'), t('jira.projSubtitle'))}
      <div class="task-tools">
        ${searchWell('projSearch', t('jira.projSearch'), { value: query })}
        <span class="meta">${t('jira.projCount', { n: fmtCount(count) })}</span>
        ${refreshButton(busy)}
      </div>
      ${answer && error && staleLine(error)}
      ${answer ? cards(answer.projects) : error ? failed(error) : waiting(t('jira.projLoading'))}
    </div>`;
}

/** Those that are pinned stand first. */
function cards(projects: readonly JiraProject[]): Html {
  const wanted = fold(query.trim());
  const found = projects
    .filter(({ key, name, lead }) => fold([key, name, lead].join(' ')).includes(wanted))
    .sort((a, b) => Number(isPinned(b.key)) - Number(isPinned(a.key)) || a.name.localeCompare(b.name));
  if (!found.length) return emptyState({ icon: 'folder', text: t('jira.projNone') });
  return html`<ul class="project-cards">${found.map(card)}</ul>`;
}

function card({ key, name, lead }: JiraProject): Html {
  const isSet = isPinned(key);
  return html`
    <li class="card" data-key="${key}">
      <button class="project-card" data-key="${key}">
        <span class="chip">${key}</span>
        <b title="${name}">${name}</b>
        ${lead && html`<span class="meta ellipsis" title="${lead}">${t('jira.projLead', { name: lead })}</span>`}
      </button>
      ${iconButton('star', t(isSet ? 'jira.projUnpin' : 'jira.projPin'), html`data-pin="${key}" aria-pressed="${String(isSet)}"`, { look: 'small', size: 16 })}
    </li>`;
}
