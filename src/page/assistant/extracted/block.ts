/** The block under a picture or a voice message with the text that was read out of it. */
import { aiCloudBadge, aiVisionUsable } from '../../shell/ai-readiness.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { type Asked, belowMessage } from '../below-message.ts';
import { isInOwnLanguage } from '../writing/language.ts';
import { type Written, writtenHtml } from '../written.ts';

export interface Extracted extends Asked {
  of: 'picture' | 'voice';
  /** From 0 to 100, for a picture that was read on this computer. */
  confidence?: number;
  /** The text comes from the AI that sees. */
  isByAi?: boolean;
  /** Its second look at the picture, until that has given a text. */
  vision?: Written;
  translation?: Written;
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

const button = (action: string, text: string) =>
  html`<button class="button small soft" data-extracted="${action}">${text}${aiCloudBadge()}</button>`;

export function extractedHtml(extracted: Extracted): Html | false {
  const { of, text, isByAi, isHidden } = extracted;
  if (isHidden) return false;
  const texts = TEXTS[of];
  const small = { look: 'small', size: 14 } as const;
  return belowMessage(
    texts.icon,
    t(isByAi ? 'ocr.labelAi' : texts.label),
    html`
      ${text.text && iconButton('copy', t('ocr.copy'), html`data-extracted="copy"`, small)}
      ${iconButton('x', t('ocr.hide'), html`data-extracted="hide"`, small)}`,
    html`${writtenHtml(text, t(texts.loading), t(texts.empty))}${!text.isWriting && !text.error && furtherHtml(extracted)}`,
  );
}

/** What else can be made of the text, and what was. */
function furtherHtml({ of, text, confidence = 0, isByAi, vision, translation }: Extracted): Html {
  const isBusy = vision?.isWriting || translation?.isWriting;
  const canLook = of === 'picture' && aiVisionUsable() && !isByAi && !isBusy;
  const isDoubtful = canLook && confidence > 0 && confidence < GOOD_CONFIDENCE;
  const canTranslate = text.text && !isBusy && !translation?.text && !isInOwnLanguage(text.text);
  return html`
    ${isDoubtful && html`<p class="below-note">${t('ocr.lowConfHint')}</p>`}
    ${
      (canTranslate || canLook) &&
      html`<div class="below-actions">
        ${canTranslate && button('translate', t('ocr.translate', { lang: t('lang.inText') }))}
        ${canLook && button('look', t('ocr.readWithAi'))}
      </div>`
    }
    ${vision && writtenHtml(vision, t('ocr.aiLoading'))}
    ${
      translation &&
      html`<div class="below-translation">${icon('languages', 14)}${writtenHtml(translation, t('translate.loading'))}</div>`
    }`;
}
