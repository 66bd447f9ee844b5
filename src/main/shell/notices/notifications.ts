import { basename } from 'node:path';
import { bdayToday } from '../../../shared/birthday.ts';
import { dayText, timeText } from '../../../shared/clock.ts';
import { shortName } from '../../../shared/file-name.ts';
import {
  type Message,
  type NotifyingKind,
  type StoredMessage,
  traitsOf,
} from '../../../shared/messages/kinds.ts';
import { eventStateOf } from '../../../shared/messages/tallies.ts';
import { isOver } from '../../../shared/messages/views.ts';
import type { PeerInfo } from '../../../shared/people.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { MINUTE_MS } from '../../../shared/units.ts';
import type { Names } from '../../messages/names.ts';
import type { UnsentFile } from '../../store/data.ts';
import type { Store } from '../../store/store.ts';
import type { Translate } from '../localizer.ts';
import type { MainWindow } from '../window/main-window.ts';
import type { Announcer } from './notices.ts';

/** Longer ones lose their end in a notice, and with it what the file is. */
const SHOWN_NAME = 60;

/** What a notice says of a new message. */
const BODIES: { [K in NotifyingKind]: (message: Message<K>, t: Translate) => string } = {
  text: ({ text }) => text,
  image: (_, t) => t('notify.imageSent'),
  file: ({ file }, t) =>
    t('notify.fileSent', { name: file ? shortName(file.name, SHOWN_NAME) : t('notify.fileSentDefault') }),
  voice: (_, t) => t('notify.voiceSent'),
  task: ({ task }, t) => t('notify.taskAssigned', { title: task.title }),
  poll: ({ poll }, t) => t('notify.pollCreated', { question: poll.question }),
  event: ({ event }, t) => t('notify.eventCreated', { title: event.title }),
  announce: ({ text }) => text,
};

/** What has waited for this device comes within it, from one colleague after the other. */
const RETURN_MS = 10 * MINUTE_MS;

/** More than a large office has on New Year's Day. Anybody can announce devices with any name and birthday. */
const MOST_BIRTHDAYS = 30;

