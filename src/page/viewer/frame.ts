import type { FmFile } from '../../shared/bridge/library.ts';
import { type Html, html } from '../ui/html.ts';
import { on } from '../ui/on.ts';
import { append, render } from '../ui/render.ts';
import { ringAround } from '../ui/ring.ts';
import { t } from '../ui/texts.ts';
import { createBanners } from './banners.ts';
import { type CardKind, errorCard, failureText, fileCard } from './cards.ts';
import type { FormatCtx, FormatHandle, Place, ViewerOptions } from './contract.ts';
import { extOf } from './formats.ts';
import { leadKeyboard } from './keyboard.ts';
import { loadingSign } from './loading-sign.ts';

export type Frame = ReturnType<typeof createFrame>;

/** What surrounds every view: toolbar, banners and the place for the view itself; and what all formats share. */
export function createFrame(container: HTMLElement, options: ViewerOptions) {
  const root = document.createElement('div');
  root.className = 'fv-root';
  render(
    root,
    html`
      <div class="bar fv-bar">
        <div class="fv-bar-l"></div>
        <span class="fv-status" role="status"></span>
      </div>
      <div class="fv-banners"></div>
      <div class="fv-body"></div>`,
  );
  container.replaceChildren(root);
  const part = (name: string) => root.querySelector<HTMLElement>(`.${name}`)!;
  const bar = part('fv-bar');
  const status = part('fv-status');
  const banners = createBanners(root, part('fv-banners'));
  const keyboard = leadKeyboard(root);
  on(root, 'click', { '[data-open-external]': openExternal });

  let generation = 0;
  let dirty = false;
  /** Why the newest save has failed. */
  let failure: HTMLElement | undefined;
  let view: FormatHandle | undefined;
  let ctx: FormatCtx;
  /** Where the file was read last: its own view, and the one that is converted. */
  const places = new Map<boolean, Place | undefined>([[false, options.place]]);
  let isConverted = false;

  /** Whatever the host does with the news, the viewer goes on. */
  function tellHost<K extends Extract<keyof ViewerOptions, `on${string}`>>(
    name: K,
    ...news: Parameters<NonNullable<ViewerOptions[K]>>
  ) {
    try {
      (options[name] as ((...news: unknown[]) => void) | undefined)?.(...news);
    } catch (error) {
      console.error('[FileViewer]', name, error);
    }
  }
  function openExternal() {
    tellHost('onRequestOpenExternal');
  }

  function showStatus(text = dirty ? t('fm.edit.dirty') : '') {
    status.textContent = text;
    status.toggleAttribute('data-dirty', dirty && text === t('fm.edit.dirty'));
  }
  function setDirty(now: boolean) {
    if (now === dirty) return;
    dirty = now;
    if (!now) failure?.remove(); // there is nothing to be saved any more
    showStatus();
    tellHost('onDirty', now);
  }

  function renew(name: string): HTMLElement {
    const fresh = document.createElement('div');
    fresh.className = name;
    part(name).replaceWith(fresh);
    return fresh;
  }
  function endView() {
    const old = view;
    view = undefined;
    try {
      old?.destroy?.();
    } catch (error) {
      console.error('[FileViewer]', error);
    }
  }

  /** Says in the view's place why there is none. */
  function showCard(card: Html) {
    bar.hidden = true;
    render(part('fv-body'), card);
    tellHost('onShown', false);
  }

  const frame = {
    options,
    root,
    banners,
    tellHost,
    setDirty,
    /** The frame's own copy: a changed file gets a new size and time in it. */
    file: options.file,
    ext: extOf(options.file),
    /** When the file was last changed, as far as the frame knows; a write is refused when that isn't so any more. */
    mtimeMs: options.file.mtimeMs ?? 0,
    editing: false,
    /**
     * The file is about to hold what was typed until now. What is typed from here on is for the next save, and whatever is
     * taken back is an edit.
     */
    isWriting: false,

    get dirty() {
      return dirty;
    },
    /** There is none while a file is being opened, and none behind a card. */
    get view() {
      return view;
    },
    /** That of the newest load; `stale` tells whether another one has begun since. */
    get ctx() {
      return ctx;
    },
    errText: (failure: unknown) => failureText(failure, frame.file),
    forgetFailure: () => failure?.remove(),
    /** Only the newest one is of interest. */
    tellFailure(reason: any) {
      failure = banners.notice('error', frame.errText(reason), 0, reason?.actions);
      ringAround(failure, 'inset'); // it may have stood there before, and whoever sends the file sees nothing else happen
    },
    /** Whether anything would be lost, also what was typed a moment ago. */
    hasEdits: () => !!view && !view.readOnly && (dirty || !!view.isDirty?.()),

    /**
     * Ends the view and makes room for the next one. Each gets a toolbar and a body of its own, so that one that comes
     * too late draws where nobody sees it. A view that can't be edited has no say in the toolbar either.
     */
    begin({ viewOnly = false } = {}): FormatCtx {
      const own = ++generation;
      // Nobody waits for a view whose place has left the page, as when several files are clicked one after the other.
      const stale = () => own !== generation || !root.isConnected;
      const hadFocus = container.contains(document.activeElement);
      if (view) places.set(isConverted, view.place?.());
      isConverted = viewOnly;
      endView();
      banners.clear();
      setDirty(false);
      showStatus();
      const [barLeft, body] = [renew('fv-bar-l'), renew('fv-body')];
      if (hadFocus) keyboard.waitForView();
      bar.hidden = false;
      render(body, loadingSign());
      const notice: FormatCtx['notice'] = (...about) =>
        stale() ? document.createElement('div') : banners.notice(...about);
      let refusal: HTMLElement | undefined;
      ctx = {
        get file() {
          return frame.file;
        },
        body,
        barLeft: viewOnly ? document.createElement('div') : barLeft,
        stale,
        isEditing: () => !viewOnly && frame.editing,
        setDirty(isDirty) {
          if (!viewOnly && !stale()) setDirty(isDirty || frame.isWriting);
        },
        notice,
        errText: frame.errText,
        forgetFailure: () => stale() || frame.forgetFailure(),
        refuseEditing(reason) {
          if (refusal?.isConnected) return;
          refusal = notice('warn', reason, 0, [
            { label: t('fm.edit.openExternal'), icon: 'external-link', run: openExternal },
          ]);
        },
        place: places.get(viewOnly),
      };
      return ctx;
    },

    /** The view is there: an empty toolbar goes, and the focus moves into the view if it was in the one before. */
    show(handle: FormatHandle) {
      view = handle;
      tellHost('onShown', true);
      bar.hidden = !part('fv-bar-l').hasChildNodes();
      if (document.activeElement === part('fv-body') && !handle.isCaretLost) root.focus();
    },
    showCard: (kind: CardKind) => showCard(fileCard(frame.file, kind)),
    showError(failure: unknown) {
      console.warn('[FileViewer]', failure);
      showCard(errorCard(frame.file, failure));
    },
    /** Puts a button of the frame's own before those of the view. */
    addButton(button: Html, press: () => unknown) {
      const controls = part('fv-bar-l');
      append(controls, button, 'start');
      controls.firstElementChild!.addEventListener('click', press);
      bar.hidden = false;
    },

    /** Says that a file was made beside this one, which the host may open. */
    tellNew(file: FmFile, text: string, label: string) {
      const run = () => tellHost('onOpenFile', file);
      banners.notice('info', text, 0, options.onOpenFile ? [{ label, icon: 'file-plus', run }] : []);
    },

    /** Says something at the toolbar's end; answers how to take it back. */
    say(text: string) {
      showStatus(text);
      return () => {
        if (status.textContent === text) showStatus();
      };
    },

    destroy() {
      banners.clear();
      keyboard.stop();
      endView();
      root.remove();
    },
  };
  return frame;
}
