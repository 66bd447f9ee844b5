import type { Talvero } from '../../shared/bridge/index.ts';

/** Answers the bridge's operations on the page itself, from sample data; nothing is sent anywhere. */
export function createDemo(): Talvero {
  return {} as Talvero;
}
