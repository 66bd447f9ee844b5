import type { ToPage } from '../../../shared/bridge/index.ts';
import { cleanDocText } from '../../../shared/office/text.ts';
import type { PublicIdentity } from '../../../shared/people.ts';
import type { Notice, Platform } from '../../platform/types.ts';
import type { Flags } from '../flags.ts';
import type { Translate } from '../localizer.ts';
import type { MainWindow } from '../window/main-window.ts';
import { inDnd, notifySettings } from './notify-settings.ts';

interface NoticeDraft extends Pick<Notice, 'isOutdated'> {
  title: string;
  /** Read once it's shown. */
  body: string;
  /** What others write, in place of which the user may want to see only that there is something. */
  isPrivate?: boolean;
  /** The chat that it tells of: a later notice of that one replaces it. */
  about?: string;
  /** Runs after a click has brought the window up; without it a click does nothing. */
  open?: () => void;
  /** Flashes the taskbar button until the window gets the focus. */
  flash?: boolean;
  /** Makes no sound in quiet hours. */
  isQuiet?: boolean;
}

const LONGEST = 300;
/**
 * Windows refuses a notice with control characters, and one that is far too long; no desktop shows more of it. Some draw an
 * arrow for each tab of a table.
 */
const shown = (text: string) => cleanDocText(text.slice(0, LONGEST)).replaceAll('\t', ' ');

/** What every notice of the program has in common. */
export function createNotices(deps: {
  platform: Pick<Platform, 'notify'>;
  window: Pick<MainWindow, 'raise' | 'flash'>;
  flags: Flags;
  t: Translate;
  icon: string;
  now: () => number;
}) {
  const settings = () => notifySettings(deps.flags);
  const isQuietHour = () => inDnd(settings().dnd, new Date(deps.now()));
  return {
    settings,
    /** Notices are switched on and it isn't a quiet hour. */
    welcome: () => settings().enabled && !isQuietHour(),
    raise(draft: NoticeDraft) {
      const { title, isPrivate, about, open, flash, isQuiet, isOutdated } = draft;
      const { sound, hideContent } = settings();
      const click = open && (() => void deps.window.raise().then(open));
      try {
        deps.platform.notify({
          title: shown(title),
          get body() {
            return shown(isPrivate && hideContent ? deps.t('notify.hiddenBody') : draft.body);
          },
          about,
          icon: deps.icon,
          silent: !sound || (!!isQuiet && isQuietHour()),
          isOutdated,
          click,
        });
      } catch (error) {
        // What it tells of is in the window too, and stays marked as announced.
        console.error('[notify]', (error as Error).message);
      }
      if (flash) deps.window.flash();
    },
  };
}
export type Notices = ReturnType<typeof createNotices>;

/** What everybody works with who has something to announce. */
export interface Announcer {
  getSelf: () => PublicIdentity;
  flags: Flags;
  notices: Notices;
  t: Translate;
  now: () => number;
  toPage: ToPage;
}
