/**
 * AI on the page. `settings/` is where it runs and which models are there, `conversation/` the chats with the assistant,
 * `streams.ts` hears what is being written.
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
import { setUpWriting } from './writing/writing.ts';

export function setUpAssistant() {
  followStreams();
  followModels();
  setUpAiSettings();
  setUpAiChats();
  setUpStatusBar();
  setUpAnswers(document.getElementById('messages')!);
  setUpExtracted(document.getElementById('messages')!);
  setUpWriting(document.getElementById('messages')!);
  setUpNext();
  assistance.ask = () => askAssistant();
}
