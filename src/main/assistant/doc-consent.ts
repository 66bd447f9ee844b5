import type { Flags } from '../shell/flags.ts';
import type { Ai } from './client.ts';

/** Whether the text of documents may go to an AI outside the office network. */
export function createDocConsent({ flags, ai }: { flags: Flags; ai: Pick<Ai, 'leavesOffice'> }) {
  const isAlways = () => flags.getFlag('ai.docCloudAlways') === '1';
  const setAlways = (on: boolean) => flags.setFlag('ai.docCloudAlways', on ? '1' : '0');
  return {
    isAlways,
    setAlways,
    /** With the user's answer for one request; "always" is kept. Ask again before each call: the AI may be another. */
    given(consent: unknown): () => boolean {
      if (consent === 'always' && ai.leavesOffice()) setAlways(true);
      const isGiven = consent === 'once' || consent === 'always' || isAlways();
      return () => isGiven || !ai.leavesOffice();
    },
  };
}
export type DocConsentRule = ReturnType<typeof createDocConsent>;
