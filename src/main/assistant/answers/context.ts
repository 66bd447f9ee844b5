/** What the model gets to see of the user's messages and documents for one question, and what the answer may cite. */
import type { AiHint, AiSource, SummedUpPart } from '../../../shared/assistant.ts';
import type { DocSearchHit, DocSearchResult } from '../../../shared/bridge/content.ts';
import type { JiraIssue } from '../../../shared/jira.ts';
import { isLocalChat } from '../../../shared/messages/chats.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { DAY_MS } from '../../../shared/units.ts';
import { codesIn } from '../../content/search/question.ts';
import type { Names } from '../../messages/names.ts';
import type { Embeddings } from '../../store/embeddings.ts';
import type { Store } from '../../store/store.ts';
import type { Ai } from '../client.ts';
import {
  type AssistantFilter,
  hasFilter,
  looksLikeBrowse,
  matchesFilter,
  parseQuery,
  parseTimeRange,
  withoutJoining,
} from './filter.ts';
import {
  BROWSED,
  hasCodeOf,
  matchingMessages,
  messageLine,
  messageSource,
  newestOfWork,
  TOP_K,
  tellingMessages,
  withRecent,
} from './messages.ts';
import { matchNames } from './names.ts';
import {
  DOC_MAX,
  docContextLines,
  docSourceRef,
  looksLikeDocQuestion,
  quoted,
  selectDocHits,
  snippetOf,
} from './passages.ts';
import { asksForPlans, LINES_BESIDE_DOCS, plansOf } from './plans.ts';

/** Of each kind, when both messages and documents tell something. */
const DOC_MAX_MIXED = 3;
/** A shorter question may only make sense after the one before it. */
const FOLLOW_UP_CHARS = 80;
const WEEK_MS = 7 * DAY_MS;

interface AssistantDeps {
  store: Pick<
    Store,
    'getPeers' | 'getGroups' | 'recentTexts' | 'texts' | 'getEvents' | 'getTasks' | 'getById'
  > & { embeddings: Pick<Embeddings, 'load' | 'search'> };
  ai: Pick<Ai, 'embed' | 'leavesOffice'>;
  /** This device's id, by which others name the user. */
  self: string;
  names: Names;
  /** The user's in Jira. */
  issues: readonly JiraIssue[];
  docs: {
    /** The index of documents is on. */
    enabled: boolean;
    /** Their text may be given to the model. */
    sendContent: boolean;
    /** With whole passages. */
    search: (query: string) => Promise<DocSearchResult>;
  };
}

interface AssistantContext {
  /** The last turn of the conversation. */
  userContent: string;
  /** In the order of their numbers in it. */
  sources: AiSource[];
  docsInPrompt: boolean;
  /** Tells the user what the answer could not rest on. */
  hint?: AiHint;
  /** There was more to sum up. */
  part?: SummedUpPart;
  /** A question about documents that none of them answers. */
  noAnswer: boolean;
}

