import { SELF_CHAT_ID } from '../../../shared/messages/chats.ts';
import type { JiraRefresh } from '../../jira/refresh.ts';
import type { Store } from '../../store/store.ts';
import { collectDue } from './due.ts';
import type { Announcer } from './notices.ts';

/** More are told together: a sprint ends for all its issues at once. */
const MOST_ALONE = 3;
const TITLES = { soon: 'notify.taskSoonTitle', over: 'notify.taskOverdueTitle' } as const;

/** Announces work that is about to fall due or has just done so. Runs every minute. */
export function checkDueTasks(
  deps: Announcer & {
    store: Pick<Store, 'getTasks'>;
    jira: Pick<JiraRefresh, 'issues'>;
  },
) {
  const { store, jira, notices, flags, t, toPage } = deps;
  // Nothing is marked meanwhile, so what is still due when the quiet hours end is announced then.
  if (!notices.welcome()) return;
  const me = deps.getSelf().deviceId;
  const due = collectDue(store.getTasks(), jira.issues(), me, deps.now(), key => flags.getFlag(key));
  for (const { flag, deadline } of due) flags.setFlag(flag, String(deadline));
  for (const phase of ['over', 'soon'] as const) {
    const items = due.filter(item => item.phase === phase && !item.quiet);
    for (const told of items.length > MOST_ALONE ? [items] : items.map(item => [item])) {
      const { id, chatId } = told[0]!;
      const isOne = told.length === 1;
      notices.raise({
        title: t(TITLES[phase]) + (isOne ? '' : ` (${told.length})`),
        body: told.map(({ title }) => title).join('\n'),
        isPrivate: true,
        // What users note for themselves stands in no conversation.
        open: () =>
          isOne && chatId && chatId !== SELF_CHAT_ID ? toPage.onOpenChat(chatId) : toPage.onOpenTasks(id),
      });
    }
  }
}
