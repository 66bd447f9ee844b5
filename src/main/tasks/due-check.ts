import type { ToPage } from '../../shared/bridge/index.ts';
import { SELF_CHAT_ID } from '../../shared/messages/chats.ts';
import type { PublicIdentity } from '../../shared/people.ts';
import type { JiraRefresh } from '../jira/refresh.ts';
import type { Translate } from '../shell/localizer.ts';
import type { Notices } from '../shell/notices.ts';
import type { Flags } from '../shell/notify-settings.ts';
import type { Store } from '../store/store.ts';
import { collectDue } from './due.ts';

/** Announces work that is about to fall due or has just done so. Runs every minute. */
export function checkDueTasks(deps: {
  store: Pick<Store, 'getTasks'>;
  jira: Pick<JiraRefresh, 'issues'>;
  getSelf: () => PublicIdentity;
  notices: Pick<Notices, 'raise' | 'settings' | 'welcome'>;
  flags: Flags;
  t: Translate;
  now: () => number;
  toPage: Pick<ToPage, 'onOpenChat' | 'onOpenTasks'>;
}) {
  const { store, jira, notices, flags, t, toPage } = deps;
  // Nothing is marked meanwhile, so what is still due when the quiet hours end is announced then.
  if (!notices.welcome()) return;
  const me = deps.getSelf().deviceId;
  const due = collectDue(store.getTasks(), jira.issues(), me, deps.now(), key => flags.getFlag(key));
  for (const { id, flag, deadline, phase, title, quiet, chatId } of due) {
    flags.setFlag(flag, String(deadline));
    if (quiet) continue;
    notices.raise({
      title: t(phase === 'over' ? 'notify.taskOverdueTitle' : 'notify.taskSoonTitle'),
      body: notices.settings().hideContent ? t('notify.hiddenBody') : title,
      // What users note for themselves stands in no conversation.
      open: () => (chatId && chatId !== SELF_CHAT_ID ? toPage.onOpenChat(chatId) : toPage.onOpenTasks(id)),
    });
  }
}
