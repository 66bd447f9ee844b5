/** AI that writes: translations, summaries, drafts, and what is to be done. */
import { setUpCompose } from './compose.ts';
import { setUpSummary } from './summary.ts';
import { setUpTranslation } from './translation.ts';
import { setUpWork } from './work.ts';

export function setUpWriting(timeline: HTMLElement) {
  setUpTranslation(timeline);
  setUpWork(timeline);
  setUpSummary();
  setUpCompose();
}
