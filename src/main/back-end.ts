/** The back end: starts every component in its order, hands each what it needs of the others, and stops them again. */

import { join } from 'node:path';
import type { BackEnd } from '../shared/bridge/index.ts';
import { asText } from '../shared/fields.ts';
import { isLocale } from '../shared/texts.ts';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '../shared/units.ts';
import { createAssistant } from './assistant/create-assistant.ts';
import { createContent } from './content/create-content.ts';
import { createJira } from './jira/create-jira.ts';
import { createChat } from './lan/chat.ts';
import { Discovery } from './lan/discovery/discovery.ts';
import { createTwins } from './lan/discovery/twins.ts';
import { FileTransfer } from './lan/file-channel.ts';
import { IdentityStore } from './lan/identity.ts';
import { namesApart } from './lan/namesakes.ts';
import { CAP_SHARE } from './lan/protocol.ts';
import { createLibrary } from './library/create-library.ts';
import { libraryOperations } from './library/operations.ts';
import { isInside } from './library/paths.ts';
import { createArrivals } from './messages/arrivals.ts';
import { createDownloadFolder } from './messages/download-folder.ts';
import { wireEvents } from './messages/events.ts';
import { createFiles } from './messages/files.ts';
import { createNames } from './messages/names.ts';
import { messageOperations } from './messages/operations.ts';
import { createAvatarPicker } from './messages/pictures.ts';
import { createSender } from './messages/send.ts';
import { createToPage, handlersOf } from './platform/bridge.ts';
import { application } from './platform/index.ts';
import { HIDDEN, type Platform } from './platform/types.ts';
import { createShares } from './shares/create-shares.ts';
import { diagnose } from './shell/diagnosis.ts';
import { createFactoryReset } from './shell/factory-reset.ts';
import type { Flags } from './shell/flags.ts';
import { I18n, readDictionaries, systemLocale } from './shell/localizer.ts';
import { createLoginItem } from './shell/login.ts';
import { createBriefing } from './shell/notices/briefing.ts';
import { checkDueTasks } from './shell/notices/due.ts';
import { createNotices } from './shell/notices/notices.ts';
import { createNotifications } from './shell/notices/notifications.ts';
import { createReminders } from './shell/notices/reminders.ts';
import { openWeb } from './shell/open-web.ts';
import { profileOperations } from './shell/profile.ts';
import { createSchedule } from './shell/schedule.ts';
import { settingsOperations, themeChoice } from './shell/settings.ts';
import { createStorageNews } from './shell/storage.ts';
import { createAppUpdater } from './shell/updates/app-updater.ts';
import { retellUpdate, runUpdateCheck, updateOperations } from './shell/updates/update-operations.ts';
import { Updater } from './shell/updates/updater.ts';
import type { MainWindow } from './shell/window/main-window.ts';
import { createQuickCapture } from './shell/window/quick-capture.ts';
import { createQuitting } from './shell/window/quitting.ts';
import { createTrayIcon } from './shell/window/tray.ts';
import { Store } from './store/store.ts';

const page = join(application, 'page');
const icon = join(application, 'build/icon.png');
const dictionaries = readDictionaries(join(page, 'locales'));

