/** The next events and the open tasks: what is to be done and who wants it, though nobody has said so in words. */
import { momentInWords } from '../../../shared/assistant.ts';
import { isLocalChat } from '../../../shared/messages/chats.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { isOpenTask } from '../../../shared/messages/tasks.ts';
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
  / (hop(?! (?:dong|tac|le|ly|phap|kim))|lich|hen|sap toi|han chot|han nop|den han|giao viec|viec gi|viec nao|cong viec|nhiem vu|deadlines?|meetings?|appointments?|events?|schedule|upcoming|tasks?|to do|todos?|assigned|rapat|tenggat|tugas|jadwal|acara|janji|reuniao|reunioes|prazos?|tarefas?|agenda|compromissos?) |ประชุม|กำหนดส่ง|มอบหมาย|งานที่|นัดหมาย|ปฏิทิน/;
export const asksForPlans = (question: string): boolean => ABOUT_PLANS.test(phraseOf(question));

/** Those of the people and the time in question come first, then the user's own. */
export function plansOf(
  store: Pick<Store, 'getEvents' | 'getTasks' | 'getById'>,
  filter: AssistantFilter,
  {
    self,
    now,
    isHere,
  }: {
    self: string;
    now: number;
    /** The AI runs on this computer. */
    isHere: boolean;
  },
): Plan[] {
  const { chatIds } = filter;
  function planOf(kind: Plan['kind'], msgId: string, title: string, told: string): Plan[] {
    const message = store.getById(msgId);
    const mayLeave = message && (isHere || !isLocalChat(message.peerId));
    return mayLeave && matchesFilter(message, { chatIds }) ? [{ message, kind, title, told }] : [];
  }
  const events = store
    .getEvents()
    .filter(({ at }) => at >= now)
    .flatMap(({ msgId, title, at }) =>
      planOf('event', msgId, title, `Event on ${momentInWords(new Date(at))}: ${title}`),
    )
    .slice(0, MOST);
  const tasks = store
    .getTasks()
    .filter(isOpenTask)
    .flatMap(({ msgId, title, deadline, assignee, assigneeName }) => {
      const whose = assignee === self ? ' for me' : assigneeName ? ` for ${assigneeName}` : '';
      const due = deadline ? `, due ${momentInWords(new Date(deadline))}` : '';
      const plans = planOf('task', msgId, title, `Open task${whose}${due}: ${title}`);
      return plans.map(plan => ({
        ...plan,
        isMine: assignee === self,
        isMeant: matchesFilter(plan.message, filter),
      }));
    })
    .sort((a, b) => Number(b.isMeant) - Number(a.isMeant) || Number(b.isMine) - Number(a.isMine))
    .slice(0, MOST);
  return [...events, ...tasks];
}