/** Null when the question was cancelled meanwhile. */
export async function buildAssistantContext(
  deps: AssistantDeps,
  question: string,
  {
    before = { question: '', sources: [] },
    signal,
    now = Date.now(),
  }: {
    /** In the same conversation, with what its answer rests on. */
    before?: { question: string; sources: AiSource[] };
    signal?: AbortSignal;
    now?: number;
  } = {},
): Promise<AssistantContext | null> {
  const { store, ai, self, names, issues, docs } = deps;
  const asked = read(question, store, now);
  const { filter, scope, hasSubject, asksForNews, asksForDocs, isAboutDocs } = asked;
  // Whoever says whom or what a question is about begins anew. "And Bình?" and any other short one may go on with the one
  // before it, so it is looked for in both ways. "And who replaces her?" finds nothing, and has what told of her.
  const topic = hasSubject ? withoutJoining(question) : question;
  const isNew = asksForNews || (hasSubject && topic === question);
  const whole = isNew ? topic : withTopicOf(before.question, topic);
  const goesOn = whole !== topic;
  const alone = await find(deps, topic, asked, now, signal);
  const further = goesOn ? await find(deps, whole, asked, now, signal) : alone;
  if (!alone || !further) return null;
  const kept = await findAgain(deps, goesOn && !alone.isSure ? before.sources : [], filter);
  if (signal?.aborted) return null;

  const matching = goesOn
    ? inTurns(alone.messages, further.messages, ({ id }) => id).slice(0, TOP_K)
    : alone.messages;
  const { messages, total = 0 } = withRecent(store, [...new Set([...matching, ...kept.messages])], {
    asksForNews,
    filter,
    names,
  });
  const passages = [further.passages, kept.passages]
    .reduce((all, more) => inTurns(all, more, hit => `${hit.fileId} ${hit.text}`), alone.passages)
    .slice(0, DOC_MAX);
  const part =
    total > messages.length ? { used: messages.length, total, from: placeTs(messages[0]!) } : undefined;
  const isMixed = messages.length > 0 && passages.length > 0;
  // What happened at some time, or will, is mostly told in messages, and a name must not be cut off.
  const isTold = asksForNews || filter.from !== undefined || hasSubject;
  const said = isMixed && !isTold ? messages.slice(0, DOC_MAX_MIXED) : messages;
  const docHits = isMixed ? passages.slice(0, DOC_MAX_MIXED) : passages;
  const docsInPrompt = docHits.length > 0 && docs.sendContent;
  const leavesOffice = ai.leavesOffice();
  const asksForAny = asksForPlans(question);
  const tells = (title: string) => [alone, further, kept].some(found => found.tells(title));
  const { plans, more, isWithheld } = plansOf(store, filter, {
    tells,
    asksForAny,
    self,
    now,
    issues,
    leavesOffice,
    besideDocs: docsInPrompt,
  });
  // "9:00 on Thursday, everybody" is a meeting that no calendar knows.
  const others = asksForAny && !asksForNews ? newestOfWork(store, filter.chatIds, now - WEEK_MS) : [];
  const room = docsInPrompt ? LINES_BESIDE_DOCS - plans.length : others.length;
  const hits = [...said, ...plans, ...others.filter(message => !said.includes(message)).slice(0, room)];
  const lines = [
    ...hits.map((hit, i) => messageLine(hit, i + 1, names)),
    ...(docsInPrompt
      ? docContextLines(docHits, [...new Set([question, whole])].join('\n')).map(
          (line, i) => `[${hits.length + i + 1}] ${line}`,
        )
      : []),
  ];
  function hint(): AiHint | undefined {
    if (docHits.length && !docsInPrompt) return 'docsWithheld'; // or they would count as read
    if (isWithheld && !isAboutDocs) return 'ownWithheld';
    if (alone!.isBlind && !hits.length && !docHits.length) return 'noSearch';
    if (!asksForDocs || docHits.length) return;
    if (!docs.enabled) return !hits.length || isAboutDocs ? 'docsOff' : undefined;
    return hits.length ? undefined : 'docsNotFound';
  }
  return {
    userContent: userContent(
      question,
      lines,
      scopeOf(lines.length ? scope : filter),
      { part, more },
      docs.enabled,
    ),
    sources: [
      ...hits.map(hit => messageSource(hit, names)),
      ...docHits.map(docSourceRef), // the user may open them also when the model may not read them
    ],
    docsInPrompt,
    hint: hint(),
    part,
    noAnswer: docs.enabled && !hits.length && !docHits.length && isAboutDocs,
  };
}

/** What a question asks for. */
function read(question: string, store: Pick<Store, 'getPeers' | 'getGroups'>, now: number) {
  const filter = parseQuery(question, entitiesOf(store), now);
  const asksForNews = hasFilter(filter) && looksLikeBrowse(question);
  const isAboutDocs = looksLikeDocQuestion(question);
  // Anybody may have written what is asked about somebody. Only news are looked for with the people themselves.
  const scope = asksForNews
    ? filter
    : { ...withWeekBefore(filter, now), chatIds: undefined, names: undefined };
  return {
    filter,
    scope,
    /** The question says whom or what it is about. */
    hasSubject: !!filter.chatIds || !!matchNames(question) || codesIn(question).length > 0,
    asksForNews,
    isAboutDocs,
    asksForDocs: !asksForNews || isAboutDocs,
  };
}

/** A short question may go on with the topic of the one before it. */
function withTopicOf(before: string, question: string): string {
  if (!before || question.length >= FOLLOW_UP_CHARS) return question;
  // "And contract 017?" doesn't ask for 016 as well.
  const topic = /\d/.test(question) ? before.replace(/\d+/g, ' ') : before;
  return `${topic.slice(0, 300)}\n${question}`;
}

