import type { DocConsent } from '../../shared/assistant.ts';
import { askDialog } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import './consent.css';

/**
 * Asks whether text of documents may go to an AI outside the office network. Whatever isn't a clear yes is a no, which
 * answers null; so the focus starts on "Cancel". `sources` adds the choice to see only which documents it is about.
 */
export function askConsent(question: { desc: string; sources?: boolean }): Promise<DocConsent | null> {
  const choice = (consent: DocConsent) => ({
    text: t(`ai.docConsent.${consent}`),
    answer: () => consent,
  });
  return askDialog(
    {
      width: 580,
      title: t('ai.docConsent.title'),
      body: html`<p class="dialog-text consent">${icon('cloud', 20)}<span>${question.desc}</span></p>`,
      clickOutside: true,
    },
    [
      { text: t('modal.cancel') },
      ...(question.sources ? [choice('sources')] : []),
      choice('always'),
      { ...choice('once'), look: 'solid' },
    ],
    ({ element }) => element.querySelector<HTMLElement>('.dialog-actions > button')!.focus(),
  );
}
