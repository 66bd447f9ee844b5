import { randomUUID } from 'node:crypto';
import { LONGEST_QUESTION, sourcesShown } from '../../../shared/assistant.ts';
import type { AiTurn, AssistantAnswer } from '../../../shared/bridge/assistant.ts';
import type { ToPage } from '../../../shared/bridge/index.ts';
import { cut } from '../../../shared/cut.ts';
import type { JiraIssue } from '../../../shared/jira.ts';
import { AI_ASSISTANT_PEER, isAiPeer, isLocalChat } from '../../../shared/messages/chats.ts';
import type { Message } from '../../../shared/messages/kinds.ts';
import type { DocIndex } from '../../content/index/doc-index.ts';
import type { Names } from '../../messages/names.ts';
import type { Translate } from '../../shell/localizer.ts';
import type { Store } from '../../store/store.ts';
import type { Ai } from '../client.ts';
import type { DocConsentRule } from '../doc-consent.ts';
import { failed } from '../failed.ts';
import { buildAssistantContext } from './context.ts';
import { withoutJoining } from './filter.ts';
import { assistantSystem } from './instructions.ts';

const MAX_CHAT_NAME = 40;
const TURNS = 6;
const TURN_CHARS = 1_200;
/** The built-in model and servers of the office have a longer limit of their own. */
const CLOUD_TIMEOUT_MS = 60_000;
const PASSAGES = 20;
const MAX_DOC_NAMES = 5;

type Text = Message<'text'>;

