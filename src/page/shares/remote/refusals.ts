/** What a colleague's computer refused, in words. */
import type { RemoteResult } from '../../../shared/bridge/shares.ts';
import { shorten } from '../../../shared/cut.ts';
import { fpShort } from '../../../shared/people.ts';
import { API, quietly } from '../../state.ts';
import { emptyState } from '../../ui/empty.ts';
import { type Html, html } from '../../ui/html.ts';
import type { IconName } from '../../ui/icons.ts';
import { t, textOr } from '../../ui/texts.ts';

export type Refusal = Extract<RemoteResult, { ok: false }>;

/** `name` is the colleague's. */
export const refusalText = ({ error = '', retryMs = 0 }: Partial<Refusal>, name: string): string =>
  textOr(`fmr.err.${error}`, t('fmr.err.failed'), {
    name: shorten(name, 40),
    s: Math.max(1, Math.ceil(retryMs / 1000)),
  });

/**
 * Of a file or folder that the colleague had shared: they may just have it open in Excel, or have renamed the folder above
 * it.
 */
export const ofFile = <R extends Partial<Refusal>>(refusal: R): R =>
  refusal.error === 'busy' || refusal.error === 'denied'
    ? { ...refusal, error: `${refusal.error}File` }
    : refusal;

const BUSY_MS = { least: 2000, usual: 4000, most: 15_000 };
const PENDING_MS = 6000;
const WAITS: Record<string, ((refusal: Refusal) => number | undefined) | undefined> = {
  pending: () => PENDING_MS,
  busy: ({ retryMs }) => Math.min(BUSY_MS.most, Math.max(BUSY_MS.least, retryMs || BUSY_MS.usual)),
  // With a time it is an earlier answer: nobody who has refused is asked again so soon. They may have agreed since.
  denied: ({ retryMs }) => retryMs,
};
/** How often is enough, until the user asks. */
const MOST_RETRIES = 40;

/** Asks again whoever may be about to decide, or to have time again. Whoever was refused waits for the user. */
export function createRetries(ask: () => unknown) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let count = 0;
  const stop = () => clearTimeout(timer);
  return {
    stop,
    /** For what the user asks. */
    begin() {
      stop();
      count = 0;
    },
    after(refusal: Refusal) {
      stop();
      const wait = WAITS[refusal.error]?.(refusal);
      if (wait && count++ < MOST_RETRIES) timer = setTimeout(ask, wait);
    },
  };
}

/** The colleague doesn't let the user read it any more. */
export const hasEnded = ({ error }: Refusal): boolean => ['denied', 'pending', 'notFound'].includes(error);

/** This device's, which the colleague compares with the one in their question. */
let ownCode = '';
export async function readOwnCode() {
  ownCode = fpShort(await quietly(API.getMyFingerprint()));
}

/** Stands where there would be something else. */
export function refusedState(refusal: Refusal, name: string, ...buttons: Html[]): Html {
  const text = refusalText(refusal, name);
  const isWaiting = refusal.error === 'pending' && ownCode;
  return emptyState({
    icon: SIGNS[refusal.error] ?? 'circle-alert',
    ...(isWaiting ? { title: text, text: t('fmr.ownCode', { code: ownCode }) } : { text }),
    button: html`<div class="remote-choices">${buttons}</div>`,
  });
}
export const button = (what: string, text: string): Html =>
  html`<button class="button" data-do="${what}">${text}</button>`;

const SIGNS: Record<string, IconName | undefined> = {
  pending: 'hourglass',
  offline: 'wifi-off',
  denied: 'lock',
  deniedFile: 'lock',
  keyChanged: 'lock',
  untrusted: 'lock',
};
