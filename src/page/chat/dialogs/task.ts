import { fold, namedFirst } from '../../../shared/fold.ts';
import { type StoredMessage, TASK_PRIORITIES, type TaskPriority } from '../../../shared/messages/kinds.ts';
import { MAX_DESCRIPTION, MAX_TITLE } from '../../../shared/messages/tasks.ts';
import { codesOfNamesakes, nameApart, nameWithCode, othersIn, takesWork } from '../../people.ts';
import { API, type ChatRecord, findChat, state } from '../../state.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { type Html, html } from '../../ui/html.ts';
import { type Asked, momentOf, momentText } from '../../ui/moment.ts';
import { momentField } from '../../ui/moment-field.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { typed } from '../../ui/typed.ts';
import { priorityLabel } from '../cards/task.ts';
import { showSent } from '../sent.ts';
import { destination, missing } from './fields.ts';

export interface TaskPrefill {
  title?: string;
  at?: number;
  /** Chooses the first person whose name contains it. */
  assignee?: string;
  /** Where the user may choose the chat: the one that is chosen at first. Without it none is, since others read the task. */
  chatId?: string;
}

/** Who names only a day has until its evening. */
export const TASK_DUE: Asked = { kind: 'moment', usual: '18:00', isAhead: true };

const option = (value: string, text: string, chosen = false): Html =>
  html`<option value="${value}" ${chosen && html`selected`}>${text}</option>`;

/** Who can be given a task of a chat: first the user, then the others in it. By their letters, "Ana" isn't Ana Clara. */
export function assigneesOf(chat: ChatRecord | undefined): { id: string; name: string }[] {
  const { me } = state;
  const self = me
    ? { id: me.deviceId, name: t('task.meOption', { name: me.name }) }
    : { id: 'me', name: t('task.meDefault') };
  if (chat?.kind === 'group') {
    const codes = codesOfNamesakes();
    const others = othersIn(chat).map(({ deviceId: id, name }) => ({
      id,
      name: nameWithCode({ id, name }, codes),
    }));
    return [self, ...others.sort((a, b) => a.name.localeCompare(b.name, 'vi'))];
  }
  return chat?.kind === 'person' ? [self, { id: chat.id, name: nameApart(chat) }] : [self];
}

/**
 * Whether a title names somebody, as "Slamet dọn kho" does: by the first or the last word of their name, with its capital
 * if they write any, since "mai" is also tomorrow, and "Thanh toán" isn't for "Lan Kế toán". Thai has no spaces between words.
 */
function isNamedIn(title: string, name: string): boolean {
  const words = name.match(/[\p{L}\p{M}]+/gu) ?? [];
  const inWord = String.raw`[\p{Script=Latin}\p{M}]`;
  const capital = /\p{Lu}/u.test(name) ? String.raw`(?!\p{Ll})` : '';
  return [words[0], words.at(-1)].some(
    word => word && new RegExp(`(?<!${inWord})${capital}${word}(?!${inWord})`, 'u').test(title),
  );
}

/**
 * Makes a task for the open chat, or for the given one; with null the user chooses the chat. `created` hears of the new
 * task.
 */
export function openTaskModal(
  prefill: TaskPrefill = {},
  chatId: string | null | undefined = state.activeId,
  created?: (task: StoredMessage, chatId: string) => void,
) {
  const choices = state.chats.filter(takesWork);
  if (!chatId && !choices.length) return appToast(t('taskhub.noChatToCreate'));
  const codes = codesOfNamesakes();
  const sorted = choices.toSorted((a, b) => a.name.localeCompare(b.name, 'vi'));
  const title = t('task.titlePlaceholder');
  const description = t('task.descPlaceholder');

  const { body } = openDialog({
    title: t('task.modalTitle'),
    body: html`
      <input class="input" name="title" maxlength="${MAX_TITLE}" value="${prefill.title}" placeholder="${title}" aria-label="${title}">
      ${
        !chatId &&
        html`<label class="field">${t('task.projectChat')}
          <select class="input" name="chat"><option value="" hidden>${t('task.chooseChat')}</option>${sorted.map(
            chat => option(chat.id, nameWithCode(chat, codes), chat.id === prefill.chatId),
          )}</select></label>`
      }
      <textarea class="input" name="description" rows="3" maxlength="${MAX_DESCRIPTION}" placeholder="${description}" aria-label="${description}"></textarea>
      <div class="field-pair">
        <label class="field">${t('task.assignTo')}<select class="input" name="assignee"></select></label>
        <label class="field">${t('task.priorityLabel')}
          <select class="input" name="priority">${TASK_PRIORITIES.map(one =>
            option(one, priorityLabel(one), one === 'normal'),
          )}</select></label>
      </div>
      <label class="field">${t('task.deadlineOptional')}
        ${momentField(html`name="deadline"`, momentText(prefill.at), TASK_DUE)}</label>
      ${destination(findChat(chatId))}
    `,
    actions: [{ text: t('task.cancel') }, { text: t('task.create'), look: 'solid', press: create }],
  });
  const field = <E extends HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement = HTMLInputElement>(
    name: string,
  ) => body.querySelector<E>(`[name="${name}"]`)!;
  const target = () => chatId ?? field<HTMLSelectElement>('chat').value;

  const wanted = prefill.assignee?.trim() ?? '';
  /** Whom the user has chosen: in another chat the same person, and not whoever stands in the same line there. */
  let picked = '';
  const drawAssignees = () => {
    const chat = findChat(target());
    const people = assigneesOf(chat);
    // Whoever writes a task down in a colleague's chat means it for them, unless it names the user. One that was found in a text may
    // be anybody's, and so may those of a group.
    const isForPeer =
      chat?.kind === 'person' &&
      chat.id === (chatId ?? prefill.chatId) &&
      !prefill.title &&
      !wanted &&
      !isNamedIn(typed(field('title')), state.me?.name ?? '');
    const usual = isForPeer ? people[1] : chat && people.length === 1 ? people[0] : undefined;
    const named = wanted ? people.filter(({ name }) => fold(name).includes(fold(wanted))) : [];
    const assignee = people.find(({ id }) => id === picked) ?? namedFirst(named, wanted)[0] ?? usual;
    render(
      field('assignee'),
      html`${!assignee && html`<option value="" hidden>${t('task.chooseAssignee')}</option>`}${people.map(({ id, name }) => option(id, name))}`,
    );
    field('assignee').value = assignee?.id ?? '';
    field('assignee').ariaInvalid = null;
  };
  drawAssignees();
  field('assignee').addEventListener('change', () => {
    picked = field('assignee').value;
  });
  if (!chatId) field('chat').addEventListener('change', drawAssignees);
  field('title').addEventListener('input', drawAssignees);

  async function create() {
    const taskTitle = typed(field('title')).trim();
    if (!taskTitle) return missing(field('title'));
    const deadline = momentOf(field('deadline').value);
    if (deadline === null) return missing(field('deadline')); // first, for the user is being told of it
    if (!target()) return missing(field('chat'));
    if (!field('assignee').value) return missing(field('assignee'));
    const asked = API.createTask(target(), {
      title: taskTitle,
      assigneeId: field('assignee').value,
      deadline,
      description: typed(field('description')).trim() || undefined,
      priority: field('priority').value as TaskPriority,
    });
    if (!(await showSent(asked))) return false;
    created?.((await asked)!, target());
    return true;
  }
}
