import { type Html, html } from '../ui/html.ts';
import { type IconName, icon, iconButton } from '../ui/icons.ts';
import { noteOpened } from '../ui/newest.ts';
import { on } from '../ui/on.ts';
import { append } from '../ui/render.ts';
import { ringAround } from '../ui/ring.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { isWritten } from '../ui/typed.ts';
import type { BannerAction, BannerKind, FormatCtx } from './contract.ts';

/** Where letters, blanks and Enter are meant for a text. */
const TEXT = 'input, textarea, [contenteditable]';

interface Question {
  banner: HTMLElement;
  answer: Promise<any>;
  end: (answer: any) => void;
}

/** Notices and questions between the toolbar and the document; newer ones stand below. */
export function createBanners(root: HTMLElement, area: HTMLElement) {
  /** By their texts. */
  const questions = new Map<string, Question>();
  const waiting = new Set<() => void>();
  // The Tab key leaves a text for the question that came up over it, but not yet for a button: a blank may follow.
  root.addEventListener('keydown', event => {
    const question = area.querySelector<HTMLElement>('[role="alertdialog"]');
    if (event.key !== 'Tab' || event.shiftKey || event.defaultPrevented || !question) return;
    if (!(event.target as Element).matches(TEXT)) return;
    event.preventDefault();
    question.focus({ preventScroll: true });
  });
  // Whoever answers with the mouse goes on writing where they were.
  on(area, 'mousedown', { button: (_, event) => event.preventDefault() });

  function post(kind: BannerKind, role: string, content: Html): HTMLElement {
    append(area, html`<div class="fv-banner" data-kind="${kind}" role="${role}">${content}</div>`);
    return area.lastElementChild as HTMLElement;
  }
  const text = (message: string, sub?: string) =>
    html`<div class="fv-banner-text">${message}${sub && html`<div class="fv-banner-sub">${sub}</div>`}</div>`;
  const sign = (kind: BannerKind) => icon(kind === 'error' ? 'circle-x' : 'info', 16);
  const cross = () => iconButton('x', t('fm.action.close'), html`data-close`, { look: 'small', size: 16 });

  const notice: FormatCtx['notice'] = (kind, message, ms = 0, actions = []) => {
    const banner = post(
      kind,
      kind === 'error' ? 'alert' : 'status',
      html`${sign(kind)}${text(message)}${actions.map(actionButton)}${cross()}`,
    );
    const close = () => {
      const hadFocus = banner.contains(document.activeElement);
      banner.remove();
      if (hadFocus) root.focus(); // or the next keys would be for the whole document
    };
    on(banner, 'click', {
      '[data-close]': close,
      '[data-action]': button => {
        close();
        actions[Number(button.dataset.action)]?.run();
      },
    });
    noteOpened(banner, close);
    if (ms) setTimeout(close, ms);
    return banner;
  };

  /** Whoever writes goes on writing, and presses nothing with the next blank. */
  function offer(banner: HTMLElement) {
    if (document.activeElement?.matches(TEXT)) return;
    const main = banner.querySelector<HTMLElement>('.solid') ?? banner.querySelector<HTMLElement>('button');
    main?.focus({ preventScroll: true });
  }

  /** Asked twice, a question is open once. Null when it was closed. */
  function ask<T extends string>(
    message: string,
    buttons: { value: T; label: string; primary?: boolean }[],
    sub?: string,
  ): Promise<T | null> {
    const open = questions.get(message);
    if (open) {
      offer(open.banner);
      ringAround(open.banner, 'inset');
      return open.answer;
    }
    let resolve: (answer: T | null) => void;
    const answer = new Promise<T | null>(settle => {
      resolve = settle;
    });
    const banner = post(
      'warn',
      'alertdialog',
      html`${sign('warn')}${text(message, sub)}${buttons.map(
        ({ label, primary }, i) =>
          html`<button class="button small ${primary && 'solid'}" data-answer="${i}">${label}</button>`,
      )}${cross()}`,
    );
    banner.tabIndex = -1;
    let before: EventTarget | null = null;
    banner.addEventListener('focusin', ({ relatedTarget }) => {
      if (!banner.contains(relatedTarget as Node | null)) before = relatedTarget;
    });
    banner.addEventListener('keydown', event => {
      if (event.key === 'Escape') {
        event.preventDefault(); // it means the question, and not the document with its edits
        end(null);
      }
      // What is typed while only the question itself has the focus was meant for the text.
      if ((isWritten(event) || event.key === 'Enter') && event.target === banner)
        (before as HTMLElement | null)?.focus({ preventScroll: true });
    });
    const end = (chosen: T | null) => {
      const hadFocus = banner.contains(document.activeElement);
      questions.delete(message);
      banner.remove();
      if (hadFocus && before instanceof HTMLElement) before.focus({ preventScroll: true });
      resolve(chosen);
    };
    on(banner, 'click', {
      '[data-close]': () => end(null),
      '[data-answer]': button => end(buttons[Number(button.dataset.answer)]!.value),
    });
    questions.set(message, { banner, answer, end });
    noteOpened(banner, () => end(null));
    for (const tell of waiting) tell();
    waiting.clear();
    offer(banner);
    return answer;
  }

  return {
    notice,
    ask,
    /** For a question that was answered elsewhere, if it's open here. */
    answer: (message: string, answer: string) => questions.get(message)?.end(answer),
    /** For whoever saves again, since nothing seems to happen; the Tab key leads on to the answers. */
    reachQuestion() {
      const question = area.querySelector<HTMLElement>('[role="alertdialog"]');
      if (!question) return;
      question.focus();
      ringAround(question, 'inset'); // after a click the focus isn't seen
      appToast(t('fm.edit.answerFirst'));
    },
    /** Settles as soon as a question is open. */
    asked: () => new Promise<void>(tell => void (questions.size ? tell() : waiting.add(tell))),
    /** Says something about the view itself; it can't be closed. */
    note(name: IconName, message: string, more: { sub?: string; title?: string } = {}) {
      const note = post('info', 'note', html`${icon(name, 16)}${text(message, more.sub)}`);
      if (more.title) note.title = more.title;
    },
    /** For content that changes while it stands, such as progress. */
    post,
    /** Open questions are answered with null. */
    clear() {
      for (const { end } of [...questions.values()]) end(null);
      area.replaceChildren();
    },
  };
}

const actionButton = ({ label, icon: name }: BannerAction, i: number) =>
  html`<button class="button small" data-action="${i}">${name && icon(name, 16)}${label}</button>`;
