/**
 * Fields for days and times. People type them as they like: once the field is left, or Enter is pressed, it shows what was
 * understood.
 */
import { timeText } from '../../shared/clock.ts';
import { type Html, html } from './html.ts';
import { icon } from './icons.ts';
import { isLeft } from './layers.ts';
import {
  type Asked,
  addDays,
  dateText,
  hourIn,
  isoDay,
  momentOf,
  momentText,
  namesDay,
  readMoment,
} from './moment.ts';
import { on, whenQuiet } from './on.ts';
import { t } from './texts.ts';
import { appToast } from './toast.ts';
import './moment-field.css';

const KINDS: Record<Asked['kind'], { example: string; hint?: string; textOf: (at: number) => string }> = {
  moment: { example: '25/12 17:00', textOf: momentText },
  day: { example: '25/12', textOf: dateText },
  time: { example: '17:00', hint: '--:--', textOf: at => timeText(new Date(at)) },
};

const inputHtml = (
  attributes: Html,
  value: string | undefined,
  { kind, usual, isOver, isAhead }: Asked,
): Html => html`
  <input class="input" data-asked="${kind}" ${usual && html`data-usual="${usual}"`} ${isOver && html`data-over`} ${isAhead && html`data-ahead`}
    ${attributes} value="${value}" placeholder="${KINDS[kind].hint ?? t('moment.example', { text: KINDS[kind].example })}" autocomplete="off" spellcheck="false">`;

/** From 0 to 24 o'clock, as every time of the interface. */
export const timeField = (attributes: Html, value: string | undefined): Html =>
  inputHtml(attributes, value, { kind: 'time' });

/** Its value is a `momentText`, or a `dateText` where only the day is asked for. */
export const momentField = (attributes: Html, value: string, asked: Asked = { kind: 'moment' }): Html => html`
  <span class="moment-field">${inputHtml(attributes, value, asked)}
    <span class="icon-button small" data-pick-day title="${t('moment.pick')}" aria-hidden="true">${icon('calendar', 16)}</span>
    <input type="date" tabindex="-1" aria-hidden="true"></span>`;

