import { type Html, html } from './html.ts';
import { type Layer, type LayerOptions, openLayer } from './layers.ts';
import { on } from './on.ts';
import { signal } from './signal.ts';
import { t } from './texts.ts';
import { isWritten, typed } from './typed.ts';

export interface DialogAction {
  text: string;
  /** "solid" for the main one, which stands last and gets the focus; "danger" for what can't be taken back. */
  look?: 'solid' | 'danger';
  /** The dialog closes afterwards, unless this answers false. */
  press?: () => unknown;
}

interface DialogOptions extends LayerOptions {
  title: string;
  body?: Html;
  /** Buttons at the foot, the main one last. */
  actions?: DialogAction[];
  /** Stands beside the buttons. */
  foot?: Html;
  /** Pixels; 420 unless the content needs more. */
  width?: number;
}

export interface Dialog extends Layer {
  /** What scrolls between title and buttons: `render(dialog.body, …)`. */
  body: HTMLElement;
}

let titles = 0;

/** Open dialogs whose input is gone with them, and what closes them. One with a `mayLeave` of its own keeps what matters. */
const forms = new Map<HTMLElement, () => void>();
/** Something was entered in one of them, or one is closed. */
export const formsChanged = signal();
export const holdsForm = (): boolean => [...forms.keys()].some(holdsInput);

/** For the end of the page: asks about each form as Escape does, the topmost first. */
export async function mayDropForms(): Promise<boolean> {
  for (const [element, close] of [...forms].reverse()) {
    if (!holdsInput(element)) continue;
    if (!(await mayDropInput(element))) return false;
    close();
  }
  return true;
}

/**
 * What a key closes loses no input unasked; a click on "Cancel" means it, unless the dialog has a `mayLeave` of its own.
 * Where there is nothing to cancel, each change has counted at once.
 */
export function openDialog(options: DialogOptions): Dialog {
  const { actions = [] } = options;
  const titleId = `dialogTitle${++titles}`;
  const isForm = actions.length > 1 && actions.at(-1)!.look === 'solid';
  const { element, close, leave } = openLayer(
    html`<div class="dialog" role="dialog" aria-modal="true" aria-labelledby="${titleId}" tabindex="-1"
      style="width: ${options.width ?? 420}px">
      <h2 class="dialog-head" id="${titleId}">${options.title}</h2>
      <div class="dialog-body">${options.body}</div>
      ${
        actions.length > 0 &&
        html`<div class="dialog-actions">${options.foot}${actions.map(
          (action, i) =>
            html`<button class="button ${action.look}" data-action="${i}">${action.text}</button>`,
        )}</div>`
      }
    </div>`,
    {
      ...(isForm && { mayLeave: () => !pressed && mayDropInput(element) }),
      ...options,
      closed() {
        if (forms.delete(element)) formsChanged();
        options.closed?.();
      },
    },
  );
  if (isForm && !options.mayLeave) forms.set(element, close);
  element.addEventListener('input', () => formsChanged());

  let pressed = false;
  on(element, 'click', {
    '[data-action]': async (button, { detail: clicks }) => {
      const { press } = actions[Number(button.dataset.action)]!;
      // Nobody has to wait for what they no longer want. A key may have been meant for the main button.
      if (!press) return (clicks && !options.mayLeave) || pressed ? close() : leave();
      if (pressed) return; // the first press is still at work
      pressed = true;
      try {
        if ((await press()) !== false) close();
      } finally {
        pressed = false;
      }
    },
  });
  on(element, 'keydown', {
    // In a line of text Enter presses the main button; while a word is being composed, it only ends the word.
    'input:not([type="checkbox"], [type="radio"])': (_, event) => {
      if (event.key !== 'Enter' || event.isComposing) return;
      event.preventDefault(); // it would go on to press the button that gets the focus back
      element.querySelector<HTMLElement>('.dialog-actions > .solid')?.click();
    },
    // In a list of people it chooses. Who has just clicked on a name, and means all of it, loses nobody.
    'fieldset [type="checkbox"]:not(:checked)': (box, event) => event.key === 'Enter' && box.click(),
  });
  return { element, body: element.querySelector<HTMLElement>('.dialog-body')!, close, leave };
}

/** Something was typed there, or more than one thing was ticked. */
function holdsInput(dialog: HTMLElement): boolean {
  const fields = [...dialog.querySelectorAll<HTMLInputElement>(':is(input, textarea):read-write')];
  const boxes = [...dialog.querySelectorAll<HTMLInputElement>('[type="checkbox"]')];
  return (
    fields.some(({ value, defaultValue }) => value !== defaultValue) ||
    boxes.filter(({ checked, defaultChecked }) => checked !== defaultChecked).length > 1
  );
}

/** Asks whether that may be lost. */
export async function mayDropInput(dialog: HTMLElement): Promise<boolean> {
  const question = { title: t('modal.dropInput'), act: t('modal.drop'), keep: t('modal.goOn') };
  return !holdsInput(dialog) || confirmModal({ ...question, destroys: true });
}

/** Until then, nobody has read what came by itself. */
const UNREAD_MS = 600;
/** So soon after a press has ended the next one counts. */
const RELEASE_MS = 50;

/**
 * For questions that come by themselves: a click that was meant for what stood there until now, or the second one of
 * two, must answer nothing. Whoever goes on typing hasn't seen the question yet, and the time begins anew. It also does
 * when the answered function is called.
 */
