/** The parts of the dialog, from top to bottom. */
import type {
  ShareAccess,
  ShareApproval,
  ShareConfigView,
  SharedFolder,
  ShareRequest,
} from '../../../shared/bridge/shares.ts';
import { aboutNamesake, codesOfNamesakes, isPerson, othersIn } from '../../people.ts';
import { findChat, state } from '../../state.ts';
import { segments } from '../../ui/controls.ts';
import { fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon, iconButton } from '../../ui/icons.ts';
import { settingRow, switchRow } from '../../ui/setting-row.ts';
import { t } from '../../ui/texts.ts';
import { onlyDocuments } from '../texts.ts';
import { accessLog } from './access-log.ts';
import { deviceName, sharing } from './sharing.ts';

const section = (title: string, content: Html): Html =>
  html`<section aria-label="${title}"><h3 class="section-label">${title}</h3>${content}</section>`;
const button = (what: string, text: string, look = 'small'): Html =>
  html`<button class="button ${look}" data-key="${what}" data-do="${what}">${text}</button>`;

export const sharingSections = (config: ShareConfigView): Html => html`
  ${switchRow(
    'shareMaster',
    { icon: 'folder-open', title: t('share.master'), note: t('share.masterHint') },
    { on: config.enabled },
  )}
  <p class="notice">${icon('shield-check', 16)}${t('share.intro')}</p>
  <div class="sharing-rest" ${!config.enabled && html`data-off`}>
    ${section(t('share.folders'), folders(config.shares))}
    ${section(t('share.acl.title'), access(config.acl))}
    ${section(
      t('share.approve.title'),
      switchRow(
        'shareApprove',
        { icon: 'fingerprint', title: t('share.approve.toggle'), note: t('share.approve.hint') },
        { on: config.approve },
      ),
    )}
    ${section(t('share.limit.title'), speed(config.limits.mbps))}
    ${section(t('share.dev.title'), devices(config))}
  </div>`;

const folders = (shares: SharedFolder[]): Html => html`
  ${shares.length ? shares.map(folderRow) : html`<p class="dialog-text">${t('share.folder.empty')}</p>`}
  <p class="meta">${t('share.acl.allFolders')}</p>
  <div class="sharing-buttons">
    <button class="button small" data-do="add">${icon('folder-plus', 16)}${t('share.folder.add')}</button>
    <button class="button small" data-do="addTemplates">${icon('library', 16)}${t('share.folder.addTemplates')}</button>
  </div>
  <p class="meta">${onlyDocuments()} ${t('share.chatFiles')}</p>`;

function folderRow({ id, label, path, kind, enabled }: SharedFolder): Html {
  const files = sharing.stats?.files[id];
  const isMissing = files === null;
  const isTemplates = kind === 'templates';
  const n = fmtCount(files?.count ?? 0);
  return html`
    <div class="setting sharing-folder" data-key="${id}" data-folder="${id}" ${!enabled && html`data-off`}>
      ${icon(isMissing ? 'triangle-alert' : isTemplates ? 'library' : 'folder', 18)}
      <div class="file-facts">
        <span class="sharing-name"><span class="ellipsis" title="${label}">${label}</span>${isTemplates && html`<span class="chip">${t('share.folder.kindTemplates')}</span>`}</span>
        <span class="meta ellipsis" title="${path}">${path}</span>
        ${isMissing && html`<span class="error">${t('share.folder.missing')}</span>`}
        ${files && html`<span class="meta">${t(files.truncated ? 'share.folder.filesMore' : 'share.folder.files', { n })}</span>`}
      </div>
      ${iconButton('pencil', t('share.folder.rename'), html`data-do="rename"`, { size: 16 })}
      ${iconButton('x', t('share.folder.remove'), html`data-do="remove"`, { size: 16 })}
      <input type="checkbox" role="switch" class="switch" aria-label="${t('share.folder.toggle')}: ${label}" ${enabled && 'checked'}>
    </div>`;
}

const MODES = ['known', 'devices', 'groups'] as const;

export const isForNobody = (acl: ShareAccess): boolean => acl.mode !== 'known' && !acl[acl.mode].length;

/** The ticks of each choice are kept, so whoever looks into another one may take them all for chosen. */
const hasOtherTicks = ({ mode, devices, groups }: ShareAccess): boolean =>
  (mode !== 'devices' && devices.length > 0) || (mode !== 'groups' && groups.length > 0);

function access(acl: ShareAccess): Html {
  const { mode } = acl;
  const warnings = [
    isForNobody(acl) && t('share.acl.nobody'),
    hasOtherTicks(acl) && t('share.acl.onlyThis', { mode: t(`share.acl.${mode}`) }),
  ].filter(Boolean);
  return html`
    ${segments('mode', MODES, mode, known => t(`share.acl.${known}`), t('share.acl.title'))}
    <p class="meta">${t(`share.acl.hint.${mode}`)} ${t('share.acl.allFolders')}</p>
    ${mode !== 'known' && picks(mode, acl[mode])}
    ${warnings.length > 0 && html`<p class="notice warn">${icon('triangle-alert', 16)}${warnings.join(' ')}</p>`}`;
}

