/** The question that waits for its answer: one at a time, whichever chat is open. */
import { LONGEST_QUESTION } from '../../../shared/assistant.ts';
import type { AssistantAnswer } from '../../../shared/bridge/assistant.ts';
import { composerText, giveBackText, takeText } from '../../chat/composer/writing.ts';
import { askConsent } from '../../content/consent.ts';
import { aiHasAnswered } from '../../shell/ai-readiness.ts';
import { API, activeChat, findChat, quietly } from '../../state.ts';
import { fmtCount } from '../../ui/format.ts';
import { signal } from '../../ui/signal.ts';
import { t, textOf } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { aiStatus } from '../settings/status.ts';
import { streamed } from '../streams.ts';

export interface Question {
  chatId: string;
  text: string;
  streamId: string;
  /** What has come of the answer so far. */
  written: string;
  /** The user is being asked whether text of documents may leave the office. */
  isHeld: boolean;
}

export const questions = {
  waiting: null as Question | null,
  /** What went wrong in a chat since its last answer, and the question to ask again. */
  failed: new Map<string, { text: string; error: string }>(),
};
export const questionsChanged = signal();

/** After the page has begun anew nobody knows at first whether a question is being answered. */
let isResumed = false;

const lastTextIn = (chatId: string) =>
  findChat(chatId)?.messages?.findLast(({ kind, deleted }) => kind === 'text' && !deleted);

/** It stands in its chat, and nothing has answered it yet. */
export function isOpen({ chatId, text }: Question): boolean {
  const last = lastTextIn(chatId);
  return !!last?.out && text === last.text;
}

/** Why a chat's last question has no answer; the program may have ended before it came. */
export function failureIn(chatId: string): { text: string; error: string } | undefined {
  const { waiting, failed } = questions;
  if (!isResumed || failed.has(chatId) || waiting?.chatId === chatId) return failed.get(chatId);
  const last = lastTextIn(chatId);
  return last?.out ? { text: last.text, error: 'ai.notAnswered' } : undefined;
}

const isFree = (): boolean => {
  const { look, text } = aiStatus();
  const obstacle = look === 'ok' ? questions.waiting && t('ai.busy') : t(text);
  if (obstacle) appToast(obstacle);
  return !obstacle;
};

/** Asks what is suggested, or what stands in the composer, which keeps what can't be answered now. */
export async function askAssistant(suggestion?: string) {
  const chat = activeChat();
  const text = suggestion ?? composerText().trim();
  if (!chat || !text || !isFree()) return;
  // Its end is mostly what is asked of the text before it.
  if (text.length > LONGEST_QUESTION)
    return appToast(
      t('ai.questionTooLong', { length: fmtCount(text.length), most: fmtCount(LONGEST_QUESTION) }),
    );
  if (!suggestion) takeText();
  await ask(chat.id, text, false);
}

export async function askAgain() {
  const chatId = activeChat()?.id ?? '';
  const failed = failureIn(chatId);
  if (failed && isFree()) await ask(chatId, failed.text, true);
}

export const stopAnswer = async (chatId: string) => {
  const { waiting } = questions;
  if (waiting?.chatId === chatId) await API.ai.assistantCancel(waiting.streamId);
};

/** Waits on for the answer to a question that was asked before the page began anew. */
export async function resumeQuestion() {
  const asked = await quietly(API.ai.assistantWaiting());
  isResumed = true;
  if (asked && !questions.waiting) {
    const { chatId, text, streamId } = asked;
    // The first pieces are gone, so the whole is shown when it is there.
    questions.waiting = { ...asked, written: '', isHeld: false };
    questionsChanged();
    const answer = await quietly(API.ai.assistantAnswer(streamId));
    questions.waiting = null;
    if (answer && !answer.ok && answer.error !== 'needDocConsent')
      questions.failed.set(chatId, { text, error: answer.error });
  }
  questionsChanged();
}

async function ask(chatId: string, text: string, isRepeated: boolean) {
  const question: Question = { chatId, text, streamId: '', written: '', isHeld: false };
  questions.waiting = question;
  questions.failed.delete(chatId);
  questionsChanged();
  const answer = await answerTo(question, isRepeated);
  questions.waiting = null;
  aiHasAnswered(answer);
  if (!answer.ok && isOpen(question)) questions.failed.set(chatId, { text, error: answer.error });
  else if (!answer.ok && findChat(chatId)) {
    giveBackText(chatId, text);
    appToast(textOf(answer.error));
  }
  questionsChanged();
}

async function answerTo(question: Question, isRepeated: boolean): Promise<AssistantAnswer> {
  const { chatId, text } = question;
  const answer = await put(question, streamId => API.ai.assistantAsk(streamId, text, chatId, isRepeated));
  if (answer.ok || answer.error !== 'needDocConsent') return answer;
  question.isHeld = true;
  questionsChanged();
  const files = (answer.docs ?? []).join(', ');
  const consent = await askConsent({ desc: t('ai.docConsent.descAsk', { files }), sources: true });
  question.isHeld = false;
  if (!consent) return { ...answer, error: 'ai.err.cancelled' };
  questionsChanged();
  return put(question, streamId => API.ai.assistantAsk(streamId, text, chatId, true, consent));
}

async function put(
  question: Question,
  send: (streamId: string) => Promise<AssistantAnswer>,
): Promise<AssistantAnswer> {
  question.written = '';
  const take = (piece: string) => {
    question.written += piece;
    questionsChanged();
  };
  const answer = await quietly(
    streamed(take, streamId => {
      question.streamId = streamId;
      return send(streamId);
    }),
  );
  return answer ?? { ok: false, error: 'ai.err.network' };
}
