/** The next events and the open tasks: what is to be done and who wants it, though nobody has said so in words. */
import { momentInWords } from '../../../shared/assistant.ts';
import { isText } from '../../../shared/fields.ts';
import { isLocalChat } from '../../../shared/messages/chats.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { isOpenTask } from '../../../shared/messages/tasks.ts';
import type { EventView, TaskView } from '../../../shared/messages/views.ts';
import type { Store } from '../../store/store.ts';
import { type AssistantFilter, matchesFilter, phraseOf } from './filter.ts';

export interface Plan {
  /** The event or task as it was shared. */
  message: StoredMessage;
  kind: 'event' | 'task';
  title: string;
  /** As the model reads it. */
  told: string;
}

const MOST = 8;

/** "Họp" is a meeting; "hợp đồng" is none. */
const ABOUT_PLANS =
  / (hop(?! (?:dong|tac|le|ly|phap|kim))|lich|hen|sap toi|han chot|han nop|(?:den|toi) han|giao viec|su kien|viec gi|viec nao|(?:can|phai) lam|cong viec|nhiem vu|deadlines?|meetings?|appointments?|events?|schedule|upcoming|tasks?|to do|todos?|assigned|rapat|tenggat|tugas|jadwal|acara|janji|reuniao|reunioes|prazos?|tarefas?|agenda|compromissos?) |ประชุม|กำหนดส่ง|มอบหมาย|งานที่|นัดหมาย|ปฏิทิน/;
export const asksForPlans = (question: string): boolean => ABOUT_PLANS.test(phraseOf(question));

/**
 * Those whose titles tell something, and all others if the question asks for any. People and time only say which come
 * first: "mai" is tomorrow, too.
 */
export function plansOf(
  store: Pick<Store, 'getEvents' | 'getTasks' | 'getById'>,
  filter: AssistantFilter,
  {
    tells,
    asksForAny,
    self,
    now,
    isHere,
  }: {
    tells: (title: string) => boolean;
    asksForAny: boolean;
    self: string;
    now: number;
    /** The AI runs on this computer. */
    isHere: boolean;
  },
): Plan[] {
  function best<P extends EventView | TaskView>(
    plans: P[],
    read: (
      plan: P,
      message: StoredMessage,
    ) => Pick<Plan, 'kind' | 'told'> & { isMeant: boolean; isMine?: boolean },
  ): Plan[] {
    return plans
      .flatMap(plan => {
        const message = store.getById(plan.msgId);
        const isTelling = tells(plan.title);
        const mayLeave = message && (isHere || !isLocalChat(message.peerId));
        if (!mayLeave || !(isTelling || asksForAny)) return [];
        const { isMeant, isMine, ...known } = read(plan, message);
        const rank = 4 * Number(isMeant) + 2 * Number(isTelling) + Number(!!isMine);
        return { message, title: plan.title, ...known, rank };
      })
      .sort((a, b) => b.rank - a.rank)
      .slice(0, MOST);
  }

  const today = new Date(now).setHours(0, 0, 0, 0); // who comes late asks where it is
  const events = store.getEvents().filter(({ at }) => at >= today);
  const tasks = store.getTasks().filter(isOpenTask);
  return [
    ...best(events, ({ title, at, place }, message) => ({
      kind: 'event',
      told: `Event on ${momentInWords(new Date(at))}: ${title}${isText(place) ? ` (${place})` : ''}`,
      isMeant: matchesFilter(message, { chatIds: filter.chatIds }),
    })),
    ...best(tasks, ({ title, deadline, assignee = '', assigneeName }, message) => {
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
}
