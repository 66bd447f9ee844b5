/** Search in the open chat, in the bar `#msgSearch`. */
import { type StoredMessage, traitsOf } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { soughtBy } from '../../../shared/messages/search.ts';
import { API, activeChat, answerOf, stateChanged } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { on, searchSoon } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { typed } from '../../ui/typed.ts';
import { focusComposer } from '../composer/writing.ts';
import { openNoteEditor } from '../notebook.ts';
import { wordsNow } from '../task-changes.ts';
import { isFoldedAway } from './format.ts';
import { findMessage, focusMessage } from './jump.ts';
import { showWhole } from './timeline.ts';
import './search-in-chat.css';

const WAIT_MS = 200;

/** Oldest first, like the messages; the newest is shown first. */
let hits: StoredMessage[] = [];
/**
 * Index into `hits`, or -1 while there are none. `hits[-1]` is undefined, so `showHit` then stops
 * after the count.
 */
let current = -1;

const bar = () => document.getElementById('msgSearch')!;
const field = () => document.getElementById('msgSearchInput') as HTMLInputElement;
const count = () => document.getElementById('msgSearchCount')!;

export function setUpMsgSearch() {
  const button = (id: string, sign: IconName, text: string) =>
    iconButton(sign, text, html`id="${id}" ${sign !== 'x' && html`data-steps`}`, { look: 'small', size: 18 });
  const hint = t('search.inChatPlaceholder');
  show(false);
  render(
    bar(),
    html`
      <label class="search-well">${icon('search', 16)}<input id="msgSearchInput" placeholder="${hint}" aria-label="${hint}"></label>
      <output class="meta" id="msgSearchCount"></output>
      <button class="button text small" id="msgSearchNotebook" hidden>${t('search.inNotebook')}</button>
      ${button('msgSearchPrev', 'chevron-up', t('search.prevTitle'))}
      ${button('msgSearchNext', 'chevron-down', t('search.nextTitle'))}
      ${button('msgSearchClose', 'x', t('search.closeTitle'))}
    `,
  );
  on(bar(), 'click', {
    '#msgSearchPrev': () => step(-1),
    '#msgSearchNext': () => step(1),
    '#msgSearchNotebook': () => openNoteEditor(activeChat()!, soughtBy(wanted())),
    '#msgSearchClose': leave,
  });
  field().addEventListener('input', runMsgSearch);
  // The notebook may be read later than the words were found nowhere.
  stateChanged.on(() => {
    if (count().textContent) showCount();
  });
  bar().addEventListener('keydown', event => {
    // Enter and Escape also confirm or cancel what an input method is composing; those presses
    // must not step or close.
    if (event.isComposing) return;
    // Goes to the hit before, which is the older one. On a button, Enter already means a click.
    if (event.key === 'Enter' && event.target === field()) step(-1);
    if (event.key === 'Escape') leaveAtHit();
  });
}

/** The header's search button. */
export const toggleMsgSearch = () => (bar().hidden ? openMsgSearch() : leave());

export function openMsgSearch() {
  const wasHidden = bar().hidden;
  show(true);
  field().select();
  field().focus();
  // The field keeps its words while the bar is hidden, so they are sought anew in the chat that is
  // open now. In a bar already open, the place among the hits stays.
  if (wasHidden) runMsgSearch();
}

/**
 * Leaves `hits` and `current` alone: `leaveAtHit` reads them after this call.
 */
export function closeMsgSearch() {
  show(false);
  findOlder('');
}

function show(isOpen: boolean) {
  bar().hidden = !isOpen;
  document.getElementById('chatSearchBtn')!.ariaExpanded = String(isOpen);
}

function leave() {
  closeMsgSearch();
  focusComposer();
}

/** Whoever searches by keys goes on at what was found. */
function leaveAtHit() {
  closeMsgSearch();
  if (!focusMessage(hits[current])) focusComposer();
}

const wanted = () => typed(field()).trim();

/** The loaded messages at once, then the older ones. */
function runMsgSearch() {
  const query = wanted();
  const chat = activeChat();
  const words = soughtBy(query);
  // Tests the words as they read now, after later task changes, not the stored text. No words or
  // no chat gives an empty list.
  hits = (words && chat?.messages?.filter(one => !one.deleted && words.test(wordsNow(one)))) ?? [];
  current = hits.length - 1;
  const hasMore = !!query && !!chat?.hasMoreOlder;
  // With nothing found yet but older messages still to ask for, the display waits for `findOlder`,
  // so that "no results" isn't told too early.
  if (hits.length || !hasMore) showHit();
  findOlder(hasMore ? query : '');
}

const findOlder = searchSoon(async (query, isWanted) => {
  const chat = activeChat()!;
  const found = (await answerOf(API.searchMessages(query, chat.id))) ?? [];
  // The answer may come after the query was replaced; it must not touch `hits` then.
  if (!isWanted()) return;
  // The answer can also hold loaded messages, which would otherwise count twice.
  const known = new Set(chat.messages?.map(({ id }) => id));
  const older = found
    .filter(one => !known.has(one.id) && traitsOf(one).isDrawn)
    .sort((a, b) => placeTs(a) - placeTs(b));
  // Has to be read before `hits` grows.
  const isFirst = !hits.length;
  hits = [...older, ...hits];
  // Keeps the same message chosen: at 2 of three hits, four older ones make it 6, shown as 7/7.
  // From -1, four found lead to 3, the newest of them.
  current += older.length;
  if (isFirst) showHit();
  else showCount();
}, WAIT_MS);

/** Goes round at both ends. */
function step(delta: number) {
  if (!hits.length) return;
  // The length is added because `%` keeps the minus sign: with three hits, 0 - 1 + 3 gives 2, the
  // newest.
  current = (current + delta + hits.length) % hits.length;
  showHit();
}

function showHit() {
  showCount();
  const [chat, hit, words] = [activeChat(), hits[current], soughtBy(wanted())];
  if (!chat || !hit || !words) return;
  // Unfolded before the jump, as the place of the words is hidden until then.
  if (isFoldedAway(hit, words)) showWhole(chat.id, hit.id);
  void findMessage(chat, hit.id, words.placeIn(wordsNow(hit)));
}

function showCount() {
  const isInNotebook = !!soughtBy(wanted())?.test(activeChat()?.notebook?.text ?? '');
  document.getElementById('msgSearchNotebook')!.hidden = !isInNotebook;
  // Words that stand in the notebook are no failure: its button shows instead of the text.
  const nothing = wanted() && !isInNotebook ? t('search.noResults') : '';
  count().textContent = hits.length ? `${current + 1}/${hits.length}` : nothing;
}
