/** The page's half of the browser host, served in front of the page's first script. */
import type { LocaleData } from '../shared/bridge/index.ts';
import { lookUp, type TextKey } from '../shared/texts.ts';
import { createChannel, GONE, type ToBackEnd } from './channel.ts';
import { createFiles } from './files.ts';
import { pressAgain } from './frame-keys.ts';
import { bridgeObject } from './object.ts';
import { BLOCK, BYTES_AT_ONCE, createFrameReader, FRAME_MAX, REPLACED, toFrames } from './wire.ts';

/** Written in front of this script by the server. */
declare const LOCALE_DATA: LocaleData;

const GIVEN = '#token=';
const STORED = 'talvero-token';
const RECONNECT_MS = 500;
const PATIENCE_MS = 3_000;
/** So many attempts later the user hears of it. */
const ATTEMPTS = 4;

/**
 * The token comes from the window's debugger, or in an ordinary browser behind the printed address's "#". There it is
 * kept for a reload, and taken out of sight.
 */
function takeToken(): string | null {
  const host = globalThis as { talveroToken?: string };
  const { talveroToken } = host;
  delete host.talveroToken;
  if (talveroToken) return talveroToken;
  if (location.hash.startsWith(GIVEN)) {
    sessionStorage.setItem(STORED, location.hash.slice(GIVEN.length));
    history.replaceState(null, '', location.pathname);
  }
  return sessionStorage.getItem(STORED);
}

const text = (key: TextKey) => lookUp(LOCALE_DATA.dicts, LOCALE_DATA.locale, key);

/** An ordinary browser keeps a page without its back end, and would go on showing what is no longer true. */
function showSign(key: TextKey) {
  const sign = Object.assign(document.createElement('dialog'), { className: 'dialog' });
  sign.style.cssText = 'width: 420px; margin: auto; padding: 20px';
  sign.textContent = text(key);
  document.body.append(sign);
  sign.showModal();
}

/**
 * Whether the back end that has given the token still serves this address. Whoever takes the port once that has ended
 * could read all that the page has stored, so the token isn't shown first.
 */
async function isThere(token: string): Promise<boolean> {
  const number = crypto.randomUUID();
  const response = await fetch(`/proof/${number}`, { signal: AbortSignal.timeout(PATIENCE_MS) });
  const shown = await response.arrayBuffer();
  const proof = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(number + token));
  return String(new Uint8Array(shown)) === String(new Uint8Array(proof));
}

