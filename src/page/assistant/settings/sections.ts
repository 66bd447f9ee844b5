/** What stands in the dialog of the AI settings, from top to bottom. */

import { isRestrictedProviderUrl } from '../../../shared/assistant.ts';
import type { AiConfig, AiMode } from '../../../shared/bridge/assistant.ts';
import { keysOf } from '../../../shared/keys.ts';
import { isPrivateAiUrl } from '../../../shared/private-address.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { models } from '../../shell/ai-models.ts';
import { aiLeavesOffice } from '../../shell/ai-readiness.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { switchRow } from '../../ui/setting-row.ts';
import { t } from '../../ui/texts.ts';
import { catalogRows, hardwareText, singleModel } from './model-rows.ts';
import { CLOUD, LOCAL } from './providers.ts';
import { shownStatus } from './status.ts';

/** What the dialog shows. */
export interface Shown {
  config: AiConfig;
  /** The cloud address as it is being typed. */
  cloudUrl: string;
  /** Document text goes to an AI outside the office without a question each time. */
  always: boolean;
  keyNotKept: boolean;
  /** What came of the last test. */
  test: { text: string; look?: 'ok' | 'error' } | null;
}

interface Mode {
  icon: IconName;
  name: TextKey;
  text: TextKey;
  tag?: { text: TextKey; look: string };
}
const PRIVATE = { text: 'ai.tagPrivate', look: 'ok' } as const;
const MODES: Record<AiMode, Mode> = {
  off: { icon: 'power', name: 'settings.aiOff', text: 'ai.modeOffDesc' },
  builtin: { icon: 'cpu', name: 'settings.aiBuiltin', text: 'ai.modeBuiltinDesc', tag: PRIVATE },
  local: { icon: 'server', name: 'settings.aiLocal', text: 'ai.modeLocalDesc', tag: PRIVATE },
  cloud: {
    icon: 'cloud',
    name: 'settings.aiCloud',
    text: 'ai.modeCloudDesc',
    tag: { text: 'ai.tagCloud', look: 'warn' },
  },
};

export function aiSections(shown: Shown): Html {
  const { mode } = shown.config;
  const status = shownStatus();
  return html`
    <p class="dialog-text">${t('ai.cfgIntro')}</p>
    <p role="status"><span class="chip ${status.look}" id="aiStatus">${t(status.text)}</span></p>
    <div class="ai-modes" role="group" aria-label="${t('ai.modesLabel')}">${keysOf(MODES)
      .filter(each => each !== 'cloud' || !shown.config.policyLockCloud)
      .map(each => modeCard(each, each === mode))}</div>
    ${mode === 'builtin' && builtinPanel()}
    ${mode === 'local' && localPanel(shown)}
    ${mode === 'cloud' && cloudPanel(shown)}
    <section>${switchRow(
      'aiDocConsent',
      { icon: 'file-text', title: t('ai.docConsent.setting'), note: t('ai.docConsent.settingDesc') },
      { on: shown.always },
    )}</section>
    ${speechSection()}
  `;
}

/** Only once there is a model to get. */
function speechSection(): Html | false {
  const model = singleModel('stt');
  return (
    model &&
    html`
    <section aria-label="${t('ai.sttTitle')}">
      <h3 class="section-label">${t('ai.sttTitle')} <span class="chip ok">${t('ai.tagPrivate')}</span></h3>
      <p class="dialog-text">${t('ai.sttDesc')}</p>
      ${model}
    </section>`
  );
}

function modeCard(mode: AiMode, isChosen: boolean): Html {
  const { icon: sign, name, text, ...rest } = MODES[mode];
  // Somebody has typed in another address than one of the office.
  const tag = isChosen && aiLeavesOffice() ? MODES.cloud.tag : rest.tag;
  return html`
    <button class="row ai-mode" data-mode="${mode}" aria-pressed="${String(isChosen)}">
      ${icon(sign, 18)}
      <span class="row-text">
        <span class="ai-name">${t(name)}${tag && html`<span class="chip ${tag.look}">${t(tag.text)}</span>`}</span>
        <small class="meta">${t(text)}</small>
      </span>
      ${isChosen && icon('check', 18)}
    </button>`;
}

function builtinPanel(): Html {
  const { catalog } = models;
  return html`
    <section class="ai-panel" data-key="builtin" aria-label="${t('settings.aiBuiltin')}">
      <p class="dialog-text">${t('settings.aiBuiltinDesc')}</p>
      <p class="meta ai-computer">${catalog ? hardwareText(catalog) : t('ai.hwChecking')}</p>
      <h3 class="section-label">${t('ai.genTitle')}</h3>
      ${catalog && catalogRows(catalog)}
      <h3 class="section-label">${t('ai.embedTitle')}</h3>
      ${singleModel('embed')}
    </section>`;
}

const field = (name: string, label: TextKey, value: string): Html => html`
  <label class="field">${t(label)}<input class="input" name="${name}" value="${value}" spellcheck="false" autocomplete="off"></label>`;

const presets = (providers: typeof LOCAL): Html => html`
  <div class="ai-presets" role="group" aria-label="${t('ai.presets')}">
    <span class="meta">${t('ai.presets')}</span>
    ${providers.map(({ name }) => html`<button class="filter-chip" data-preset="${name}">${name}</button>`)}
  </div>`;

const test = (result: Shown['test']): Html => html`
  <div class="ai-test">
    <button class="button" id="aiTest">${t('settings.aiTest')}</button>
    <span class="ai-result ${result?.look}" role="status">${result?.text}</span>
  </div>`;

const notice = (text: string): Html =>
  html`<p class="notice warn">${icon('triangle-alert', 18)}<span>${text}</span></p>`;

const localPanel = ({ config, test: result }: Shown): Html => html`
  <section class="ai-panel" data-key="local" aria-label="${t('settings.aiLocal')}">
    <p class="dialog-text">${t('ai.localHint')}</p>
    ${presets(LOCAL)}
    ${field('localUrl', 'ai.address', config.localUrl)}
    ${config.localUrl && !isPrivateAiUrl(config.localUrl) && notice(t(config.policyLockCloud ? 'ai.err.policy' : 'ai.localIsPublic'))}
    ${field('localModel', 'ai.model', config.localModel)}
    ${test(result)}
  </section>`;

function cloudPanel({ config, cloudUrl, keyNotKept, test: result }: Shown): Html {
  const server = URL.canParse(cloudUrl) && new URL(cloudUrl).host;
  const warning = t('settings.aiCloudWarn', { server: server || t('settings.aiCloudProviderUnknown') });
  const hint = t(config.cloudKeySet ? 'settings.aiCloudKeySaved' : 'settings.aiCloudKeyPlaceholder');
  return html`
    <section class="ai-panel" data-key="cloud" aria-label="${t('settings.aiCloud')}">
      ${notice(warning)}
      ${presets(CLOUD)}
      ${isRestrictedProviderUrl(cloudUrl) && html`<p class="meta">${t('ai.cloudClaudeNote')}</p>`}
      ${field('cloudUrl', 'ai.address', config.cloudUrl)}
      <label class="field">${t('ai.key')}
        <input class="input" name="cloudKey" type="password" placeholder="${hint}" autocomplete="new-password"
          aria-invalid="${String(keyNotKept)}">
        ${keyNotKept && html`<span class="error" role="alert">${t('ai.keyNotKept')}</span>`}
      </label>
      ${field('cloudModel', 'ai.model', config.cloudModel)}
      ${test(result)}
      <p class="dialog-text">${t('ai.cloudSearch')}</p>
      ${singleModel('embed')}
    </section>`;
}
