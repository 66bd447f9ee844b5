/**
 * The text inside documents: `search/` finds it and keeps its index, `document-ai/` sums up and translates one document.
 * Both are panels of the Documents screen.
 */
import { addPanel } from '../documents/panels.ts';
import { documentAi, followDocumentAi } from './document-ai/panel.ts';
import { contentSearch, followResults } from './search/results.ts';
import { followSettings } from './search/settings.ts';
import { followStatus } from './search/status.ts';

export function setUpContent() {
  followStatus();
  followResults();
  followSettings();
  followDocumentAi();
  addPanel('content', contentSearch);
  addPanel('assistant', documentAi);
}
