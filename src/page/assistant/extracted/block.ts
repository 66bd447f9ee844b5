/** The block under a picture or a voice message with the text that was read out of it. */
import { aiCloudBadge, aiVisionUsable } from '../../shell/readiness.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { belowMessage } from '../below-message.ts';

/** What is made of a text: on its way, there, or why there is none. */
export type Work = { is: 'running' } | { is: 'done'; text: string } | { is: 'failed'; error: string };

export interface Extracted {
  of: 'picture' | 'voice';
  text: Work;
  /** From 0 to 100, for a picture that was read on this computer. */
  confidence?: number;
  /** The text comes from the AI that sees. */
  isByAi?: boolean;
  /** Its second look at the picture. */
  vision?: Exclude<Work, { is: 'done' }>;
  translation?: Work;
}

/** Below it, what was read is often wrong. */
const GOOD_CONFIDENCE = 78;

const TEXTS = {
  picture: { icon: 'scan-text', label: 'ocr.label', loading: 'ocr.loading', empty: 'ocr.empty' },
  voice: {
    icon: 'scroll-text',
    label: 'transcribe.label',
    loading: 'transcribe.loading',
    empty: 'transcribe.empty',
  },
} as const;

const button = (action: string, text: string, attributes?: Html) =>
  html`<button class="button small soft" data-extracted="${action}" ${attributes}>${text}${aiCloudBadge()}</button>`;

export function extractedHtml(extracted: Extracted, canTranslate: boolean): Html {
  const { of, text, isByAi } = extracted;
  const texts = TEXTS[of];
  const buttons = html`${
    text.is === 'done' &&
    text.text !== '' &&
    iconButton('copy', t('ocr.copy'), html`data-extracted="copy"`, { look: 'small', size: 14 })
  }${iconButton('x', t('ocr.hide'), html`data-extracted="hide"`, { look: 'small', size: 14 })}`;
  return belowMessage(
    texts.icon,
    t(isByAi ? 'ocr.labelAi' : texts.label),
    buttons,
    text.is === 'running'
      ? html`<p class="below-note" role="status">${t(texts.loading)}</p>`
      : text.is === 'failed'
        ? html`<p class="below-note" role="alert">${text.error}</p>`
        : html`${
            text.text
              ? html`<div class="below-text selectable">${text.text}</div>`
              : html`<p class="below-note">${t(texts.empty)}</p>`
          }${furtherHtml(extracted, canTranslate && text.text !== '')}`,
  );
}

/** What else can be made of the text, and what was. */
function furtherHtml(
  { of, confidence = 0, isByAi, vision, translation }: Extracted,
  canTranslate: boolean,
): Html {
  const isBusy = vision?.is === 'running' || translation?.is === 'running';
  const canLook = of === 'picture' && aiVisionUsable() && !isByAi && !isBusy;
  const isDoubtful = canLook && confidence > 0 && confidence < GOOD_CONFIDENCE;
  const actions = [
    canTranslate &&
      !isBusy &&
      translation?.is !== 'done' &&
      button('translate', t('ocr.translate', { lang: t('lang.inText') })),
    canLook && button('look', t('ocr.readWithAi')),
  ].filter(action => action !== false);
  return html`${isDoubtful && html`<p class="below-note">${t('ocr.lowConfHint')}</p>`}
    ${actions.length > 0 && html`<div class="below-actions">${actions}</div>`}
    ${vision && html`<p class="below-note" role="status">${vision.is === 'running' ? t('ocr.aiLoading') : vision.error}</p>`}
    ${translation && translationHtml(translation)}`;
}

const translationHtml = (translation: Work): Html =>
  translation.is === 'done'
    ? html`<div class="below-translation">${icon('languages', 14)}<div class="below-text selectable">${translation.text}</div></div>`
    : html`<p class="below-note" role="status">${
        translation.is === 'running' ? t('translate.loading') : translation.error
      }</p>`;
