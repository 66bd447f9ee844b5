/** The dialog that connects the company's Jira, and leaves it again. */
import type { JiraLogin } from '../../../shared/jira.ts';
import { missing } from '../../chat/dialogs/fields.ts';
import { API, quietly } from '../../state.ts';
import { confirmModal, openDialog } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { changeHub, hub } from '../hub.ts';
import { isJiraOn, jiraAnswer, jiraConfig, loadJiraConfig, setJiraConfig } from './jira.ts';
import { messageLine, tellInLine } from './message-line.ts';

export function openConnection() {
  const { baseUrl = '', auth = 'pat', username = '' } = jiraConfig ?? {};
  const dialog = openDialog({
    title: t('jira.connect'),
    body: html`
      <label class="field">${t('jira.url')}
        <input class="input" name="baseUrl" value="${baseUrl}" placeholder="${t('jira.urlHint')}" autocomplete="off" spellcheck="false"></label>
      <label class="field">${t('jira.authMode')}
        <select class="input" name="auth">
          <option value="pat">${t('jira.authPat')}</option>
          <option value="basic" ${auth === 'basic' && html`selected`}>${t('jira.authBasic')}</option>
        </select></label>
      <label class="field" ${auth === 'pat' && html`hidden`}>${t('jira.username')}
        <input class="input" name="username" value="${username}" autocomplete="off" spellcheck="false"></label>
      <label class="field">${t('jira.token')}
        <input class="input" name="token" type="password" placeholder="${isJiraOn() && t('jira.tokenKeep')}" autocomplete="new-password"></label>
      <p class="meta">${t('jira.privacy')}</p>
      ${messageLine}`,
    foot: isJiraOn()
      ? html`<button class="button text danger" id="jiraDisconnect">${t('jira.disconnect')}</button>`
      : undefined,
    actions: [{ text: t('task.cancel') }, { text: t('jira.save'), look: 'solid', press: connect }],
    closed: () => quietly(API.jiraCancelConnect()),
  });
  const { body } = dialog;
  const field = (name: keyof JiraLogin) => body.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
  field('baseUrl').focus();
  on(body, 'change', {
    '[name="auth"]': () => {
      field('username').closest('label')!.hidden = field('auth').value === 'pat';
    },
  });
  on(dialog.element, 'click', {
    '#jiraDisconnect': async () => {
      if (await disconnect()) dialog.close();
    },
  });

  /** A kept token serves again. */
  const isNeeded = {
    baseUrl: () => true,
    username: () => field('auth').value === 'basic',
    token: () => !isJiraOn(),
  };
  const LABELS = { baseUrl: 'jira.url', username: 'jira.username', token: 'jira.token' } as const;

  const refuse = (why: string) => tellInLine(body, why, true);
  async function connect() {
    const lacking = (['baseUrl', 'username', 'token'] as const).find(
      name => isNeeded[name]() && !field(name).value.trim(),
    );
    if (lacking) return missing(field(lacking), t('jira.missing', { field: t(LABELS[lacking]) }), refuse);
    const login: JiraLogin = {
      baseUrl: field('baseUrl').value,
      auth: field('auth').value as JiraLogin['auth'],
      username: field('username').value,
      token: field('token').value,
    };
    tellInLine(body, t('jira.testing'));
    let result = await jiraAnswer(API.jiraConnect(login));
    if (!result.ok && result.error === 'insecureHttp' && (await agreesToHttp()))
      result = await jiraAnswer(API.jiraConnect({ ...login, allowInsecure: true }));
    if (!result.ok) {
      // Without one it was taken for https.
      const lacksScheme = result.error === 'network' && !/^https?:/i.test(login.baseUrl.trim());
      const words = [t(`jira.err.${result.error}`), lacksScheme && t('jira.urlHttp')];
      refuse(words.filter(Boolean).join(' '));
      return false;
    }
    appToast(t('jira.connected', { user: result.user }));
    changeHub({ page: 'tasks', source: 'all' });
    await loadJiraConfig();
    return true;
  }
}

const agreesToHttp = () =>
  confirmModal({ title: t('jira.insecureTitle'), desc: t('jira.insecureDesc'), act: t('jira.save') });

async function disconnect(): Promise<boolean> {
  const isSure = await confirmModal({
    title: t('jira.disconnectConfirm'),
    act: t('jira.disconnect'),
    destroys: true,
  });
  if (!isSure) return false;
  const config = await API.jiraDisconnect();
  if (hub.source === 'jira') changeHub({ source: 'all' });
  setJiraConfig(config);
  return true;
}
