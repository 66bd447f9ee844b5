/** A text while AI writes it, and afterwards. */
import type { AiChatRequest } from '../../../shared/bridge/assistant.ts';
import { API, quietly } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { textOf } from '../../ui/texts.ts';
import { streamed } from '../streams.ts';

export interface Written {
  text: string;
  isWriting: boolean;
  /** Why there is no text. */
  error?: string;
}

/** Settles when all is written; `more` is told of each piece. */
export async function write(written: Written, request: AiChatRequest, more: () => void): Promise<void> {
  const take = (piece: string) => {
    written.text += piece;
    more();
  };
  const answer = await quietly(streamed(take, streamId => API.ai.chatStream(streamId, request)));
  written.isWriting = false;
  if (answer?.ok) written.text = answer.text.trim() || written.text;
  else Object.assign(written, { text: '', error: textOf(answer?.error ?? 'ai.err.network') });
}

/** It is read out once it is whole. */
export const writtenHtml = ({ text, isWriting, error }: Written, waiting: string): Html => html`
  <div aria-live="polite" aria-busy="${String(isWriting)}">${
    error || (isWriting && !text)
      ? html`<p class="below-note">${error ?? waiting}</p>`
      : html`<div class="below-text selectable">${text}${isWriting && html`<i class="writing"></i>`}</div>`
  }</div>`;
