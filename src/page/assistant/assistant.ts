/**
 * AI on the page. `settings/` is where it runs and which models are there, `conversation/` the chats with the assistant,
 * `streams.ts` hears what is being written.
 */
import { followStreams } from './streams.ts';

export function setUpAssistant() {
  followStreams();
}