export async function startBackEnd({
  platform,
  window,
  profile,
}: {
  platform: Platform;
  window: MainWindow;
  profile: string;
}) {
  // What everything else stands on
  const folder = platform.folders.userData;
  const storageNews = createStorageNews();
  const { watch } = storageNews;
  const self = new IdentityStore(folder, watch);
  const getSelf = () => self.identity;
  const store = new Store(folder, { watch });
  const flags: Flags = store;
  const { version } = platform;
  const updater = new Updater({ version, flags, fetch: platform.fetch });
  const locale = flags.getFlag('locale');
  const i18n = new I18n(isLocale(locale) ? locale : systemLocale(platform.locale), dictionaries);
  const { t } = i18n;
  platform.theme.setSource(themeChoice(flags));

  // How the rest reaches the user; the window itself opens further down.
  const now = Date.now;
  const toPage = createToPage(window.send);
  const notices = createNotices({ platform, window, flags, t, icon, now });
  const shared = { getSelf, flags, t, now, notices, toPage };

  // The network. Its two waits are the only ones, so all that follows is there before the first event comes in.
  const tlsOpts = { key: self.identity.tlsKey, cert: self.identity.tlsCert };
  const isGroup = (id: string) => !!store.getGroup(id);
  const getPeer = (deviceId: string) => discovery?.getPeer(deviceId);
  let discovery: Discovery | undefined;
  const transfer = new FileTransfer(tlsOpts);
  const onAlive = (deviceId: string) => discovery?.heard(deviceId);
  const chat = createChat({ getSelf, store, getPeer, tlsOpts, onAlive });
  const names = createNames({ store, t });
  const namesTold = createNames({ store, t, known: namesApart(store, getSelf) });
  const send = createSender({ store, chat });
  const { pickFolder, pickFiles, folders } = platform;
  const downloads = createDownloadFolder({
    flags,
    downloads: folders.downloads,
    pickFolder,
    holdsFiles: folder =>
      store.getFileMessages().some(({ file }) => !!file.path && isInside(folder, file.path)),
  });
  const downloadDir = downloads.current;
  const { library, converter } = createLibrary({
    platform,
    application,
    store,
    names,
    downloads,
    i18n,
    toPage,
    onMoved: moved => files.moved(moved),
    onKept: copy => files.kept(copy),
    onChanged: change => content.index.onFmChanged(change),
  });
  const shares = createShares({
    ...shared,
    platform,
    tlsOpts,
    store,
    chat,
    transfer,
    getPeer,
    names,
    downloads,
    library,
    watch,
  });
  const assistant = createAssistant({
    ...shared,
    application,
    platform,
    store,
    names,
    index: () => content.index,
    issues: () => jira.list.issues(),
  });
  const content = createContent({ dataDir: folder, application, library, assistant, toPage, i18n });
  const onOrigins = library.originsChanged;
  const files = createFiles({
    store,
    chat,
    transfer,
    send,
    getPeer,
    names,
    downloadDir,
    noPicture: join(page, 'assets/no-picture.svg'),
    toPage,
    now,
    hasEdits: () => quitting.hasEdits(),
    onMoved: library.folderMoved,
    onOrigins,
  });
  const arrivals = createArrivals({ ...shared, store, files, chat });
  const filePort = await transfer.start();
  files.offers.registerAll();
  void files.correctNames();
  const chatPort = await chat.start();
  const twins = createTwins({
    isSelf: chat.isSelf,
    isUnused: () => store.isUnused,
    isBusy: () => quitting.hasEdits() || chat.isInCall(),
    renew() {
      const isRenewed = self.renew();
      if (isRenewed) platform.relaunch();
      return isRenewed;
    },
    tell: storageNews.copied,
  });
  const isProven = (deviceId: string) => store.getFingerprint(deviceId) !== undefined;
  discovery = new Discovery({
    getSelf,
    isGroup,
    isProven,
    addressOf: chat.addressOf,
    isAt: chat.isAt,
    onTwin: twins.heard,
    chatPort,
    filePort,
    caps: CAP_SHARE,
  });

  // The clocks
  const reminders = createReminders({ ...shared, store, names: namesTold, arrivals });
  const jira = createJira({ ...shared, platform, openWeb: openWeb(platform) });
  const work = { ...shared, store, jira: jira.list };
  const briefing = createBriefing(work);
  const schedule = createSchedule();
  reminders.arm();
  briefing.arm();
  schedule.once(20 * SECOND_MS, briefing.fire);
  // Anybody can make up devices and addresses, so only those are sought that have proved who they are.
  const proven = () => store.getPeers().filter(({ deviceId }) => isProven(deviceId));
  schedule.every(SECOND_MS, MINUTE_MS, () => discovery?.lookFor(proven()));
  schedule.every(MINUTE_MS, 5 * MINUTE_MS, () => store.noteRunning());
  schedule.every(10 * SECOND_MS, 20 * SECOND_MS, twins.check);
  schedule.every(25 * SECOND_MS, MINUTE_MS, () => checkDueTasks(work));
  schedule.every(8 * SECOND_MS, 5 * MINUTE_MS, jira.list.refresh);
  schedule.once(8 * SECOND_MS, assistant.embedMessages);
  schedule.once(9 * SECOND_MS, assistant.warmUp);
  schedule.once(30 * SECOND_MS, converter.cleanup);
  schedule.every(40 * SECOND_MS, 6 * HOUR_MS, files.offers.tidy);
  content.index.kick(20 * SECOND_MS);

  // What the network reports
  const notifications = createNotifications({ ...shared, store, names: namesTold, window });
  const revokeShares = shares.revoke;
  const { unheardCalls } = wireEvents({
    chat,
    discovery,
    store,
    toPage,
    notifications,
    reminders,
    arrivals,
    files,
    transfer,
    window,
    now,
    revokeShares,
    onOrigins,
    onText: assistant.embedMessages,
  });

  void files.sendLeftOver(notifications.notifyUnsent);

  // What the page asks for
  const pickAvatar = createAvatarPicker({ pickFiles, t });
  const login = createLoginItem({ platform, flags });
  const quickCapture = createQuickCapture({ platform, window, flags, toPage });
  const quitting = createQuitting({ platform, window, toPage });
  const tray = createTrayIcon({ platform, window, icon, t });
  const appUpdater = createAppUpdater({ platform, toPage });
  const factoryReset = createFactoryReset({ folder, store, chat, platform });
  // Each takes only the parts that its type names.
  const parts = {
    ...shared,
    platform,
    window,
    notifications,
    i18n,
    self,
    store,
    profile,
    version,
    chat,
    chatPort,
    discovery,
    transfer,
    files,
    arrivals,
    send,
    names: namesTold,
    downloads,
    pickAvatar,
    login,
    quickCapture,
    tray,
    updater,
    appUpdater,
    factoryReset,
    revokeShares,
  };
  const backEnd: BackEnd = {
    ...messageOperations(parts),
    ...profileOperations(parts),
    ...settingsOperations(parts),
    ...updateOperations(parts),
    ...storageNews.operations(parts),
    ...quitting.operations,
    addReminder: reminders.add,
    listReminders: () => store.getReminders(),
    removeReminder: reminders.remove,
    ...jira.operations,
    diagnose: () => diagnose({ t, chatPort, filePort, store, discovery, chat }),
    pickDownloadDir: downloads.pickDownloadDir,
    openExternal: openWeb(platform),
    useWindow: window.use,
    getRemembered: () => store.getRemembered(),
    remember: (key, value) => store.remember(asText(key), asText(value)),
    ...assistant.operations,
    fm: {
      ...libraryOperations({ library, store, chatFiles: files }),
      share: shares.share,
      remote: shares.remote,
      ...content.operations,
    },
  };
  quickCapture.applyQuickCapture();
  schedule.every(3 * SECOND_MS, 6 * HOUR_MS, () => runUpdateCheck(updater, toPage, false));

  const windowOptions = {
    title: t('app.windowTitle'),
    icon,
    root: page,
    hidden: process.argv.includes(HIDDEN),
    localeData: () => ({ locale: i18n.locale, dicts: i18n.getDicts() }),
    editTexts: () => ({
      cut: t('field.cut'),
      copy: t('field.copy'),
      paste: t('field.paste'),
      selectAll: t('field.selectAll'),
    }),
    listening() {
      quitting.forget();
      retellUpdate(parts);
      unheardCalls.release();
    },
    isInCall: chat.isInCall,
    media: files.media,
  };
  window.open(windowOptions, handlersOf(backEnd), shared);
  tray.show();
  discovery.start();
  login.migrate();
  login.applyPolicy();

  platform.onQuit(() => {
    quickCapture.stop();
    for (const clock of [reminders, briefing, schedule]) clock.stop();
    void discovery.stop();
    unheardCalls.stop();
    shares.stop();
    void chat.stop(); // or it would still take in messages that nobody saves
    assistant.stop(); // and its answers
    store.noteRunning();
    store.flush();
    converter.dispose();
    library.dispose();
    content.index.dispose();
  });
}
