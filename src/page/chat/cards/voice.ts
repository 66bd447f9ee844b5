import type { Message } from '../../../shared/messages/kinds.ts';
import { fmtCallDur } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { playedOf } from '../files/voice-player.ts';
import { captionHtml, fetchButton, percentOf } from './file.ts';

export function voiceCardHtml(message: Message<'voice'>, meta: Html): Html {
  const { isRunning, percent, left } = playedOf(message);
  return html`<div class="voice-card">${playButton(message, isRunning)}<span class="voice-track"><i style="width: ${percent}%"></i></span><span class="voice-time">${fmtCallDur(Math.round(left))}</span>${
    !message.text && meta
  }</div>${captionHtml(message.text, meta)}`;
}

function playButton(message: Message<'voice'>, isRunning: boolean): Html {
  const { id, file } = message;
  if (file?.fstate === 'done')
    return html`<button class="voice-play" data-voice-msg="${id}" aria-label="${t('voice.playTitle')}">${icon(
      isRunning ? 'pause' : 'play',
      18,
    )}</button>`;
  if (file?.fstate === 'downloading')
    return html`<button class="voice-play" disabled>${percentOf(file)}%</button>`;
  return fetchButton(message, 'voice-play', t('voice.downloadTitle'));
}
