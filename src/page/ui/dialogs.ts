import { type Html, html } from './html.ts';
import { icon } from './icons.ts';
import { on } from './on.ts';
import { render } from './render.ts';
import { t } from './texts.ts';

export interface DialogAction {
  text: string;
  /** "solid" for the main one, which stands last and gets the focus; "danger" for what can't be taken back. */
  look?: 'solid' | 'danger';
  /** The dialog closes afterwards, unless this answers false. */
  press?: () => unknown;
}

export interface DialogOptions {
  title: string;
  body?: Html;
  /** Buttons at the foot, the main one last. */
  actions?: DialogAction[];
  /** The element id of the layer that holds the dialog. */
  id?: string;
  /** Pixels; 420 unless the content needs more. */
  width?: number;
  /** What the dialog lies above. */
  layer?: Layer;
  /** A cross beside the title, for dialogs that have no button to leave. */
  cross?: boolean;
  /** False keeps the dialog open on Escape. */
  escape?: boolean;
  /** Runs once, however the dialog was closed. */
  closed?: () => void;
}

export interface Dialog {
  /** Listen here: it outlives redraws. */
  element: HTMLElement;
  /** What scrolls between title and buttons: `render(dialog.body, …)`. */
  body: HTMLElement;
  close: () => void;
}

const LAYERS = ['dialog', 'prompt', 'settings', 'settings-dialog', 'approval', 'incoming'] as const;
type Layer = (typeof LAYERS)[number];

const open: { veil: HTMLElement; layer: Layer }[] = [];
let titles = 0;

/** Only the topmost dialog is seen and reached; the one below comes back, as it was, when that closes. */
function arrange() {
  open.sort((a, b) => LAYERS.indexOf(a.layer) - LAYERS.indexOf(b.layer));
  const top = open.at(-1);
  for (const dialog of open) dialog.veil.inert = dialog !== top;
  document.getElementById('app')!.inert = !!top;
}

/** Shows a dialog over the window, keeps the focus inside and gives it back at the end. */
export function openDialog(options: DialogOptions): Dialog {
  const { actions = [], layer = 'dialog' } = options;
  const before = document.activeElement;
  const veil = document.createElement('div');
  veil.className = 'veil';
  veil.id = options.id ?? '';
  veil.style.zIndex = `var(--z-${layer})`;
  const titleId = `dialogTitle${++titles}`;
  const leave = t('modal.close');
  render(
    veil,
    html`<div class="dialog" role="dialog" aria-modal="true" aria-labelledby="${titleId}" tabindex="-1">
      <div class="dialog-head">
        <h2 id="${titleId}">${options.title}</h2>
        ${options.cross && html`<button class="icon-button" data-leave title="${leave}" aria-label="${leave}">${icon('x', 18)}</button>`}
      </div>
      <div class="dialog-body">${options.body}</div>
      ${
        actions.length > 0 &&
        html`<div class="dialog-actions">
          ${actions.map((action, i) => html`<button class="button ${action.look}" data-action="${i}">${action.text}</button>`)}
        </div>`
      }
    </div>`,
  );
  const element = veil.firstElementChild as HTMLElement;
  if (options.width) element.style.width = `${options.width}px`;

  const own = { veil, layer };
  function close() {
    const at = open.indexOf(own);
    if (at < 0) return;
    open.splice(at, 1);
    const hadFocus = document.activeElement === document.body || veil.contains(document.activeElement);
    veil.remove();
    arrange();
    if (hadFocus && before instanceof HTMLElement && before.isConnected) before.focus();
    options.closed?.();
  }

  let pressed = false;
  on(element, 'click', {
    '[data-leave]': close,
    '[data-action]': async button => {
      if (pressed) return; // its first press is still at work
      pressed = true;
      try {
        if ((await actions[Number(button.dataset.action)]?.press?.()) !== false) close();
      } finally {
        pressed = false;
      }
    },
  });
  element.addEventListener('keydown', event => {
    if (event.key === 'Tab') keepInside(element, event);
    if (event.key !== 'Escape' || event.isComposing) return;
    event.stopPropagation();
    if (options.escape !== false) close();
  });

  document.getElementById('overlays')!.append(veil);
  open.push(own);
  arrange();
  if (!veil.inert) focusFirst(element);
  return { element, body: element.querySelector<HTMLElement>('.dialog-body')!, close };
}

