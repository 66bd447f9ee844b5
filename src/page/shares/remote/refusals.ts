/** What a colleague's computer refused, in words. */
import type { RemoteResult } from '../../../shared/bridge/shares.ts';
import { fpShort } from '../../../shared/people.ts';
import { API, quietly } from '../../state.ts';
import { emptyState } from '../../ui/empty.ts';
import { type Html, html } from '../../ui/html.ts';
import type { IconName } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { clip, textOfCode } from '../texts.ts';

export type Refusal = Extract<RemoteResult, { ok: false }>;

/** An operation that fails altogether is a refusal like any other. */
export const asked = async <T>(answer: Promise<RemoteResult<T>>): Promise<RemoteResult<T>> =>
  (await quietly(answer)) ?? { ok: false, error: 'failed' };

/** `name` is the colleague's. */
export const refusalText = ({ error = '', retryMs = 0 }: Partial<Refusal>, name: string): string =>
  textOfCode('fmr.err', error, t('fmr.err.failed'), {
    name: clip(name, 40),
    s: Math.max(1, Math.ceil(retryMs / 1000)),
  });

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
  keyChanged: 'lock',
  untrusted: 'lock',
};