function connect(token: string) {
  const early: ToBackEnd[] = [];
  let socket: WebSocket | undefined;
  let failures = 0;
  let isReplaced = false;

  const post = (message: ToBackEnd) => {
    if (isReplaced) return; // nobody looks at this page any more
    if (!socket) return void early.push(message);
    if (socket.readyState !== WebSocket.OPEN) throw new Error(GONE);
    const frames = toFrames(message, BYTES_AT_ONCE);
    if (frames.reduce((sum, { length }) => sum + length, 0) > FRAME_MAX) throw new Error('Error: too large');
    for (const frame of frames) socket.send(frame);
  };
  const channel = createChannel(post);
  const { call, listen } = channel;
  /** News for this host alone; a back end that is gone doesn't need them. */
  const tell = (name: string, ...args: unknown[]) => void call(name, args).catch(() => {});

  function open() {
    const next = new WebSocket(`ws://${location.host}/bridge`, token);
    const read = createFrameReader(channel.receive);
    next.binaryType = 'arraybuffer';
    next.onopen = () => {
      // Nobody knows what happened in between, as after the computer's sleep; a page that starts anew reads it all.
      if (failures) return location.reload();
      socket = next;
      tellState();
      for (const message of early.splice(0)) post(message);
    };
    /** Whatever comes while a long block is fetched waits, so that all stays in its order. */
    const held: (string | ArrayBuffer)[] = [];
    let isFetching = false;
    async function take() {
      for (let data = held.shift(); data !== undefined; data = held.shift()) {
        isFetching = typeof data === 'string' && data.startsWith(BLOCK);
        if (isFetching) data = await (await fetch(data as string)).arrayBuffer();
        read(typeof data === 'string' ? data : new Uint8Array(data));
      }
      isFetching = false;
    }
    next.onmessage = ({ data }) => {
      held.push(data);
      if (!isFetching) void take().catch(() => next.close());
    };
    next.onclose = ({ code }) => {
      isReplaced = code === REPLACED;
      if (isReplaced) return showSign('link.elsewhere');
      if (next === socket) channel.lost();
      failed();
    };
  }
  function failed() {
    if (++failures === ATTEMPTS) showSign('link.gone');
    const tryAgain = async () => ((await isThere(token).catch(() => false)) ? open() : failed());
    setTimeout(tryAgain, RECONNECT_MS);
  }

  const dark = matchMedia('(prefers-color-scheme: dark)');
  const tellState = () => {
    const attended = document.visibilityState === 'visible' && document.hasFocus();
    tell('host.state', { attended, dark: dark.matches });
  };
  dark.addEventListener('change', tellState);
  document.addEventListener('visibilitychange', tellState);
  for (const event of ['focus', 'blur']) addEventListener(event, tellState);

  listen('host.replaced', () => {
    dispatchEvent(new Event('pagehide')); // as when it is closed: its call ends, and what is being written is kept
    setTimeout(() => socket?.close(REPLACED)); // after the last words
  });
  listen('host.media', (root: string) => {
    document.documentElement.dataset.media = root;
  });
  listen('host.zoom', (factor: number) => {
    document.documentElement.style.zoom = String(factor);
    dispatchEvent(new Event('resize')); // as a window does that zooms by itself: the columns have less room
  });
  interface SentNotice extends Pick<NotificationOptions, 'body' | 'silent'> {
    id: number;
    title: string;
    about?: string;
  }
  async function showNotice({ id, title, about, ...options }: SentNotice) {
    if ((await Notification.requestPermission()) !== 'granted') return;
    const replacing = about && { tag: about, renotify: true };
    const notice = new Notification(title, { ...options, ...replacing, icon: '/favicon.ico' });
    notice.onclick = () => {
      window.focus();
      notice.close();
      tell('host.noticeClicked', id);
    };
  }
  listen('host.notice', notice => void showNotice(notice));
  listen('host.askPath', ({ id, suggested }) => {
    tell('host.picked', id, [prompt(text('folder.askPath'), suggested)]);
  });

  const files = createFiles(call, token);
  listen('host.pickFiles', files.pick);
  addEventListener('drop', files.holdDrop, true);
  open();
  Object.assign(globalThis, {
    talvero: bridgeObject({
      call,
      listen,
      listening: () => tell('host.listening'),
      localeData: () => LOCALE_DATA,
      pathForFile: files.pathOf,
    }),
  });
}

/** In a window of its own, the program has none of the browser's commands: to load anew, to save the page, another window. */
function hideBrowser() {
  addEventListener('keydown', event => {
    const { key, ctrlKey, metaKey, altKey } = event;
    const isCommand = (ctrlKey || metaKey) && !altKey && /^[dghjnoprstuw]$/i.test(key);
    if (isCommand || /^F[1357]$/.test(key)) event.preventDefault();
  });
  addEventListener('message', ({ data, source }) => {
    const focused = document.activeElement;
    if (focused instanceof HTMLIFrameElement && focused.contentWindow === source) pressAgain(data);
  });
  // Fields and chosen text keep theirs, which copies and pastes.
  addEventListener('contextmenu', event => {
    const isField = (event.target as Element).closest('input, textarea, [contenteditable]');
    if (!isField && !getSelection()?.toString()) event.preventDefault();
  });
}
if (matchMedia('(display-mode: standalone)').matches) hideBrowser();

// Another start's address, pasted into the same tab, differs in its token alone, and would load nothing.
addEventListener('hashchange', () => location.hash.startsWith(GIVEN) && location.reload());
const token = takeToken();
// Without one this is an ordinary page: the browser demo.
if (token) connect(token);