/** Decides which events of the network deserve a desktop notice, and words them. */
export function createNotifications(
  deps: Announcer & {
    store: Pick<Store, 'isMuted' | 'getGroup' | 'getById' | 'getOfKind'>;
    names: Pick<Names, 'chatName' | 'peerName'>;
    window: Pick<MainWindow, 'attended'>;
  },
) {
  const { store, names, notices, window, flags, t } = deps;
  const openChat = (chatId: string) => () => deps.toPage.onOpenChat(chatId);

  function titleOf(message: StoredMessage, mentioned: boolean): string {
    if (message.kind === 'announce')
      return t('notify.announceTitle', {
        sender: message.from ? names.peerName(message.from) : t('peer.unknownDevice'),
      });
    const group = store.getGroup(message.peerId)?.name;
    const { from, senderName } = message;
    const sender = from ? names.peerName(from, senderName) : senderName || t('service.someone');
    const title =
      group === undefined ? names.peerName(message.peerId) : t('notify.groupTitle', { sender, group });
    return mentioned ? t('notify.mentionPrefix') + title : title;
  }

  /** Whoever was away for two weeks finds hundreds of messages: one notice tells of each chat. */
  const returned = new Map<string, number>();
  function isMoreOfReturn({ peerId, lateTs }: StoredMessage, mentioned: boolean): boolean {
    if (lateTs === undefined) return false;
    const about = `${mentioned} ${peerId}`;
    const told = returned.get(about) ?? -Infinity;
    // What was written since is news, though a bad connection has held it up.
    const isMore = lateTs < told && Math.abs(deps.now() - told) < RETURN_MS;
    if (!isMore) returned.set(about, deps.now());
    return isMore;
  }

  const bodyOf = (message: StoredMessage) =>
    (BODIES[message.kind as NotifyingKind] as (message: StoredMessage, t: Translate) => string)(message, t);

  /** For every new incoming message that didn't come through history sync. */
  function notify(message: StoredMessage) {
    if (!traitsOf(message).notifies) return;
    const mentioned = !!message.mentions?.includes(deps.getSelf().deviceId);
    const isMuted = message.kind !== 'announce' && store.isMuted(message.peerId);
    if (!mentioned && (isMuted || !notices.welcome())) return;
    if (window.attended() || isMoreOfReturn(message, mentioned)) return;
    notices.raise({
      title: titleOf(message, mentioned),
      body: bodyOf(message),
      isPrivate: true,
      about: message.peerId,
      open: openChat(message.peerId),
      flash: true,
    });
  }

  /**
   * For a message that was taken back. Whoever meant to come to an event would wait there alone, so this comes as surely as
   * the reminder would have, though nobody is woken by it. Whoever hasn't answered may have meant to come as well, and hears of
   * it as of any message; so does whoever would go on with a task in vain. Only who had seen it is told which one it was: it
   * may have been meant for somebody else. Where the user was to know it, answers whether a notice has told them.
   */
  function notifyRecalled(messageId: string): boolean | undefined {
    const message = store.getById(messageId);
    const isWelcome = () => !store.isMuted(message!.peerId) && notices.welcome();
    if (message?.kind === 'task' && message.wasSeen) {
      const isTold = isWelcome();
      if (isTold) tellRecalled(message, t('notify.taskCalledOff', { title: message.task.title }));
      return isTold;
    }
    if (message?.kind !== 'event' || message.out || isOver(message.event, deps.now())) return;
    const { eventId, title, at } = message.event;
    const { myStatus } = eventStateOf(store.getOfKind(message.peerId, 'event-rsvp'), eventId);
    if (myStatus === 'no') return;
    const isKnown = !!(myStatus || message.wasSeen);
    const isTold = !!myStatus || isWelcome();
    const day = new Date(at);
    const time = `${timeText(day)} ${dayText(day)}`;
    if (isTold)
      tellRecalled(
        message,
        isKnown ? t('notify.eventCalledOff', { title, time }) : t('notify.someEventCalledOff', { time }),
      );
    return isKnown ? isTold : undefined;
  }
  const tellRecalled = (message: StoredMessage, body: string) =>
    notices.raise({
      title: titleOf(message, false),
      body,
      isPrivate: true,
      open: openChat(message.peerId),
      flash: true,
      isQuiet: true,
    });

  const ofCall = (title: TextKey, body: TextKey) => (deviceId: string) => {
    if (store.isMuted(deviceId) || !notices.welcome() || window.attended()) return;
    notices.raise({
      title: t(title),
      body: t(body, { name: names.peerName(deviceId) }),
      isPrivate: true,
      about: `call ${deviceId}`,
      open: openChat(deviceId),
      flash: true,
    });
  };
  /** For a call that no window shows yet. */
  const notifyCall = ofCall('call.incomingTitle', 'call.incomingDesc');
  /** For an incoming call that ended unanswered. */
  const notifyMissedCall = ofCall('notify.missedCallTitle', 'notify.missedCallBody');

  let greetedToday = { day: '', count: 0 };
  /** For a peer that just came online: greets each birthday once a year, whatever the settings say. */
  function checkBirthday(peer: Pick<PeerInfo, 'deviceId' | 'bday'>) {
    const today = new Date(deps.now());
    if (!bdayToday(peer.bday, today)) return;
    const greeted = `bday:${peer.deviceId}`;
    const year = String(today.getFullYear());
    if (flags.getFlag(greeted) === year) return;
    const day = today.toDateString();
    if (greetedToday.day !== day) greetedToday = { day, count: 0 };
    if (++greetedToday.count > MOST_BIRTHDAYS) return;
    flags.setFlag(greeted, year);
    notices.raise({
      title: t('notify.birthdayTitle', { name: names.peerName(peer.deviceId) }),
      body: t('notify.birthdayBody'),
      open: openChat(peer.deviceId),
      isOutdated: () => new Date(deps.now()).toDateString() !== day,
    });
  }

  /** A device showed another certificate than the remembered one. A click does nothing on purpose. */
  const notifyKeyChanged = (deviceId: string) =>
    notices.raise({
      title: t('notify.securityTitle'),
      body: t('notify.securityBody', { name: names.peerName(deviceId) }),
    });

  /** The program ended while it was being copied, and now it's gone. */
  const notifyUnsent = ({ chatId, path }: Pick<UnsentFile, 'chatId' | 'path'>) =>
    notices.raise({
      title: names.chatName(chatId),
      body: t('notify.unsent', { name: shortName(basename(path), SHOWN_NAME) }),
      isPrivate: true,
      open: openChat(chatId),
    });

  const notifyKicked = (groupId: string, groupName: string) =>
    notices.raise({
      title: t('notify.kickedTitle'),
      body: t('notify.kickedBody', { group: groupName }),
      open: openChat(groupId),
    });

  return {
    notify,
    notifyRecalled,
    notifyCall,
    notifyMissedCall,
    checkBirthday,
    notifyKeyChanged,
    notifyUnsent,
    notifyKicked,
  };
}
export type Notifications = ReturnType<typeof createNotifications>;
