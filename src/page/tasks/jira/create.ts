/** The dialog that creates an issue in a project. */
import { MAX_ISSUE_TEXT, MAX_SUMMARY } from '../../../shared/jira.ts';
import { missing } from '../../chat/dialogs/fields.ts';
import { API } from '../../state.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { typed } from '../../ui/typed.ts';
import { typedLine } from '../fields.ts';
import { openJiraIssue } from '../visit.ts';
import { issueChanged, jiraAnswer, jiraErrText } from './jira.ts';
import { messageLine, tellInLine } from './message-line.ts';

export async function openJiraIssueModal(projectKey: string) {
  const { element, body } = openDialog({
    title: `${t('jira.newIssue')} · ${projectKey}`,
    body: html`
      <label class="field">${t('jira.issueSummary')}
        <input class="input" name="summary" maxlength="${MAX_SUMMARY}" autocomplete="off"></label>
      <label class="field">${t('jira.issueType')}<select class="input" name="type"><option>${t('jira.projLoading')}</option></select></label>
      <label class="field">${t('taskhub.description')}
        <textarea class="input" name="description" rows="4" maxlength="${MAX_ISSUE_TEXT}"></textarea></label>
      <label class="jira-mine"><input type="checkbox" class="check" name="mine" checked>${t('jira.issueAssignMe')}</label>
      ${messageLine}`,
    actions: [{ text: t('task.cancel') }, { text: t('jira.issueCreate'), look: 'solid', press: create }],
  });
  const field = (name: string) => body.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
  const button = element.querySelector<HTMLButtonElement>('.dialog-actions > .solid')!;
  button.disabled = true;

  const result = await jiraAnswer(API.jiraIssueTypes(projectKey));
  const types = result.ok ? result.types : [];
  render(field('type'), html`${types.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}`);
  const refuse = (why: string) => tellInLine(body, why, true);
  if (!result.ok) return refuse(jiraErrText(result));
  if (!types.length) return refuse(t('jira.noIssueTypes'));
  button.disabled = false;

  async function create() {
    const summary = typedLine(field('summary'));
    if (!summary) return missing(field('summary'), t('jira.issueSummaryRequired'), refuse);
    tellInLine(body, t('jira.issueCreating'));
    const description = typed(field('description'));
    const made = await jiraAnswer(API.jiraCreateIssue(projectKey, field('type').value, summary, description));
    if (!made.ok) {
      refuse(jiraErrText(made, 'jira.createFailed'));
      return false;
    }
    appToast(t('jira.issueCreated', { key: made.key }));
    if (field('mine').checked) {
      const assigned = await jiraAnswer(API.jiraAssign(made.key, 'me'));
      if (!assigned.ok) appToast(jiraErrText(assigned));
    }
    issueChanged(made.key);
    void openJiraIssue(made.key);
    return true;
  }
}
