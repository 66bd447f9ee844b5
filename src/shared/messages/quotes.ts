/** Some messages carry words of another one along: an answer, and the line of a pin. */
import { excerptOf } from './excerpt.ts';
import type { StoredMessage } from './kinds.ts';

/** The id of the message that one quotes. */
export const quotedIn = (message: StoredMessage): string | undefined =>
  message.kind === 'pin' ? message.pin?.refId : message.replyTo?.id;

export const quoteOf = (message: StoredMessage): unknown =>
  message.kind === 'pin' ? message.pin.refText : message.replyTo?.text;

/** Empty for one that was taken back. */
export function setQuote(message: StoredMessage, text: string): void {
  if (message.kind === 'pin') message.pin.refText = text;
  else if (message.replyTo) message.replyTo.text = text;
}

/** The quoted message says something else now. Whoever has answered it may not have agreed to that. */
export function changeQuote(message: StoredMessage, text: string): void {
  setQuote(message, excerptOf(text));
  if (message.replyTo) message.replyTo.edited = true;
}
