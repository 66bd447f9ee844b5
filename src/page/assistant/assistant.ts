/**
 * AI on the page. `settings/` is where it runs and which models are there, `conversation/` the chats with the assistant,
 * `streams.ts` hears what is being written.
 */
import { setUpAiSettings } from './settings/dialog.ts';
import { followModels } from './settings/models.ts';
import { followStreams } from './streams.ts';

export function setUpAssistant() {
  followStreams();
  followModels();
  setUpAiSettings();
}
