import type { Notice } from '../platform/types.ts';
import { type Flags, inDnd, notifySettings } from './notify-settings.ts';

export interface NoticeDraft {
  title: string;
  body: string;
  /** Runs after a click has brought the window up; without it a click does nothing. */
  open?: () => void;
  /** Flashes the taskbar button until the window gets the focus. */
  flash?: boolean;
}

/** What every notice of the program has in common. */
export function createNotices(deps: {
  getFlag: Flags['getFlag'];
  now: () => number;
  icon: string;
  show: (notice: Notice) => void;
  raiseWindow: () => Promise<void>;
  flashWindow: () => void;
}) {
  const settings = () => notifySettings(deps);
  return {
    settings,
    /** Notices are switched on and it isn't a quiet hour. */
    welcome() {
      const { enabled, dnd } = settings();
      return enabled && !inDnd(dnd, new Date(deps.now()));
    },
    raise({ title, body, open, flash }: NoticeDraft) {
      const click = open && (() => void deps.raiseWindow().then(open));
      deps.show({ title, body, icon: deps.icon, silent: !settings().sound, click });
      if (flash) deps.flashWindow();
    },
  };
}
export type Notices = ReturnType<typeof createNotices>;