/** The field to fill in, else the main button, else the dialog itself. */
function focusFirst(dialog: HTMLElement) {
  const first =
    dialog.querySelector<HTMLElement>('[autofocus]') ??
    dialog.querySelector<HTMLElement>(
      '.dialog-body :is(input, textarea, select):not(:disabled, [type="checkbox"])',
    ) ??
    dialog.querySelector<HTMLElement>('.dialog-actions > :last-child') ??
    dialog;
  first.focus();
}

const REACHABLE = 'button, input, select, textarea, a[href], [tabindex]:not([tabindex="-1"])';

function keepInside(dialog: HTMLElement, event: KeyboardEvent) {
  const all = [...dialog.querySelectorAll<HTMLElement>(REACHABLE)].filter(
    element => !element.matches(':disabled') && element.checkVisibility({ visibilityProperty: true }),
  );
  const [from, to] = event.shiftKey ? [all[0], all.at(-1)] : [all.at(-1), all[0]];
  if (document.activeElement !== from && document.activeElement !== dialog) return;
  if (document.activeElement === dialog && !event.shiftKey) return;
  event.preventDefault();
  to?.focus();
}

/** Prompts and confirmations wait for each other: one is open at a time, and each gets its answer. */
let last: Promise<unknown> = Promise.resolve();
function inTurn<T>(ask: () => Promise<T>): Promise<T> {
  const answer = last.then(ask);
  last = answer;
  return answer;
}

export interface Question {
  title: string;
  desc?: string;
}

/** Asks for a line of text: trimmed, or null when it was left empty or cancelled. */
export const askModal = (
  question: Question & { placeholder?: string; value?: string },
): Promise<string | null> =>
  inTurn(
    () =>
      new Promise(settle => {
        let answer: string | null = null;
        const dialog = openDialog({
          id: 'modalOverlay',
          layer: 'prompt',
          title: question.title,
          body: html`
            ${question.desc && html`<p class="dialog-text">${question.desc}</p>`}
            <input class="input" id="modalInput" value="${question.value}" placeholder="${question.placeholder}" aria-label="${question.title}">
          `,
          actions: [{ text: t('modal.cancel') }, { text: t('modal.ok'), look: 'solid', press: take }],
          closed: () => settle(answer),
        });
        const field = dialog.body.querySelector('input')!;
        function take() {
          answer = field.value.trim() || null;
        }
        field.select();
        field.addEventListener('keydown', event => {
          if (event.key !== 'Enter' || event.isComposing) return; // Enter may only end a Vietnamese or Thai word
          take();
          dialog.close();
        });
      }),
  );

/**
 * Asks for a yes or no. Neither Enter nor Escape answers it, so that a key meant for what was there a moment before
 * decides nothing; the buttons answer to the space bar.
 */
export const confirmModal = (question: Question): Promise<boolean> =>
  inTurn(
    () =>
      new Promise(settle => {
        let answer = false;
        const dialog = openDialog({
          id: 'modalOverlay',
          layer: 'prompt',
          title: question.title,
          body: question.desc ? html`<p class="dialog-text">${question.desc}</p>` : undefined,
          actions: [
            { text: t('modal.cancel') },
            {
              text: t('modal.ok'),
              look: 'solid',
              press: () => {
                answer = true;
              },
            },
          ],
          escape: false,
          closed: () => settle(answer),
        });
        dialog.element.addEventListener('keydown', event => {
          if (event.key === 'Enter') event.preventDefault();
        });
      }),
  );
