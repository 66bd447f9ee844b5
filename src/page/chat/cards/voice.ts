import type { Message } from '../../../shared/messages/kinds.ts';
import { fmtCallDur } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { isVoicePlaying } from '../files/voice-player.ts';
import { captionHtml, percentOf } from './file.ts';

/** The player fills the track and counts the time down while the message plays. */
export const voiceCardHtml = (message: Message<'voice'>, meta: Html): Html =>
  html`<div class="voice-card">${playButton(message)}<span class="voice-track" data-voice-track="${message.id}"><i></i></span><span class="voice-time" data-voice-dur="${message.id}">${fmtCallDur(
    Math.round(message.file?.duration ?? 0),
  )}</span>${!message.text && meta}</div>${captionHtml(message.text, meta)}`;

function playButton({ id, file }: Message<'voice'>): Html {
  if (file?.fstate === 'done')
    return html`<button class="voice-play" data-voice-msg="${id}" aria-label="${t('voice.playTitle')}">${icon(
      isVoicePlaying(id) ? 'pause' : 'play',
      18,
    )}</button>`;
  if (file?.fstate === 'downloading')
    return html`<button class="voice-play" disabled>${percentOf(file)}%</button>`;
  const isRetry = file?.fstate === 'failed';
  const label = t(isRetry ? 'file.retryDownload' : 'voice.downloadTitle');
  return html`<button class="voice-play file-act" data-act="accept" title="${label}" aria-label="${label}">${icon(
    isRetry ? 'rotate-cw' : 'download',
    18,
  )}</button>`;
}
