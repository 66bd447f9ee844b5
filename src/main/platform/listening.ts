/** Knows whether the window's page can hear events. Who waits is served by the next page that does. */
export function createListening(heard?: () => void) {
  let hears = false;
  let settle = () => {};
  let promise = renew();
  function renew() {
    return new Promise<void>(resolve => {
      settle = resolve;
    });
  }
  return {
    /** The page has made its subscriptions. */
    begins() {
      hears = true;
      settle();
      heard?.();
    },
    /** The page is gone or being loaded again. */
    ends() {
      if (hears) promise = renew();
      hears = false;
    },
    wait: () => promise,
    get hears() {
      return hears;
    },
  };
}