/** The messages and passages that tell something of a text. Null when nobody wants them any more. */
async function find(
  { store, ai, names, docs }: AssistantDeps,
  text: string,
  { filter, scope, asksForDocs }: ReturnType<typeof read>,
  now: number,
  signal?: AbortSignal,
) {
  await store.embeddings.load();
  const embedded = await ai.embed([text], { signal });
  if (signal?.aborted) return null;
  const vector = embedded.ok ? embedded.vectors[0] : undefined;
  const alike = vector?.length
    ? matchingMessages(store.embeddings, vector, filter).filter(hasCodeOf(text))
    : [];
  const hasName = matchNames(text, filter.names);
  const topic = parseTimeRange(text, now)?.topic ?? text;
  const telling = await tellingMessages(store, topic, { filter: scope, names, hasName });
  const passages = docs.enabled && asksForDocs ? await passagesFor(docs, text) : [];
  if (signal?.aborted) return null;
  return {
    // Many AI servers write texts but make no vectors. Messages are found by their words alone then.
    isBlind: !vector?.length,
    /** Something says the same words. There is always some text that is a little alike. */
    isSure: telling.messages.length + passages.length > 0,
    messages: telling.hasName
      ? [...new Set([...telling.messages, ...alike])].slice(0, BROWSED)
      : inTurns(telling.messages, alike, ({ id }) => id).slice(0, TOP_K),
    tells: telling.tells,
    passages,
  };
}

/** What an earlier answer rests on, as it is now. */
async function findAgain({ store, ai, docs }: AssistantDeps, sources: AiSource[], filter: AssistantFilter) {
  const titles = new Set(sources.flatMap(({ plan, snippet }) => (plan ? snippet : [])));
  const passages: DocSearchHit[] = [];
  for (const { doc, snippet } of sources) {
    if (!doc || !docs.enabled || passages.length === DOC_MAX_MIXED) continue;
    const found = await passagesFor(docs, snippet);
    passages.push(...found.filter(({ fileId }) => fileId === doc.fileId).slice(0, 1));
  }
  return {
    messages: sources.flatMap(({ msgId, plan }) => {
      const message = plan ? undefined : store.getById(msgId);
      const isOpen = message && !message.deleted && !(ai.leavesOffice() && isLocalChat(message.peerId));
      return isOpen && matchesFilter(message, filter) ? message : [];
    }),
    tells: (title: string) => titles.has(snippetOf(title)),
    passages,
  };
}

/** What happens today was mostly told before: "tomorrow at 9". */
const withWeekBefore = (filter: AssistantFilter, now: number): AssistantFilter =>
  filter.from === undefined || filter.to! <= now
    ? filter
    : { ...filter, from: filter.from - WEEK_MS, timeLabel: undefined };

/** The first of each, then the second, and none twice. */
function inTurns<T>(a: readonly T[], b: readonly T[], keyOf: (one: T) => string): T[] {
  const all = Array.from({ length: Math.max(a.length, b.length) }, (_, i) => [a[i], b[i]]).flat();
  return [...new Map(all.flatMap(one => (one ? [[keyOf(one), one] as const] : []))).values()];
}

const entitiesOf = (store: Pick<Store, 'getPeers' | 'getGroups'>) => [
  ...store.getPeers().map(({ deviceId: id, name }) => ({ id, name })),
  ...store
    .getGroups()
    .filter(({ left }) => !left)
    .map(({ groupId: id, name }) => ({ id, name })),
];

async function passagesFor(docs: AssistantDeps['docs'], query: string): Promise<DocSearchHit[]> {
  try {
    const found = await docs.search(query);
    return found.ok ? selectDocHits(found.results) : [];
  } catch (error) {
    console.error('[ai] documents', (error as Error).message); // messages may still have the answer
    return [];
  }
}

const scopeOf = ({ timeLabel, names }: AssistantFilter): string =>
  [timeLabel, names?.map(name => quoted(name, 100)).join(', ')].filter(Boolean).join('; ');

function userContent(
  question: string,
  lines: string[],
  scope: string,
  { part, more }: { part: SummedUpPart | undefined; more: number },
  withDocs: boolean,
): string {
  if (lines.length) {
    const limits = [
      scope && `The question was limited to: ${scope}.`,
      part && `Of its ${part.total} messages you get the newest ${part.used}.`,
      more && `There are ${more} more events and tasks, which you don't get: say so.`,
    ].filter(Boolean);
    const limited = limits.length ? `(${limits.join(' ')})\n\n` : '';
    return `${limited}Context:\n${lines.join('\n\n')}\n\nQuestion: ${question}`;
  }
  const searched = withDocs ? 'messages or indexed documents' : 'messages';
  const limited = scope && ` for: ${scope}`;
  return `(No matching context found among the user's ${searched}${limited}.)\n\nQuestion: ${question}`;
}