export function pressableSoon(buttons: Iterable<HTMLButtonElement>): () => void {
  const all = [...buttons];
  let timer: ReturnType<typeof setTimeout> | undefined;
  function allowIn(ms: number) {
    clearTimeout(timer);
    timer = setTimeout(allow, ms);
  }
  function bar() {
    allowIn(UNREAD_MS);
    addEventListener('keydown', bar, true);
    for (const button of all) button.disabled = true;
  }
  function allow() {
    // A press counts where it is released, and this one is from before.
    if (document.querySelector(':active')) return allowIn(RELEASE_MS);
    removeEventListener('keydown', bar, true);
    for (const button of all) button.disabled = false;
  }
  bar();
  return bar;
}

interface Choice<T> extends Pick<DialogAction, 'text' | 'look'> {
  /** Asked when the button is pressed; undefined keeps the question open. One without it leaves the question. */
  answer?: (body: HTMLElement) => T | undefined;
}

/** A question that buttons answer. However else the dialog is closed, the answer is null. */
export const askDialog = <T>(
  options: Omit<DialogOptions, 'actions' | 'closed'>,
  choices: Choice<T>[],
  opened?: (dialog: Dialog) => void,
): Promise<T | null> =>
  new Promise(settle => {
    let given: T | null = null;
    const actions = choices.map(({ answer, ...button }) => ({
      ...button,
      press:
        answer &&
        (() => {
          const answered = answer(dialog.body);
          if (answered === undefined) return false;
          given = answered;
          return true;
        }),
    }));
    const dialog = openDialog({ ...options, actions, closed: () => settle(given) });
    opened?.(dialog);
  });

/** Prompts and confirmations wait for each other: one is open at a time, and each gets its answer. */
let last: Promise<unknown> = Promise.resolve();
function askInTurn<T>(...[options, ...rest]: Parameters<typeof askDialog<T>>): Promise<T | null> {
  const answer = last.then(() => askDialog({ id: 'modalOverlay', ...options }, ...rest));
  last = answer.catch(() => null);
  return answer;
}

interface Notice {
  title: string;
  desc?: string;
}
interface Question extends Notice {
  /** What the main button does, in its own words: "Leave group" rather than "OK". */
  act: string;
}

/** Asks for a line of text: trimmed, or null when it was cancelled, or left empty where that is no answer. */
export const askModal = (
  question: Question & {
    placeholder?: string;
    value?: string;
    mayBeEmpty?: boolean;
    maxLength?: number;
    /** The value was refused, and the description says why. */
    invalid?: boolean;
  },
): Promise<string | null> =>
  askInTurn(
    {
      title: question.title,
      body: html`
        ${question.desc && html`<p class="dialog-text" id="modalDesc">${question.desc}</p>`}
        <input class="input" id="modalInput" value="${question.value}" placeholder="${question.placeholder}"
          ${question.maxLength && html`maxlength="${question.maxLength}"`}
          aria-label="${question.title}" aria-describedby="modalDesc" aria-invalid="${String(!!question.invalid)}">
      `,
      mayLeave: () => true, // a line is soon typed again
    },
    [
      { text: t('modal.cancel') },
      {
        text: question.act,
        look: 'solid',
        answer: body => typed(body.querySelector('input')!).trim() || (question.mayBeEmpty ? '' : null),
      },
    ],
    ({ body }) => body.querySelector('input')!.select(),
  );

/**
 * Asks for a decision. Neither Enter nor Escape answers it, so that a key meant for what was there a moment before decides
 * nothing; the buttons answer to the space bar.
 */
export const decideModal = <T>({ title, desc }: Notice, choices: Choice<T>[]): Promise<T | null> =>
  askInTurn(
    {
      title,
      body: desc ? html`<p class="dialog-text">${desc}</p>` : undefined,
      escape: false,
      width: choices.length > 2 ? 540 : undefined, // so that three stand in one line
    },
    choices,
    ({ element }) => {
      element.querySelector<HTMLElement>('.dialog-actions > :has(+ .danger)')?.focus(); // it changes nothing
      element.addEventListener('keydown', event => {
        if (event.key === 'Enter') event.preventDefault();
        // Whoever types a text means another place, and the blank after its first word would press a button.
        if (isWritten(event) && event.key !== ' ') element.querySelector<HTMLElement>('.dialog')!.focus();
      });
    },
  );

/** Asks for a yes or no. */
export const confirmModal = async (
  question: Question & {
    destroys?: boolean;
    /** The other button, where "Cancel" could be taken for what is asked. */
    keep?: string;
  },
): Promise<boolean> =>
  !!(await decideModal(question, [
    { text: question.keep ?? t('modal.cancel') },
    { text: question.act, look: question.destroys ? 'danger' : 'solid', answer: () => true },
  ]));

/**
 * Says what must not be missed; settles once it is read. Whoever looks at the keys hasn't: what they write goes on in their
 * text, and Enter closes the notice only for those who have written nothing since.
 */
export const tellModal = ({ title, desc }: Notice): Promise<unknown> =>
  askInTurn(
    { title, body: html`<p class="dialog-text" tabindex="-1" autofocus>${desc}</p>`, unasked: true },
    [{ text: t('modal.ok'), look: 'solid' }],
    ({ element, close }) => {
      let isWriting = false;
      element.addEventListener('keydown', event => {
        isWriting ||= isWritten(event);
        if (event.key !== 'Enter' || isWriting) return;
        event.preventDefault(); // it would go on into the text
        close();
      });
    },
  );
