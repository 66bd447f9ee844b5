/** Who or what a conversation is, and how its channel is secured. */
import { bdayToday } from '../../../shared/birthday.ts';
import { formatBdayDisplay, isPerson } from '../../people.ts';
import { type ChatRecord, isDemo } from '../../state.ts';
import { fmtFingerprint } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { noteFacts } from './note.ts';
import { factRow } from './rows.ts';

export function titleOf(chat: ChatRecord): string {
  if (chat.kind === 'note') return t('notes.infoTitle');
  if (chat.kind === 'group') return t('rp.titleGroup');
  if (chat.kind === 'announce') return t('announce.channelName');
  return t(chat.kind === 'assistant' ? 'rail.assistantTitle' : 'rp.titleDefault');
}

export function factsSection(chat: ChatRecord): Html | false {
  if (chat.kind === 'note') return noteFacts(chat);
  if (chat.kind === 'announce')
    return factRow('megaphone', t('announce.headerDesc'), t('announce.channelName'));
  if (chat.kind === 'assistant') return factRow('sparkles', t('ai.assistantSub'), t('rail.assistantTitle'));
  if (chat.kind === 'group') return false;
  const birthday = formatBdayDisplay(chat.bday) + (bdayToday(chat.bday) ? t('rp.bdayToday') : '');
  return html`
    ${chat.ip && factRow('globe', chat.ip, t('rp.ipLabel'))}
    ${!isDemo && factRow('fingerprint', `${chat.id.slice(0, 8)}…`, t('rp.deviceIdLabel'))}
    ${chat.bday && factRow('cake', birthday, t('rp.bdayLabel'))}
  `;
}

export function securitySection(chat: ChatRecord): Html | false {
  if (isDemo || !isPerson(chat)) return false;
  const { fingerprint } = chat;
  return html`
    <h3 class="section-label">${t('rp.securitySection')}</h3>
    ${factRow('shield', t('rp.tlsOn'), t('rp.tlsLabel'))}
    ${
      fingerprint &&
      factRow(
        'fingerprint',
        html`<code>${fmtFingerprint(fingerprint)}</code>`,
        t(chat.keyChanged ? 'rp.fingerprintDoubt' : 'rp.fingerprintLabel'),
        iconButton('copy', t('rp.copyTitle'), html`data-copy="${fingerprint}"`, { size: 18 }),
      )
    }
  `;
}
