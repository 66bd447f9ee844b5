/** The demo's own device and its settings; they last as long as the page, the theme longer. */
import { type MeInfo, NOTIFY_DEFAULTS, type Reminder, type ThemeChoice } from '../../shared/bridge/shell.ts';
import { nearestZoom } from '../../shared/zoom.ts';
import { recall, remember } from '../ui/storage.ts';
import { currentLocale, t } from '../ui/texts.ts';
import type { Answers, Emit } from './answers.ts';
import { ME } from './sample.ts';

const THEME = 'talvero-theme';

export function deviceAnswers(emit: Emit) {
  const me: MeInfo = {
    deviceId: ME,
    name: t('me.selfLabel'),
    code: '',
    ips: ['192.168.1.24 (demo)'],
    chatPort: 0,
    profile: '',
    autostart: false,
    quickCapture: false,
    lacks: ['tray', 'shortcuts', 'login'],
    version: '',
  };
  const notify = { ...NOTIFY_DEFAULTS };
  const reminders: Reminder[] = [];
  const downloadDir = `${t('settings.downloadDirLabel')} (demo)`;
  let zoom = 100;

  const systemNight = matchMedia('(prefers-color-scheme: dark)');
  const isTheme = (text: string | null): text is ThemeChoice =>
    text === 'light' || text === 'dark' || text === 'system';
  const stored = recall(THEME);
  let theme: ThemeChoice = isTheme(stored) ? stored : recall('talvero-night') === '1' ? 'dark' : 'system';
  const isNight = () => theme === 'dark' || (theme === 'system' && systemNight.matches);
  systemNight.addEventListener('change', () => theme === 'system' && emit.onThemeNight(isNight()));

  return {
    getMe: () => ({ ...me }),
    setName: name => Object.assign(me, { name: name.trim() || me.name }),
    setBday: bday => Object.assign(me, { bday: bday ?? undefined }),
    getMyFingerprint: () => null,
    listTrustedDevices: () => [],
    forgetFingerprint: () => true,
    setAutostart: () => false,
    setQuickCapture: () => false,
    factoryReset: () => undefined,
    getRemembered: () => ({ ...localStorage }),
    remember,
    getStorageNews: () => ({ fault: null, setAside: [] }),
    setAsideRead: () => undefined,
    setUnsaved: () => undefined,
    useWindow: () => undefined,

    getNotifySettings: () => ({ ...notify }),
    setNotifySettings: patch => ({ ...Object.assign(notify, patch) }),
    getUiSettings: () => ({ zoom, theme, night: isNight(), downloadDir }),
    setTheme: choice => {
      theme = choice;
      remember(THEME, choice);
      return { theme, night: isNight() };
    },
    setZoom: percent => {
      zoom = nearestZoom(percent);
      document.documentElement.style.zoom = `${zoom}%`;
      return zoom;
    },
    setLocale: () => currentLocale,
    setTitleBarTheme: () => undefined,
    openExternal: url => void open(url, '_blank', 'noopener'),

    diagnose: () => [{ label: t('diag.demoLabel'), ok: null, detail: t('diag.demoDetail') }],
    sweepNetwork: () => 0,
    addManualIp: () => undefined,
    getUpdateEnabled: () => false,

    addReminder: reminder => {
      reminders.push({ ...reminder, id: `demo-${reminders.length}` });
      return [...reminders].sort((a, b) => a.at - b.at);
    },
    listReminders: () => [...reminders],
    removeReminder(id) {
      reminders.splice(
        reminders.findIndex(reminder => reminder.id === id),
        1,
      );
    },
  } satisfies Partial<Answers>;
}
