/** What a colleague's computer refused, in words. */
import type { RemoteResult } from '../../../shared/bridge/shares.ts';
import { quietly } from '../../state.ts';
import { emptyState } from '../../ui/empty.ts';
import { type Html, html } from '../../ui/html.ts';
import type { IconName } from '../../ui/icons.ts';
import { textOf } from '../../ui/texts.ts';
import { clip } from '../clip.ts';

export interface Refusal {
  ok: false;
  error: string;
  /** When asking again makes sense. */
  retryMs?: number;
}

/** An operation that fails altogether is a refusal like any other. */
export const asked = async <T>(answer: Promise<RemoteResult<T>>): Promise<({ ok: true } & T) | Refusal> =>
  (await quietly(answer)) ?? { ok: false, error: 'failed' };

const KNOWN = [
  ...['denied', 'pending', 'notFound', 'changed', 'busy', 'tooBig', 'badReq'],
  ...['invalid', 'offline', 'unsupported', 'untrusted', 'keyChanged', 'network', 'timeout', 'protocol'],
  ...['integrity', 'noSpace', 'badName', 'cancelled', 'failed'],
];

/** `name` is the colleague's. */
export const refusalText = ({ error = '', retryMs = 0 }: Partial<Refusal>, name: string): string =>
  textOf(`fmr.err.${KNOWN.includes(error) ? error : 'failed'}`, {
    name: clip(name, 40),
    s: Math.max(1, Math.ceil(retryMs / 1000)),
  });

/** Stands where there would be something else. */
export const refusedState = (refusal: Refusal, name: string, ...buttons: Html[]): Html =>
  emptyState({
    icon: SIGNS[refusal.error] ?? 'circle-alert',
    text: refusalText(refusal, name),
    button: html`<div class="remote-choices">${buttons}</div>`,
  });
export const button = (what: string, text: string): Html =>
  html`<button class="button" data-do="${what}">${text}</button>`;

const SIGNS: Record<string, IconName | undefined> = {
  pending: 'hourglass',
  offline: 'wifi-off',
  denied: 'lock',
  keyChanged: 'lock',
  untrusted: 'lock',
};