/** From a question in an assistant's chat to its stored answer. */
export function createQuestions(deps: {
  store: Store;
  ai: Ai;
  consent: DocConsentRule;
  index: () => Pick<DocIndex, 'status' | 'search'>;
  names: Names;
  /** The user's in Jira. */
  issues: () => readonly JiraIssue[];
  getSelf: () => { deviceId: string };
  wakeEmbedder: () => void;
  t: Translate;
  toPage: Pick<ToPage, 'ai' | 'onMessageNew' | 'onAiChatsChanged'>;
  now: () => number;
}) {
  const { store, ai, t, toPage } = deps;
  /** By stream id. */
  const running = new Map<
    string,
    { chatId: string; text: string; abort: AbortController; answered: Promise<AssistantAnswer> }
  >();

  function add(message: Pick<Text, 'peerId' | 'out' | 'text'> & Partial<Text>): Text {
    const stored: Text = { id: randomUUID(), ts: deps.now(), kind: 'text', state: 'read', ...message };
    store.addMessage(stored);
    return stored;
  }

  function addQuestion(chatId: string, text: string): Text {
    const question = add({ peerId: chatId, out: true, text });
    if (!store.aiChatHasName(chatId)) {
      store.renameAiChat(chatId, cut(text.replace(/\s+/g, ' '), MAX_CHAT_NAME));
      toPage.onAiChatsChanged(store.getAiChats());
    }
    toPage.onMessageNew(question);
    return question;
  }

  function addAnswer(
    chatId: string,
    text: string,
    extras: Pick<Text, 'aiSources' | 'aiHint' | 'aiPart'>,
  ): Text {
    const answer = add({ peerId: chatId, out: false, text, senderName: t('ai.assistantName'), ...extras });
    toPage.onMessageNew(answer);
    return answer;
  }

  async function answer(
    asked: Text,
    earlier: Text[],
    { streamId, signal, consent }: { streamId: string; signal: AbortSignal; consent: unknown },
  ): Promise<AssistantAnswer> {
    const { peerId: chatId, text: question } = asked;
    const refuse = (error: string) => ({ ok: false as const, error, userMsg: asked });
    /** Also when the user has emptied the chat. */
    const isOver = () => signal.aborted || !store.getById(asked.id);
    deps.wakeEmbedder();

    const maySend = deps.consent.given(consent);
    const context = await buildAssistantContext(
      {
        store,
        ai,
        self: deps.getSelf().deviceId,
        names: deps.names,
        issues: deps.issues(),
        docs: {
          enabled: deps.index().status().enabled,
          sendContent: maySend(),
          search: query => deps.index().search(query, { k: PASSAGES, withText: true }),
        },
      },
      question,
      { before: lastOf(earlier), signal, now: deps.now() },
    );
    if (!context || isOver()) return refuse('ai.err.cancelled');

    const { docsInPrompt, sources: aiSources, hint: aiHint, part: aiPart } = context;
    const docs = new Set(aiSources.flatMap(({ doc }) => doc?.name ?? []));
    // Asked only now, and again where text is in the prompt: the user may have chosen another AI meanwhile.
    if (docs.size && !maySend() && (docsInPrompt || consent !== 'sources'))
      return { ...refuse('needDocConsent'), docs: [...docs].slice(0, MAX_DOC_NAMES) };
    if (context.noAnswer) {
      const assistantMsg = addAnswer(chatId, t('ai.docNotFound'), { aiHint });
      return { ok: true, userMsg: asked, assistantMsg };
    }

    const sayable = earlier.filter(
      message =>
        (maySend() || !tellsOfDocuments(message)) && (!ai.leavesOffice() || !tellsOfOwnPlans(message)),
    );
    const said = await ai.chat({
      system: assistantSystem(new Date(deps.now()), docsInPrompt),
      messages: [...turnsOf(sayable), { role: 'user', content: context.userContent }],
      onToken: token => toPage.ai.onChatToken({ streamId, token }),
      signal,
      timeoutMs: ai.getMode() === 'cloud' ? CLOUD_TIMEOUT_MS : undefined,
    });
    if (isOver()) return refuse('ai.err.cancelled');
    if (!said.ok) return refuse(said.error);
    const text = said.text.trim();
    const end = said.isCut ? ' …' : '';
    const extras = {
      ...(aiSources.length && { aiSources }),
      ...(aiHint && { aiHint }),
      ...(aiPart && { aiPart }),
    };
    return { ok: true, userMsg: asked, assistantMsg: addAnswer(chatId, text + end, extras) };
  }

  return {
    async ask(
      streamId: unknown,
      question: unknown,
      chatId: unknown,
      retry?: unknown,
      consent?: unknown,
    ): Promise<AssistantAnswer> {
      const peerId = isAiPeer(chatId) ? String(chatId) : AI_ASSISTANT_PEER;
      const text = String(question ?? '').trim();
      if (!text || text.length > LONGEST_QUESTION) return failed('badResponse'); // the page has told the user
      if (ai.getMode() === 'off') return failed('off');

      const earlier = store.getMessages(peerId).filter(isSaid);
      const last = earlier.at(-1);
      const isAgain = retry === true && last?.out === true && last.text === text;
      const asked = isAgain ? earlier.pop()! : addQuestion(peerId, text);

      const id = String(streamId);
      const abort = new AbortController();
      const answered = answer(asked, earlier, { streamId: id, signal: abort.signal, consent });
      running.set(id, { chatId: peerId, text, abort, answered });
      try {
        return await answered;
      } finally {
        if (running.get(id)?.abort === abort) running.delete(id);
      }
    },

    /** For a page that has begun anew; it asks one question at a time. */
    waiting() {
      const [last] = [...running].slice(-1);
      return last ? { streamId: last[0], chatId: last[1].chatId, text: last[1].text } : null;
    },
    answer: async (streamId: unknown) => (await running.get(String(streamId))?.answered) ?? null,

    cancel: (streamId: unknown): void => running.get(String(streamId))?.abort.abort(),

    /** Nobody waits any more for what a chat asked, or all of them. */
    cancelAll(chatId?: string): void {
      for (const question of running.values())
        if (chatId === undefined || question.chatId === chatId) question.abort.abort();
    },
  };
}

const isSaid = (message: { kind: string; deleted?: boolean; text: string }): message is Text =>
  message.kind === 'text' && !message.deleted && !!message.text;

/** The last question that says what it is about, and what the last answer rests on. */
function lastOf(earlier: Text[]) {
  const question = earlier.findLast(({ out, text }) => out && withoutJoining(text) === text)?.text ?? '';
  const answer = earlier.at(-1);
  return { question, sources: answer && !answer.out ? sourcesShown(answer.aiSources, answer.text) : [] };
}

/** An answer that another AI gave when it was allowed to read them. */
const tellsOfDocuments = ({ aiSources, aiHint }: Text): boolean =>
  aiHint !== 'docsWithheld' && !!aiSources?.some(({ doc }) => doc);

/** The same of what is only the user's own, and stays in the office. */
const tellsOfOwnPlans = ({ aiSources }: Text): boolean =>
  !!aiSources?.some(({ peerId }) => isLocalChat(peerId));

/** Many models refuse a conversation whose sides don't take turns, so a question that never got its answer is left out. */
const turnsOf = (earlier: Text[]): AiTurn[] =>
  earlier
    .slice(-TURNS)
    .filter(({ out }, i, turns) => (out ? turns[i + 1]?.out === false : turns[i - 1]?.out === true))
    .map(({ out, text }) => ({ role: out ? 'user' : 'assistant', content: text.slice(0, TURN_CHARS) }));
