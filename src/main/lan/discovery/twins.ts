import type { Address } from '../connection/addresses.ts';

/**
 * Computers that were started from one disk image have one identity, and what is written to either reaches any of them.
 * Whoever has nothing yet that colleagues know becomes a device of its own; any other tells the user.
 */
export function createTwins(deps: {
  /** Whether the device at an address has this device's own key. */
  isSelf: (address: Address) => Promise<boolean>;
  isUnused: () => boolean;
  /** The user is at work on something that a new start would end. */
  isBusy: () => boolean;
  /** Starts again as another device; false when that can't be. */
  renew: () => boolean;
  tell: (isThere: boolean) => void;
}) {
  let heardAt: Address | undefined;
  let times = 0;

  return {
    /** To be called for each announcement in this device's name that isn't its own. Anybody could make one up. */
    heard(address: Address): void {
      heardAt = address;
    },

    /** To be called now and then. */
    async check(): Promise<void> {
      const address = heardAt;
      heardAt = undefined;
      const isThere = !!address && (await deps.isSelf(address));
      if (isThere && deps.isUnused() && (deps.isBusy() || deps.renew())) return;
      times = isThere ? times + 1 : 0;
      // The other one may be new, and is another device by the next time.
      deps.tell(times > 1);
    },
  };
}
