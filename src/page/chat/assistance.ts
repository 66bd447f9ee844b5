/**
 * What the assistant's area adds to conversations. Each part of it appears as soon as the area has added it; the menus
 * show its entries dimmed until then.
 */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { type Html, html } from '../ui/html.ts';
import { signal } from '../ui/signal.ts';

export interface Assistance {
  translate(message: StoredMessage): void;
  /** Reads the text of a picture. */
  readPicture(message: StoredMessage): void;
  /** Writes down what a voice message says. */
  transcribe(message: StoredMessage): void;
  /** Sums up the open conversation. */
  summarize(): void;
  /** Sends the composer's text of an assistant chat as a question. */
  ask(): void;
  /** Helps to write what stands in the composer. */
  compose: { open(button: HTMLElement): void; isBusy(): boolean };
}
export const assistance: Partial<Assistance> = {};

/** What stands in the bubble under its message, from top to bottom. */
const BLOCKS = ['translation', 'work', 'extracted', 'sources'] as const;
type Block = (typeof BLOCKS)[number];
type DrawBlock = (message: StoredMessage) => Html | false | null | undefined;
const drawn = new Map<Block, DrawBlock>();

/** Draws nothing under most messages; `refreshBubble` shows that it has something else to draw now. */
export const addBlock = (block: Block, draw: DrawBlock) => void drawn.set(block, draw);
export const blocksUnder = (message: StoredMessage): Html | false =>
  !message.deleted && drawn.size > 0 && html`${BLOCKS.map(block => drawn.get(block)?.(message))}`;

/** A message has come to the end of the open conversation, written here or elsewhere. */
export const messageAppended = signal<StoredMessage>();
/** The message with this id was edited, taken back or deleted: what was made of its text no longer holds. */
export const textGone = signal<string>();
