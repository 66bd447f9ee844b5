/** What can be pressed under an answer. */
import type { AiSource } from '../../../shared/assistant.ts';
import { SELF_CHAT_ID } from '../../../shared/messages/chats.ts';
import { openDay } from '../../calendar/actions.ts';
import { allEventsCache } from '../../calendar/events.ts';
import { addBlock } from '../../chat/assistance.ts';
import { thenWrite } from '../../chat/composer/writing.ts';
import { openTaskModal } from '../../chat/dialogs/task.ts';
import { shelf } from '../../chat/files/documents.ts';
import { messageById } from '../../chat/log.ts';
import { openChatAtMessage } from '../../chat/open.ts';
import { locLabel } from '../../content/locations.ts';
import { panels } from '../../documents/panels.ts';
import { setRail } from '../../shell/modes.ts';
import { API, activeChat, findChat, quietly } from '../../state.ts';
import { allTasksCache } from '../../tasks/all-tasks.ts';
import { openTasks } from '../../tasks/visit.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { messageAt } from '../below-message.ts';
import { openAiConfig } from '../settings/dialog.ts';
import { belowAnswer } from './below-answer.ts';
import { taskTitleFromAnswer } from './task-title.ts';

export function setUpAnswers(timeline: HTMLElement) {
  addBlock('sources', belowAnswer);
  on(timeline, 'click', {
    '[data-source]': chip => {
      const source = messageAt(chip)?.aiSources?.[Number(chip.dataset.source)];
      if (source) void openSource(source);
    },
    '[data-answer="index"]': async () => {
      if (await setRail('files')) panels.content?.openSettings();
    },
    '[data-answer="settings"]': () => openAiConfig(),
    '[data-answer="task"]': thenWrite(button => {
      const answer = messageAt(button);
      if (answer) openTaskModal({ title: taskTitleFromAnswer(answer.text) });
    }),
  });
}

const openSource = (source: AiSource) => (source.doc ? openAiDocSource(source.doc) : jumpToAiSource(source));

async function jumpToAiSource({ peerId, msgId, plan }: AiSource) {
  if (peerId === SELF_CHAT_ID) return openOwn(msgId, plan);
  await openChatAtMessage(peerId, msgId);
  const chat = findChat(peerId);
  // A chat that isn't open now: the user has stayed at an unsaved document.
  if (!chat || (chat === activeChat() && !messageById(chat, msgId))) appToast(t('ai.messageGone'));
}

/** The user's own events and tasks stand in no conversation; an issue of Jira has the id that it has among the tasks. */
async function openOwn(id: string, plan: AiSource['plan']) {
  const isCited = ({ msgId }: { msgId: string }) => msgId === id;
  if (plan === 'event') await openDay(allEventsCache.find(isCited)?.at ?? Date.now());
  else await openTasks(allTasksCache.find(isCited)?.taskId ?? id);
}

async function openAiDocSource({ path, name, loc }: NonNullable<AiSource['doc']>) {
  if (!(await quietly(API.fm.locate(path)))) return appToast(t('ai.docGone', { name }));
  const place = locLabel(loc);
  if ((await shelf.show!(path, loc)) && place) appToast(`${name} · ${place}`);
}
