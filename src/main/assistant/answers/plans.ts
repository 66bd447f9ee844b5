/**
 * The next events, the open tasks and the user's issues: what is to be done and who wants it, though nobody has said so in
 * words.
 */
import { momentInWords } from '../../../shared/assistant.ts';
import { isText } from '../../../shared/fields.ts';
import type { JiraIssue } from '../../../shared/jira.ts';
import { isLocalChat, SELF_CHAT_ID } from '../../../shared/messages/chats.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { isOpenTask } from '../../../shared/messages/tasks.ts';
import type { EventView, TaskView } from '../../../shared/messages/views.ts';
import type { Store } from '../../store/store.ts';
import { type AssistantFilter, matchesFilter, phraseOf } from './filter.ts';

export interface Plan {
  /** The event or task as it was shared; an issue looks like a task of the user's own. */
  message: StoredMessage;
  kind: 'event' | 'task';
  title: string;
  /** As the model reads it. */
  told: string;
}

/**
 * Of a longer prompt the built-in model sees only the end. Where it also reads documents, so many lines are left for what is
 * to be done.
 */
export const LINES_BESIDE_DOCS = 16;
const MOST_EVENTS = 8;
const MOST_TASKS = 16;

/** "Họp" is a meeting; "hợp đồng" is none. */
const ABOUT_PLANS =
  / (hop(?! (?:dong|tac|le|ly|phap|kim))|lich|hen|sap toi|han chot|han nop|(?:den|toi) han|giao viec|su kien|viec gi|viec nao|(?:can|phai) lam|cong viec|nhiem vu|deadlines?|meetings?|appointments?|events?|schedule|upcoming|tasks?|to do|todos?|assigned|rapat|tenggat|tugas|jadwal|acara|janji|reuniao|reunioes|prazos?|tarefas?|agenda|compromissos?) |ประชุม|กำหนดส่ง|มอบหมาย|งานที่|นัดหมาย|ปฏิทิน/;
export const asksForPlans = (question: string): boolean => ABOUT_PLANS.test(phraseOf(question));

/** An issue stands in no chat, and is found among the user's own tasks. */
const issueAsMessage = ({ key, updated }: JiraIssue): StoredMessage =>
  ({
    id: `jira:${key}`,
    peerId: SELF_CHAT_ID,
    out: false,
    from: 'jira',
    senderName: 'Jira',
    ts: updated,
    kind: 'task',
    text: '',
  }) as StoredMessage;

/**
 * Those whose titles tell something, and all others if the question asks for any. People and time only say which come
 * first: "mai" is tomorrow, too. `more` tells how many are left out, `isWithheld` that some are only the user's own and stay
 * in the office.
 */
export function plansOf(
  store: Pick<Store, 'getEvents' | 'getTasks' | 'getById'>,
  filter: AssistantFilter,
  {
    tells,
    asksForAny,
    self,
    now,
    issues,
    leavesOffice,
    besideDocs,
  }: {
    tells: (title: string) => boolean;
    asksForAny: boolean;
    self: string;
    now: number;
    /** The user's in Jira. */
    issues: readonly JiraIssue[];
    /** The AI stands outside the office. */
    leavesOffice: boolean;
    /** The AI reads passages of documents, too. */
    besideDocs: boolean;
  },
): { plans: Plan[]; more: number; isWithheld: boolean } {
  let isWithheld = false;
  let more = 0;
  function best<P extends { title: string; message: StoredMessage | undefined }>(
    plans: P[],
    most: number,
    read: (
      plan: P,
      message: StoredMessage,
    ) => Pick<Plan, 'kind' | 'told'> & { isMeant: boolean; isMine?: boolean },
  ): Plan[] {
    const found = plans
      .flatMap(plan => {
        const { message } = plan;
        const isTelling = tells(plan.title);
        if (!message || !(isTelling || asksForAny)) return [];
        if (leavesOffice && isLocalChat(message.peerId)) {
          isWithheld = true;
          return [];
        }
        const { isMeant, isMine, ...known } = read(plan, message);
        const rank = 4 * Number(isMeant) + 2 * Number(isTelling) + Number(!!isMine);
        return { message, title: plan.title, ...known, rank };
      })
      .sort((a, b) => b.rank - a.rank);
    more += Math.max(found.length - most, 0);
    return found.slice(0, most);
  }

  const today = new Date(now).setHours(0, 0, 0, 0); // who comes late asks where it is
  const withMessage = <P extends EventView | TaskView>(plan: P) => ({
    ...plan,
    message: store.getById(plan.msgId),
  });
  const events = store
    .getEvents()
    .filter(({ at }) => at >= today)
    .map(withMessage);
  const tasks = [
    ...store.getTasks().filter(isOpenTask).map(withMessage),
    ...issues
      .filter(({ statusCat }) => statusCat !== 'done')
      .map(issue => ({
        title: `${issue.key} ${issue.summary}`,
        deadline: issue.due,
        assignee: self,
        assigneeName: undefined,
        message: issueAsMessage(issue),
      })),
  ];
  const mostTasks = besideDocs ? LINES_BESIDE_DOCS - MOST_EVENTS : MOST_TASKS;
  const plans = [
    ...best(events, MOST_EVENTS, ({ title, at, place }, message) => ({
      kind: 'event',
      told: `Event on ${momentInWords(new Date(at))}: ${title}${isText(place) ? ` (${place})` : ''}`,
      isMeant: matchesFilter(message, { chatIds: filter.chatIds }),
    })),
    ...best(tasks, mostTasks, ({ title, deadline, assignee = '', assigneeName }, message) => {
      const isMine = assignee === self;
      const whose = isMine ? ' for me' : assigneeName ? ` for ${assigneeName}` : '';
      const due = deadline ? `, due ${momentInWords(new Date(deadline))}` : '';
      return {
        kind: 'task',
        told: `Open task${whose}${due}: ${title}`,
        isMeant: matchesFilter(message, filter) || !!filter.chatIds?.includes(assignee),
        isMine,
      };
    }),
  ];
  return { plans, more, isWithheld };
}
