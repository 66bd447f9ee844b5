import { HIDDEN, type Platform } from '../platform/types.ts';
import type { Flags } from './flags.ts';
import { readDeployPolicy } from './policy.ts';

/** A start at login shows no more than the tray icon. */
const LOGIN_ARGS = [HIDDEN];

/** Start at login, by the user's choice or once by the IT department's. */
export function createLoginItem(deps: {
  platform: Pick<Platform, 'loginItem' | 'setLoginItem'>;
  flags: Flags;
  /** The machine's program-data folders. */
  programData?: readonly string[];
}) {
  const { platform, flags } = deps;
  // The system keeps one entry for each list of arguments: another list asks for another entry.
  const loginItemOn = () => platform.loginItem(LOGIN_ARGS);
  /** A settings folder that can't be written to doesn't end the start; the entry itself tells how it is. */
  function turn(on: boolean, args = LOGIN_ARGS) {
    try {
      platform.setLoginItem(args, on);
    } catch (error) {
      console.error('[login]', (error as Error).message);
    }
  }

  return {
    loginItemOn,
    set(on: boolean): boolean {
      turn(on);
      return loginItemOn();
    },
    /** An entry made without arguments opens the window at every login; it becomes one that stays in the tray. */
    migrate() {
      if (loginItemOn() || !platform.loginItem([])) return;
      turn(false, []);
      turn(true);
    },
    /** Once for each data folder, so that the user can switch it off for good; a start where it fails doesn't count. */
    applyPolicy() {
      const applied = 'policy.autostartApplied';
      if (!readDeployPolicy(deps.programData).autostart || flags.getFlag(applied) === '1') return;
      turn(true);
      if (loginItemOn()) flags.setFlag(applied, '1');
    },
  };
}

export type LoginItem = ReturnType<typeof createLoginItem>;
