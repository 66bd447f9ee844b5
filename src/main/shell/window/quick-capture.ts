/*
 * Registers a system-wide key combination that raises the main window and then sends the page its
 * quick-capture event. A stored flag decides whether the keys are taken, and `set` writes it
 * before applying, since `applyQuickCapture` reads it back.
 */
import type { ToPage } from '../../../shared/bridge/index.ts';
import type { Platform } from '../../platform/types.ts';
import type { Flags } from '../flags.ts';
import type { MainWindow } from './main-window.ts';

const QUICK_KEY = 'CommandOrControl+Alt+Space';
const SWITCH = 'ui.quickCapture';

/** The system-wide keys that bring up the quick-capture box. */
export function createQuickCapture(deps: {
  platform: Pick<Platform, 'registerShortcut' | 'unregisterShortcut'>;
  window: Pick<MainWindow, 'raise'>;
  flags: Flags;
  toPage: Pick<ToPage, 'onQuickCapture'>;
}) {
  const { platform, flags } = deps;
  const isOn = () => flags.getFlag(SWITCH) !== '0';
  // The event waits for `raise`, which settles once the page can hear it.
  const capture = () => void deps.window.raise().then(deps.toPage.onQuickCapture);
  const unregister = () => platform.unregisterShortcut(QUICK_KEY);

  /** False when switched off, or when another program holds the keys; the next start tries again. */
  function applyQuickCapture(): boolean {
    // Comes first in either case: switching off must release the keys, and applying twice must not
    // register them twice.
    unregister();
    try {
      return isOn() && platform.registerShortcut(QUICK_KEY, capture);
    } catch (error) {
      console.error('[shortcut]', (error as Error).message);
      return false;
    }
  }

  return {
    isOn,
    applyQuickCapture,
    set(on: boolean): boolean {
      flags.setFlag(SWITCH, on ? '1' : '0');
      return applyQuickCapture();
    },
    stop: unregister,
  };
}
export type QuickCapture = ReturnType<typeof createQuickCapture>;
