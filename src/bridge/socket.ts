/** The page's half of the browser host, served in front of the page's first script. */
import type { LocaleData } from '../shared/bridge/index.ts';
import { lookUp } from '../shared/texts.ts';
import { createChannel, type ToBackEnd } from './channel.ts';
import { createFiles } from './files.ts';
import { bridgeObject } from './object.ts';
import { createFrameReader, FRAME_MAX, toFrames } from './wire.ts';

/** Written in front of this script by the server. */
declare const LOCALE_DATA: LocaleData;

const STORED = 'talvero-token';
const RECONNECT_MS = 500;

/**
 * The token comes from the window's debugger, or in an ordinary browser behind the printed address's "#". There it is
 * kept for a reload, and taken out of sight.
 */
function takeToken(): string | null {
  const host = globalThis as { talveroToken?: string };
  const { talveroToken } = host;
  delete host.talveroToken;
  if (talveroToken) return talveroToken;
  if (location.hash.startsWith('#token=')) {
    sessionStorage.setItem(STORED, location.hash.slice('#token='.length));
    history.replaceState(null, '', location.pathname);
  }
  return sessionStorage.getItem(STORED);
}

function connect(token: string) {
  const early: ToBackEnd[] = [];
  let socket: WebSocket | undefined;

  const post = (message: ToBackEnd) => {
    if (socket?.readyState !== WebSocket.OPEN) return void early.push(message);
    const frames = toFrames(message);
    if (frames.some(frame => frame.length > FRAME_MAX)) throw new Error('Error: too large');
    for (const frame of frames) socket.send(frame);
  };
  const channel = createChannel(post);
  const { call, listen } = channel;
  /** News for this host alone; a back end that is gone doesn't need them. */
  const tell = (name: string, ...args: unknown[]) => void call(name, args).catch(() => {});
  let listens = false;

  function open() {
    const next = new WebSocket(`ws://${location.host}/bridge`, token);
    const read = createFrameReader(channel.receive);
    next.binaryType = 'arraybuffer';
    next.onopen = () => {
      socket = next;
      tellState();
      if (listens) tell('host.listening');
      for (const message of early.splice(0)) post(message);
    };
    next.onmessage = ({ data }) => read(typeof data === 'string' ? data : new Uint8Array(data));
    next.onclose = () => {
      early.length = 0; // their callers hear that it failed, so it may not happen after all
      channel.lost();
      setTimeout(open, RECONNECT_MS);
    };
  }

  const dark = matchMedia('(prefers-color-scheme: dark)');
  const tellState = () => {
    const attended = document.visibilityState === 'visible' && document.hasFocus();
    tell('host.state', { attended, dark: dark.matches });
  };
  dark.addEventListener('change', tellState);
  document.addEventListener('visibilitychange', tellState);
  for (const event of ['focus', 'blur']) addEventListener(event, tellState);

  listen('host.media', (root: string) => {
    document.documentElement.dataset.media = root;
  });
  listen('host.zoom', (factor: number) => {
    document.documentElement.style.zoom = String(factor);
  });
  async function showNotice({ id, title, ...options }: { id: number; title: string; body: string }) {
    if ((await Notification.requestPermission()) !== 'granted') return;
    const notice = new Notification(title, { ...options, icon: '/favicon.ico' });
    notice.onclick = () => {
      window.focus();
      notice.close();
      tell('host.noticeClicked', id);
    };
  }
  listen('host.notice', notice => void showNotice(notice));
  listen('host.askPath', ({ id, suggested }) => {
    const question = lookUp(LOCALE_DATA.dicts, LOCALE_DATA.locale, 'folder.askPath');
    tell('host.picked', id, [prompt(question, suggested)]);
  });

  const files = createFiles(call, token);
  listen('host.pickFiles', files.pick);
  addEventListener('drop', files.holdDrop, true);
  open();
  Object.assign(globalThis, {
    talvero: bridgeObject({
      call,
      listen,
      listening() {
        listens = true;
        tell('host.listening');
      },
      localeData: () => LOCALE_DATA,
      pathForFile: files.pathOf,
    }),
  });
}

const token = takeToken();
// Without one this is an ordinary page: the browser demo.
if (token) connect(token);
