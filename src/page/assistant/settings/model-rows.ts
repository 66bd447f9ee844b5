/** The models that can be fetched, each with what can be done about it now. */
import type { GenCatalog, GenModel, HardwareInfo, ModelKind } from '../../../shared/bridge/assistant.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { modelProgress } from '../../content/model-progress.ts';
import { type Coming, keyOf, modelInUse, models } from '../../shell/ai-models.ts';
import { type Html, html } from '../../ui/html.ts';
import { t, textOf } from '../../ui/texts.ts';

interface Row {
  kind: ModelKind;
  genId?: string;
  name: string;
  tags?: Html;
  facts: string;
  warning?: string | false | null;
  damaged?: true;
  isInUse?: boolean;
  /** Nothing works before this one is here. */
  isNext?: boolean;
  /** What stands there once the model is here. */
  ready: Html | false;
}

function modelRow({ kind, genId, name, tags, facts, warning, damaged, isInUse, isNext, ready }: Row): Html {
  const key = keyOf({ kind, genId });
  const coming = models.coming.get(key);
  const failure = models.failures.get(key) ?? (damaged && !ready && !coming && 'ai.fileDamaged');
  return html`
    <li class="setting ai-model" data-key="${key}" data-kind="${kind}" data-gen="${genId}" aria-current="${String(!!isInUse)}">
      <span class="setting-text">
        <span class="ai-name">${name}${tags}</span>
        <small class="meta">${facts}</small>
        ${warning && html`<small class="meta ai-warning">${warning}</small>`}
        ${failure && html`<small class="error" role="alert">${textOf(failure)}</small>`}
        ${coming && modelProgress(coming, name)}
      </span>
      <span class="ai-buttons">${ready || buttons(kind, name, coming, isNext)}</span>
    </li>`;
}

function buttons(kind: ModelKind, name: string, coming: Coming | undefined, isNext?: boolean): Html | false {
  // "Cancel" takes the place of "Download", and so its focus.
  const button = (act: string, look: string | false | undefined, text: string) =>
    html`<button class="button small ${look}" data-act="${act}" data-key="${act === 'pick' ? 'pick' : 'download'}"
      aria-label="${text}: ${name}">${text}</button>`;
  if (coming) return coming !== 'copied' && button('cancel', '', t('settings.aiModelCancel'));
  return html`
    ${button('pick', 'text', t(kind === 'stt' ? 'ai.sttPick' : 'settings.aiModelPick'))}
    ${button('download', isNext && 'solid', t('settings.aiModelDownload'))}`;
}

const status = (text: TextKey) => html`<span class="setting-value">${t(text)}</span>`;

const NAMES = { embed: 'settings.aiModelEmbed', stt: 'ai.sttName' } as const;

/** A model that has no others beside it. */
export function singleModel(kind: 'embed' | 'stt'): Html | false {
  const known = models.status.find(one => one.kind === kind);
  if (!known) return false;
  return html`<ul>${modelRow({
    kind,
    name: t(NAMES[kind]),
    facts: known.ready || known.damaged ? '' : t('settings.aiModelSize', { mb: known.sizeMB }),
    damaged: known.damaged,
    isNext: kind === 'embed' && modelInUse()?.ready,
    ready: known.ready && status('settings.aiModelReady'),
  })}</ul>`;
}

const TIERS = {
  tiny: 'ai.tierTiny',
  light: 'ai.tierLight',
  standard: 'ai.tierStandard',
  strong: 'ai.tierStrong',
} as const;
const WARNINGS = { ram: 'ai.warnRam', slow: 'ai.warnSlow' } as const;

/** In gigabytes from one on, with one decimal. */
export const sizeText = (mb: number): string => (mb < 1024 ? `${mb} MB` : `${(mb / 1024).toFixed(1)} GB`);

/** The models that can write; one of them is in use. */
export function catalogRows({ models, selected, recommended }: GenCatalog): Html {
  const isAnyReady = models.some(({ id, ready }) => ready && id === selected);
  return html`<ul>${models.map((model: GenModel) => {
    const isInUse = model.id === selected;
    const isRecommended = model.id === recommended.id;
    return modelRow({
      kind: 'gen',
      genId: model.id,
      name: model.label,
      tags: html`
        ${isRecommended && html`<span class="chip ok">${t('ai.tagRecommended')}</span>`}
        ${model.experimental && html`<span class="chip warn">${t('ai.tagExperimental')}</span>`}`,
      facts: `${t(TIERS[model.tier])} · ${sizeText(model.sizeMB)}`,
      warning: model.warning && t(WARNINGS[model.warning]),
      damaged: model.damaged,
      isInUse,
      isNext: isRecommended && !isAnyReady,
      ready:
        model.ready &&
        (isInUse
          ? status('ai.genInUse')
          : html`<button class="button small" data-act="use" aria-label="${t('ai.genUse')}: ${model.label}">${t('ai.genUse')}</button>`),
    });
  })}</ul>`;
}

/** What this computer has, and which model suits it. */
export function hardwareText({ hw, models, recommended }: GenCatalog): string {
  const suits = models.find(({ id }) => id === recommended.id);
  const line = t('ai.hwLine', { gpu: gpuText(hw.gpu), cores: hw.cores, ram: hw.ramGB });
  return suits ? `${line}\n${t('ai.hwRecommend', { model: suits.label })}` : line;
}

export function gpuText(gpu: HardwareInfo['gpu']): string {
  if (!gpu) return t('ai.hwNoGpu');
  const gb = gpu.vramMB / 1024;
  return `${gpu.name} ${Number.isInteger(gb) ? gb : gb.toFixed(1)} GB`;
}
