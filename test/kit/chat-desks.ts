import { EventEmitter } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { FileTransfer } from '../../src/main/lan/file-channel.ts';
import { createArrivals } from '../../src/main/messages/arrivals.ts';
import { wireEvents } from '../../src/main/messages/events.ts';
import { createFiles } from '../../src/main/messages/files.ts';
import { createNames } from '../../src/main/messages/names.ts';
import { messageOperations } from '../../src/main/messages/operations.ts';
import { createSender } from '../../src/main/messages/send.ts';
import { createNotifications } from '../../src/main/shell/notices/notifications.ts';
import { createReminders } from '../../src/main/shell/notices/reminders.ts';
import type { PeerInfo } from '../../src/shared/people.ts';
import { type Colleague, openOffice } from './peers.ts';
import { shellParts } from './shell-parts.ts';
import { temporaryFolder } from './temporary-folder.ts';

/** Colleagues with everything behind the page's chat operations: real stores and sockets, but no page and no desktop. */
export async function openChatDesks<N extends string>(
  t: TestContext,
  ...names: N[]
): Promise<Record<N, ChatDesk>> {
  t.mock.method(console, 'warn', () => {});
  const office = await openOffice(t, ...names);
  const transfers = new Map<string, FileTransfer>();
  const desks = await Promise.all(names.map(name => sitDown(t, office[name], transfers)));
  return Object.fromEntries(names.map((name, i) => [name, desks[i]])) as Record<N, ChatDesk>;
}
export type ChatDesk = Awaited<ReturnType<typeof sitDown>>;

async function sitDown(t: TestContext, colleague: Colleague, transfers: Map<string, FileTransfer>) {
  const { store, chat, identity } = colleague;
  const home = temporaryFolder();
  const transfer = new FileTransfer({ key: identity.tlsKey, cert: identity.tlsCert });
  transfers.set(colleague.id, transfer);
  await transfer.start();
  t.after(() => transfer.stop());

  const shell = shellParts();
  const getSelf = () => identity;
  const getPeer = (id: string): PeerInfo | undefined => {
    const peer = store.getPeer(id);
    return peer && { ...peer, filePort: transfers.get(id)?.port };
  };
  const discovery = Object.assign(new EventEmitter<{ peer: [PeerInfo] }>(), {
    peers: new Map<string, PeerInfo>(),
    probe: () => {},
    forget: () => {},
    sweep: () => 0,
  });
  const isShown = () => true;
  const window = {
    attended: () => false,
    hears: isShown,
    raise: async () => {},
    raiseUnasked: async () => {},
    flash: () => {},
  };
  const parts = { ...shell, store, chat, transfer, getPeer, getSelf, discovery, window };
  const called = createNames(parts);
  const send = createSender(parts);
  const downloads = { dir: join(home, 'Talvero') };
  const edits = { isOpen: false };
  const files = createFiles({
    ...parts,
    names: called,
    send,
    downloadDir: () => downloads.dir,
    noPicture: join(process.env.TALVERO_BUILD!, 'page/assets/no-picture.svg'),
    hasEdits: () => edits.isOpen,
    onMoved: (from, to) => void shell.events.push(['folderMoved', from, to]),
  });
  const notifications = createNotifications({ ...parts, names: called });
  const arrivals = createArrivals({ ...parts, files });
  const reminders = createReminders({ ...parts, names: called, arrivals });
  t.after(reminders.stop);
  wireEvents({ ...parts, notifications, reminders, arrivals, files });
  /** What the desktop answers and was asked to show. */
  const desktop = { picked: [] as string[], opened: [] as string[], avatar: null as string | null };
  const operations = messageOperations({
    ...parts,
    names: called,
    files,
    arrivals,
    send,
    notifications,
    pickAvatar: async () => desktop.avatar,
    platform: {
      pickFiles: async () => desktop.picked,
      openPath: async path => {
        desktop.opened.push(path);
        return '';
      },
      reveal: path => void desktop.opened.push(path),
      captureSources: async () => [{ id: 'screen:1', name: 'Screen', thumb: '' }],
    },
  });
  return {
    ...colleague,
    id: colleague.id,
    store,
    chat,
    transfer,
    files,
    operations,
    desktop,
    downloads,
    /** Whether the user is at work on a document. */
    edits,
    discovery,
    /** Everything the page was told, in order. */
    events: shell.events,
    notices: shell.shown,
    reminders,
    /** Stops this desk's clock at a time. */
    setClock(time: number): void {
      colleague.time = time;
      shell.clock.now = time;
    },
    /** A file on this desk, outside of the chat folders. */
    file(name: string, content: string | Uint8Array): string {
      const path = join(home, name);
      writeFileSync(path, content);
      return path;
    },
  };
}
