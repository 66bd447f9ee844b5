import type { Handlers } from '../../../shared/bridge/entry.ts';
import type { ToPage } from '../../../shared/bridge/index.ts';
import type { quitting } from '../../../shared/bridge/shell.ts';
import type { Platform } from '../../platform/types.ts';
import type { MainWindow } from './main-window.ts';

/** Keeps the program running until the user has decided about unsaved edits, for which the window comes up. */
export function createQuitting(deps: {
  platform: Pick<Platform, 'askBeforeQuit' | 'quit'>;
  window: Pick<MainWindow, 'raise'>;
  toPage: Pick<ToPage, 'onQuitting'>;
}) {
  let isUnsaved = false;
  deps.platform.askBeforeQuit(() => {
    if (isUnsaved) void deps.window.raise().then(deps.toPage.onQuitting);
    return !isUnsaved;
  });
  const operations: Handlers<typeof quitting> = {
    setUnsaved(value) {
      isUnsaved = value === true;
    },
    quit: () => deps.platform.quit(),
  };
  return {
    operations,
    hasEdits: () => isUnsaved,
    /** A page that was loaded anew has no edits. */
    forget() {
      isUnsaved = false;
    },
  };
}
