import { connect, type Socket } from 'node:net';
import { keep } from '../../../shared/maps.ts';
import type { Notice } from '../types.ts';
import { decode, encodeCall, sizeOf, Values } from './message-bus.ts';

const BUS = 'org.freedesktop.DBus';
const NOTICES = 'org.freedesktop.Notifications';
const UNTIL_THE_DESKTOP_HIDES_IT = -1;
/** Older notices can neither be clicked nor replaced any more. */
const MAX_SHOWN = 100;
/** The desktop gets one after the other: a thousand at once can end it. */
const MAX_WAITING = 20;

/**
 * Shows notices on a Linux desktop. A program that does it would take their text as an argument, which every user of the
 * computer can read, and a thousand messages would start it a thousand times. `refused` gets those that it doesn't show.
 */
export function createDesktopNotices(refused: (notice: Notice) => void): (notice: Notice) => void {
  const waiting: Notice[] = [];
  /** The call that shows one, until the desktop answers with its id. */
  let asked: { call: number; notice: Notice } | undefined;
  const shown = new Map<number, Notice>();
  let bus: Socket | undefined;
  let calls = 0;

  function open(): Socket {
    const socket = connect(busPath()).unref();
    socket.on('error', () => {}); // this desktop shows no notices
    socket.once('close', () => {
      const lost = [...(asked ? [asked.notice] : []), ...waiting.splice(0)];
      bus = undefined;
      asked = undefined;
      shown.clear();
      for (const notice of lost) refused(notice);
    });
    const user = Buffer.from(String(process.getuid?.())).toString('hex');
    socket.write(`\0AUTH EXTERNAL ${user}\r\nBEGIN\r\n`);
    socket.write(encodeCall(++calls, BUS, 'Hello'));
    const wanted = new Values().text(`type='signal',interface='${NOTICES}'`);
    socket.write(encodeCall(++calls, BUS, 'AddMatch', 's', wanted));
    let held = Buffer.alloc(0);
    let isLoggedIn = false;
    socket.on('data', (data: Buffer) => {
      held = Buffer.concat([held, data]);
      if (!isLoggedIn) {
        const line = held.indexOf('\r\n') + 2;
        if (line < 2) return;
        isLoggedIn = true;
        held = held.subarray(line);
      }
      try {
        for (let size = sizeOf(held); size <= held.length; size = sizeOf(held)) {
          hear(held.subarray(0, size));
          held = held.subarray(size);
        }
      } catch {
        socket.destroy(); // any program of the session may say anything; the next notice begins anew
      }
    });
    return socket;
  }

  function hear(message: Buffer): void {
    const { member, answers = 0, values } = decode(message);
    if (asked?.call === answers) {
      if (values.length === 4) keep(shown, values.readUInt32LE(), asked.notice, MAX_SHOWN);
      else refused(asked.notice); // nothing on the bus shows notices
      asked = undefined;
      showNext();
    }
    if (member === 'ActionInvoked') shown.get(values.readUInt32LE())?.click?.();
  }

  function showNext(): void {
    const notice = !asked && waiting.shift();
    if (!notice) return;
    const { title, body, icon, about, click } = notice;
    const [replaced = 0] = [...shown].findLast(([, earlier]) => about && earlier.about === about) ?? [];
    const values = new Values().text('Talvero').number(replaced).text(icon).text(title).text(plain(body));
    values.list(4, actions => click && actions.text('default').text('Open')).list(8);
    values.number(UNTIL_THE_DESKTOP_HIDES_IT);
    bus ??= open();
    bus.write(encodeCall(++calls, NOTICES, 'Notify', 'susssasa{sv}i', values));
    asked = { call: calls, notice };
  }

  return notice => {
    waiting.push(notice);
    if (waiting.length > MAX_WAITING) refused(waiting.shift()!);
    showNext();
  };
}

/** The desktop reads markup in the text of a notice; what people write has none. */
const plain = (text: string) => text.replace(/[&<>]/g, sign => `&#${sign.charCodeAt(0)};`);

/** Where the programs of this session meet: "unix:path=/run/user/1000/bus,guid=…" */
function busPath(): string {
  const { DBUS_SESSION_BUS_ADDRESS: address = '', XDG_RUNTIME_DIR: folder } = process.env;
  const [, kind, path] = /unix:(path|abstract)=([^,;]+)/.exec(address) ?? [];
  return kind === 'abstract' ? `\0${path}` : (path ?? `${folder}/bus`);
}
