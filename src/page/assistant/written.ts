/** A text that AI makes, while it is on its way and afterwards. */
import type { AiChatRequest } from '../../shared/bridge/assistant.ts';
import { API, quietly } from '../state.ts';
import { type Html, html } from '../ui/html.ts';
import { textOf } from '../ui/texts.ts';
import { streamed } from './streams.ts';

export interface Written {
  text: string;
  isWriting: boolean;
  /** Why there is no text. */
  error?: string;
}

export const nothingYet = (): Written => ({ text: '', isWriting: true });
export const notWritten = (error: string): Written => ({ text: '', isWriting: false, error: textOf(error) });

/** Settles when all is written; `more` is told of each piece. */
export async function write(written: Written, request: AiChatRequest, more: () => void): Promise<void> {
  const take = (piece: string) => {
    written.text += piece;
    more();
  };
  const answer = await quietly(streamed(take, streamId => API.ai.chatStream(streamId, request)));
  if (answer?.ok) Object.assign(written, { text: answer.text.trim() || written.text, isWriting: false });
  else Object.assign(written, notWritten(answer?.error ?? 'ai.err.network'));
}

/** It is read out once it is whole. `waiting` stands there before the first piece, `empty` where nothing has come. */
export function writtenHtml({ text, isWriting, error }: Written, waiting: string, empty = ''): Html {
  const note = error ?? (!text && (isWriting ? waiting : empty));
  return html`
    <div aria-live="polite" aria-busy="${String(isWriting)}">${
      note
        ? html`<p class="below-note">${note}</p>`
        : html`<div class="below-text selectable">${text}${isWriting && html`<i class="writing"></i>`}</div>`
    }</div>`;
}