/** Fills a field as though the user had typed it. Whoever is in it and types on replaces it. */
export function enterText(field: HTMLInputElement, text: string) {
  field.value = text;
  if (field === document.activeElement) field.select();
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

const kindOf = (field: HTMLElement) => KINDS[field.dataset.asked as Asked['kind']];
const partOf = (field: HTMLElement, selector: string) =>
  field.parentElement!.querySelector<HTMLInputElement>(selector)!;

interface Understood {
  text: string;
  /** Only an hour was typed, and the day was found for it. */
  isDayFound?: boolean;
}
/** What each field held when it was last understood. Whoever types only a day or an hour takes the rest from there. */
const understood = new WeakMap<HTMLInputElement, Understood>();
/** The field that the user is in, and may be typing. */
let current: HTMLInputElement | undefined;

/** The time that a field holds, or held before something unclear was typed. */
export const lastMoment = (field: HTMLInputElement): number | null | undefined =>
  momentOf(field.value) === null ? momentOf(understood.get(field)?.text ?? '') : momentOf(field.value);

/** What to type in place of what nobody can tell. */
export const unclearText = (field: HTMLInputElement, text = field.value): string =>
  t('moment.unclear', { text, example: kindOf(field).example });

/** As long as a click on "Cancel" takes. */
const CANCEL_MS = 300;
const tellUnclear = whenQuiet((field: HTMLInputElement, text: string) => {
  // Elsewhere than in a question, what was typed would be lost without a word.
  const isCancelled =
    !field.isConnected && field.closest('.dialog')?.querySelector('.dialog-actions > .solid');
  if (!isCancelled) appToast(unclearText(field, text));
}, CANCEL_MS);

function understand(field: HTMLInputElement) {
  const { usual, over, ahead } = field.dataset;
  const asked: Asked = {
    kind: field.dataset.asked as Asked['kind'],
    usual,
    isOver: over !== undefined,
    isAhead: ahead !== undefined,
  };
  const held = understood.get(field);
  // An hour that has passed means tomorrow; whoever then corrects it hasn't asked for tomorrow.
  const isFree = !held?.text || held.isDayFound || (asked.isAhead && momentOf(held.text)! < Date.now());
  const isDayFound = isFree && !namesDay(field.value, asked);
  const at = readMoment(field.value, asked, isDayFound ? '' : held?.text);
  if (at === null) {
    field.ariaInvalid = 'true';
    return tellUnclear(field, field.value);
  }
  const text = at ? kindOf(field).textOf(at) : '';
  if (field.value !== held?.text) understood.set(field, { text, isDayFound });
  if (text !== field.value) enterText(field, text);
}

function moveDay(field: HTMLInputElement, days: number) {
  understand(field);
  const at = momentOf(field.value);
  if (at === null) return;
  enterText(field, kindOf(field).textOf(addDays(at, days)));
  understand(field);
}

/** The browser's own calendar, below the field. */
function openPicker(field: HTMLInputElement) {
  field.focus();
  understand(field);
  const picker = partOf(field, '[type="date"]');
  const at = momentOf(field.value);
  picker.defaultValue = picker.value = at ? isoDay(at) : ''; // picking the day that is chosen there tells nobody
  picker.showPicker();
}

/** By the second click of a double click the browser closes it without telling anybody. It may be opened only once. */
const DOUBLE_CLICK_MS = 250;
const openAfterClicks = whenQuiet((field: HTMLInputElement) => {
  if (field === document.activeElement) openPicker(field);
}, DOUBLE_CLICK_MS);

function takePicked(picker: HTMLInputElement) {
  const field = partOf(picker, '[data-asked]');
  picker.defaultValue = picker.value; // nothing of its own that could be lost
  // What has no day yet may have its hour.
  const hour = field.dataset.asked === 'moment' && momentOf(field.value) === null && hourIn(field.value);
  enterText(field, hour ? `${picker.value} ${hour}` : picker.value);
  understand(field);
}

const changed = (field: HTMLElement) => field.dispatchEvent(new Event('change', { bubbles: true }));

const KEYS: Record<string, (field: HTMLInputElement) => unknown> = {
  ArrowUp: field => moveDay(field, 1),
  // Yesterday is no day to begin with.
  ArrowDown: field => (field.value ? moveDay(field, -1) : openPicker(field)),
  'Alt ArrowDown': openPicker,
};

export function setUpMomentFields() {
  const first = { capture: true }; // before whoever reads the field
  /** What somebody was typing when something else came over it. */
  let unfinished: HTMLElement | undefined;
  on(
    document,
    'change',
    {
      '[data-asked]': (field, event) => {
        unfinished = field.closest('[inert]') ? field : undefined;
        if (unfinished) event.stopPropagation();
        else understand(field as HTMLInputElement);
      },
      '.moment-field > [type="date"]': picker => takePicked(picker as HTMLInputElement),
    },
    first,
  );
  on(
    document,
    'keydown',
    {
      '[data-asked]': (control, event) => {
        const field = control as HTMLInputElement;
        if (event.isComposing) return; // the keys are the input method's
        // It counts now, also where the key goes on to send a form.
        if (event.key === 'Enter') changed(field);
        const act = KEYS[event.altKey ? `Alt ${event.key}` : event.key];
        if (!act || field.dataset.asked === 'time') return;
        event.preventDefault();
        act(field);
      },
    },
    first,
  );

  /** The first click chooses all of it, so that whatever is typed takes its place. */
  let isFresh = false;
  on(document, 'focusin', {
    '[data-asked]': control => {
      const field = control as HTMLInputElement;
      // Something else than the user may have filled it in meanwhile.
      const isNew = current !== field && field.value !== understood.get(field)?.text;
      if (isNew && momentOf(field.value) !== null) understood.set(field, { text: field.value });
      current = field;
      isFresh = true;
    },
  });
  on(document, 'focusout', {
    '[data-asked]': field => {
      if (!isLeft(field)) return;
      current = undefined;
      if (field === unfinished) changed(field);
    },
  });
  on(document, 'input', {
    '[data-asked]': field => {
      isFresh = false;
      field.ariaInvalid = null;
    },
  });
  on(document, 'mousedown', {
    '[data-pick-day]': (_, event) => event.preventDefault(),
    '[data-asked]': field => {
      // Where all was chosen when it was left, the browser would end that after the click.
      if (field !== document.activeElement) getSelection()?.empty();
    },
  });
  on(document, 'click', {
    '[data-pick-day]': (sign, event) => {
      event.preventDefault(); // of the label around it
      const field = partOf(sign, '[data-asked]');
      field.focus();
      openAfterClicks(field);
    },
    '[data-asked]': control => {
      const field = control as HTMLInputElement;
      if (isFresh && field.selectionStart === field.selectionEnd) field.select();
      isFresh = false;
    },
  });
}
