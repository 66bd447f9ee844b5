/** A text that AI makes, while it is on its way and afterwards. */
import type { SummedUpPart } from '../../shared/assistant.ts';
import type { AiChatRequest } from '../../shared/bridge/assistant.ts';
import { withoutMarks } from '../chat/timeline/format.ts';
import { aiHasAnswered } from '../shell/ai-readiness.ts';
import { API, quietly } from '../state.ts';
import { fmtCount, fmtDateTime } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { t, textOf } from '../ui/texts.ts';
import { streamed } from './streams.ts';

export interface Written {
  text: string;
  isWriting: boolean;
  /** The AI had more to say than it may. */
  isCut?: boolean;
  /** Why there is no text. */
  error?: string;
  /** For somebody who doesn't want it any more, while it is being written. */
  stop?: () => void;
}

export const nothingYet = (): Written => ({ text: '', isWriting: true });
export const notWritten = (error: string): Written => ({ text: '', isWriting: false, error: textOf(error) });

/**
 * Settles when the answers to all requests are written, one below the other; `more` is told of each piece. What nobody
 * wants any more isn't asked for.
 */
export async function write(
  written: Written,
  requests: AiChatRequest[],
  more: () => void,
  isWanted = () => true,
): Promise<void> {
  for (const request of requests) {
    if (!isWanted()) return;
    const before = written.text && `${written.text}\n`;
    let part = '';
    const take = (piece: string) => {
      part += piece;
      written.text = before + withoutMarks(part);
      more();
    };
    const answer = (await quietly(
      streamed(take, streamId => {
        written.stop = () => void quietly(API.ai.chatCancel(streamId));
        return API.ai.chatStream(streamId, request);
      }),
    )) ?? { ok: false, error: 'ai.err.network' };
    written.stop = undefined;
    aiHasAnswered(answer);
    if (!answer.ok) return void Object.assign(written, notWritten(answer.error));
    written.text = before + withoutMarks(answer.text.trim());
    written.isCut ||= answer.isCut;
    more();
  }
  written.isWriting = false;
}

/** Nobody knows how many there are as long as some aren't loaded. */
export const newestOnly = ({ used, total, from }: SummedUpPart, hasMore = false): string =>
  t('ai.newestOnly', {
    used: fmtCount(used),
    total: fmtCount(total) + (hasMore ? '+' : ''),
    from: fmtDateTime(from),
  });

/** It is read out once it is whole. `waiting` stands there before the first piece, `empty` where nothing has come. */
export function writtenHtml({ text, isWriting, isCut, error }: Written, waiting: string, empty = ''): Html {
  const note = error ?? (!text && (isWriting ? waiting : empty));
  return html`
    <div aria-live="polite" aria-busy="${String(isWriting)}">${
      note
        ? html`<p class="below-note">${note}</p>`
        : html`<div class="below-text selectable">${text}${isWriting && html`<i class="writing"></i>`}</div>
            ${isCut && html`<p class="below-note">${t('ai.cut')}</p>`}`
    }</div>`;
}