/** Who was chosen and isn't there any more can still be left out. */
function picks(mode: 'devices' | 'groups', chosen: string[]): Html {
  const isThere =
    mode === 'devices'
      ? isPerson
      : (chat: (typeof state.chats)[number]) => chat.kind === 'group' && !chat.left;
  const names = new Map(state.chats.filter(isThere).map(({ id, name }) => [id, name || id]));
  for (const id of chosen) if (!names.has(id)) names.set(id, deviceName(id));
  const codes = codesOfNamesakes();
  if (!names.size)
    return html`<p class="meta">${t(mode === 'devices' ? 'share.acl.noDevices' : 'share.acl.noGroups')}</p>`;
  return html`
    <div class="sharing-picks" data-key="${mode}">${[...names].map(
      ([id, name]) => html`
        <label data-key="${id}" title="${name}"><input type="checkbox" class="check" value="${id}" ${chosen.includes(id) && 'checked'}><span class="file-facts"><span class="ellipsis">${name}</span>${codes.has(id) && html`<span class="meta">${aboutNamesake(id, codes)}</span>`}</span></label>`,
    )}</div>`;
}

const speed = (mbps: number): Html =>
  settingRow(
    { icon: 'download', title: t('share.limit.hint') },
    html`<span class="sharing-speed"><input class="input" id="shareMbps" inputmode="decimal" value="${mbps}" aria-label="${t('share.limit.title')}"> MB/s</span>`,
  );

/** Whoever was allowed to look still has to be among those who may. */
const isChosen = ({ mode, devices, groups }: ShareAccess, deviceId: string): boolean =>
  ({
    known: () => true,
    devices: () => devices.includes(deviceId),
    groups: () =>
      groups
        .map(findChat)
        .some(group => !group?.left && othersIn(group).some(one => one.deviceId === deviceId)),
  })[mode]();

function devices({ approvals, acl }: ShareConfigView): Html {
  const { waiting } = sharing;
  const newestFirst = approvals.toSorted((a, b) => b.ts - a.ts);
  return html`
    ${waiting.map(waitingRow)}${newestFirst.map(approval => deviceRow(approval, isChosen(acl, approval.deviceId)))}
    ${!waiting.length && !approvals.length && html`<p class="dialog-text">${t('share.dev.empty')}</p>`}
    <div class="sharing-buttons">${button('revokeAll', t('share.dev.revokeAll'), 'small danger')}</div>`;
}

const codeLine = (code: string): Html =>
  html`<span class="meta">${t('share.req.fpLabel')}: <b class="selectable">${code}</b></span>`;

const waitingRow = ({ deviceId, name, fpShort }: ShareRequest): Html => html`
  <div class="setting sharing-device" data-key="waiting ${deviceId}" data-device="${deviceId}" data-code="${fpShort}">
    ${icon('hourglass', 18)}
    <div class="file-facts">
      <span class="ellipsis" title="${name}">${deviceName(deviceId, name)}</span>
      <span class="chip warn">${t('share.dev.pending')}</span>
      ${codeLine(fpShort)}
    </div>
    ${button('deny', t('share.dev.deny'))}${button('allow', t('share.dev.allow'), 'small soft')}
  </div>`;

function deviceRow(approval: ShareApproval, isChosen: boolean): Html {
  const { deviceId, name, fpShort: code, state: decision, stale } = approval;
  const isDenied = decision === 'deny';
  const badge = isDenied ? 'denied' : stale ? 'stale' : isChosen ? 'allowed' : 'notChosen';
  const look = { denied: 'seal', stale: 'warn', notChosen: 'warn', allowed: 'ok' }[badge];
  return html`
    <div class="setting sharing-device" data-key="${deviceId}" data-device="${deviceId}" data-code="${code}">
      ${icon('user', 18)}
      <div class="file-facts">
        <span class="ellipsis" title="${name}">${deviceName(deviceId, name)}</span>
        <span class="chip ${look}">${t(`share.dev.${badge}`, { list: t('share.acl.title') })}</span>
        ${code && codeLine(code)}
      </div>
      ${isDenied ? button('allow', t('share.dev.allow')) : html`${button('deny', t('share.dev.deny'))}${button('revoke', t('share.dev.revoke'))}`}
      ${button('reset', t('share.dev.reset'))}
    </div>`;
}

export function logSection(): Html {
  const { entries, onlyDownloads, hasMore, isLoading } = accessLog;
  const today = sharing.stats?.today;
  return section(
    t('share.log.title'),
    html`
      <div class="sharing-log-head">
        <span class="meta">${today && t('share.log.today', { ...today })}</span>
        <button class="filter-chip" data-do="onlyDownloads" aria-pressed="${String(onlyDownloads)}">${t('share.log.onlyGet')}</button>
        ${button('clear', t('share.log.clear'))}
      </div>
      <p class="meta">${t('share.log.privacy')}</p>
      <ul class="accesses"></ul>
      ${!entries.length && html`<p class="dialog-text">${t(isLoading ? 'share.log.loading' : 'share.log.empty')}</p>`}
      ${hasMore && html`<button class="button small" data-do="more" ${isLoading && 'disabled'}>${t('share.log.more')}</button>`}`,
  );
}
