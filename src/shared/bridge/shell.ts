import type { PublicIdentity } from '../people.ts';
import { op, stream } from './entry.ts';

/** What a desktop may be without: an icon that brings the window back, keys for every program, a start at login. */
export type DesktopPart = 'tray' | 'shortcuts' | 'login';

/** The own device as the page sees it. */
export interface MeInfo extends PublicIdentity {
  /** Tells the device from another whose user is called alike. */
  code: string;
  ips: string[];
  chatPort: number;
  profile: string;
  autostart: boolean;
  quickCapture: boolean;
  /** What this desktop doesn't have, so that the settings can say so. */
  lacks: readonly DesktopPart[];
  version: string;
}

export interface TrustedDevice {
  deviceId: string;
  fp: string;
  name: string;
}

/** Every setting of the notices, with what holds until the user changes it. */
export const NOTIFY_DEFAULTS = {
  enabled: true,
  sound: true,
  hideContent: false,
  /** Quiet hours as "HH:MM-HH:MM", or empty. */
  dnd: '',
  briefing: true,
};
export type NotifySettings = typeof NOTIFY_DEFAULTS;

export type ThemeChoice = 'light' | 'dark' | 'system';
interface UiSettings {
  zoom: number;
  theme: ThemeChoice;
  night: boolean;
  downloadDir: string;
}

export interface Reminder {
  id: string;
  at: number;
  text: string;
  chatId?: string;
  msgId?: string;
}

export interface DiagnosisItem {
  label: string;
  /** Null where the check cannot tell, or the row is advice. */
  ok: boolean | null;
  detail: string;
}

export interface UpdateInfo {
  available: true;
  version: string;
  url: string;
  notes?: unknown;
  mandatory: boolean;
  current: string;
}

export interface UpdateState {
  status: 'unsupported' | 'idle' | 'checking' | 'downloading' | 'ready' | 'error';
  version?: string;
  percent?: number;
  error?: string;
}

/** A file that couldn't be read. The program began anew without it. */
export interface SetAsideFile {
  what: 'messages' | 'identity' | 'shares';
  /** Where it stands now. */
  path: string;
}

export interface StorageNews {
  /**
   * Why nothing can be saved at the moment: the disk is full, or refuses to be written. Or what is written to this
   * device may reach another one, since both were started from one disk image.
   */
  fault: 'full' | 'refused' | 'copied' | null;
  /** Until the user has read it. */
  setAside: SetAsideFile[];
}

/** The own device, and the devices it remembers. */
export const profile = {
  getMe: op<() => MeInfo>(),
  setName: op<(name: string) => PublicIdentity>(),
  setBday: op<(bday: string | null) => PublicIdentity>(),
  pickAvatarPreview: op<() => { dataUrl: string } | null>(),
  confirmAvatar: op<(dataUrl: string) => PublicIdentity>(),
  getMyFingerprint: op<() => string | null>(),
  listTrustedDevices: op<() => TrustedDevice[]>(),
  forgetFingerprint: op<(deviceId: string) => true>(),
};

export const settings = {
  getNotifySettings: op<() => NotifySettings>(),
  setNotifySettings: op<(patch: Partial<NotifySettings>) => NotifySettings>(),
  getUiSettings: op<() => UiSettings>(),
  setTheme: op<(theme: ThemeChoice) => { theme: ThemeChoice; night: boolean } | null>(),
  setZoom: op<(percent: number) => number>(),
  setLocale: op<(locale: string) => string>(),
  setAutostart: op<(on: boolean) => boolean>(),
  setQuickCapture: op<(on: boolean) => boolean>(),
  setTitleBarTheme: op<(night: boolean) => void>(),
  factoryReset: op<() => void>(),

  onThemeNight: stream<boolean>(),
  onQuickCapture: stream(),
};

export const storage = {
  getStorageNews: op<() => StorageNews>(),
  setAsideRead: op<() => void>(),
  onStorageNews: stream<StorageNews>(),
};

export const updates = {
  checkUpdate: op<() => UpdateInfo | null>(),
  openUpdate: op<(url: string) => void>(),
  downloadUpdate: op<(url: string) => UpdateState>(),
  installUpdate: op<() => boolean>(),
  getUpdateState: op<() => UpdateState>(),
  skipUpdate: op<(version: string) => void>(),
  getUpdateEnabled: op<() => boolean>(),
  setUpdateEnabled: op<(on: boolean) => boolean>(),

  onUpdateAvailable: stream<UpdateInfo>(),
  onUpdateProgress: stream<UpdateState>(),
};

/** Ending the program, which waits for the user's word while it would lose something. */
export const quitting = {
  /** The page has edits that are not saved. */
  setUnsaved: op<(isUnsaved: boolean) => void>(),
  quit: op<() => void>(),

  /** The user ends the program, and has to decide about the edits. */
  onQuitting: stream(),
};

/** What reaches the user while the window is closed, and where a click on it leads. */
const notices = {
  addReminder: op<(reminder: Omit<Reminder, 'id'>) => Reminder[]>(),
  listReminders: op<() => Reminder[]>(),
  removeReminder: op<(id: string) => void>(),

  onReminderFired: stream<Reminder>(),
  onOpenChat: stream<string>(),
  onOpenToday: stream(),
  /** The calendar, at the day of this time. */
  onOpenDay: stream<number>(),
  /** The id of a task; of an issue in Jira, "jira:" and its key. */
  onOpenTasks: stream<string>(),
};

export const shell = {
  ...profile,
  ...settings,
  ...storage,
  ...updates,
  ...quitting,
  ...notices,
  diagnose: op<() => DiagnosisItem[]>(),
  pickDownloadDir: op<() => string>(),
  openExternal: op<(url: string) => void>(),
  /** What the page remembers, by its own keys: half-written texts, and how it was left. */
  getRemembered: op<() => Record<string, string>>(),
  remember: op<(key: string, value: string) => void>(),

  /** From a desktop that lets a hidden page run on as if it were shown: whether its window is on the screen. */
  onWindowShown: stream<boolean>(),
  /** From such a desktop: the user has closed the window, which is more than to minimise it. */
  onWindowClosed: stream(),
  /** Whether the program itself has brought the window to the front, and nobody was seen there since. */
  onWindowUnused: stream<boolean>(),
  /** Somebody is there. */
  useWindow: op<() => void>(),
};
