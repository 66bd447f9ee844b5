/**
 * AI on the page: `settings/` is where it runs, `conversation/` the chats with the assistant, `extracted/` the text of
 * pictures and voices, `writing/` translations, summaries, drafts, and what is to be done.
 */
import { assistance } from '../chat/assistance.ts';
import { followModels } from '../shell/ai-models.ts';
import { setUpAnswers } from './conversation/answers.ts';
import { setUpAiChats } from './conversation/chats.ts';
import { setUpNext } from './conversation/next.ts';
import { askAssistant } from './conversation/question.ts';
import { setUpStatusBar } from './conversation/status-bar.ts';
import { setUpExtracted } from './extracted/extracted.ts';
import { setUpAiSettings } from './settings/dialog.ts';
import { followStreams } from './streams.ts';
import { setUpCompose } from './writing/compose.ts';
import { setUpSummary } from './writing/summary.ts';
import { setUpTranslation } from './writing/translation.ts';
import { setUpWork } from './writing/work.ts';

export function setUpAssistant() {
  followStreams();
  followModels();
  setUpAiSettings();
  setUpAiChats();
  setUpStatusBar();
  const timeline = document.getElementById('messages')!;
  setUpAnswers(timeline);
  setUpExtracted(timeline);
  setUpTranslation(timeline);
  setUpWork(timeline);
  setUpSummary();
  setUpCompose();
  setUpNext();
  assistance.ask = () => askAssistant();
}
