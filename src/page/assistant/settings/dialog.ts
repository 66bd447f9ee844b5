/** Where AI runs, and the models for it. Every control saves on its own; the back end answers what holds then. */
import type { AiConfigPatch, AiMode, ModelKind } from '../../../shared/bridge/assistant.ts';
import { cancelDownload, getModel, loadModels, modelsChanged, useModel } from '../../shell/ai-models.ts';
import { aiHasAnswered, aiSettings, takeAiConfig } from '../../shell/ai-readiness.ts';
import { API, answerOf, isDemo, quietly, stateChanged } from '../../state.ts';
import { type Dialog, openDialog } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t, textOf } from '../../ui/texts.ts';
import { appToast, tellDemo } from '../../ui/toast.ts';
import { CLOUD, LOCAL } from './providers.ts';
import { aiSections, type Shown } from './sections.ts';
import './dialog.css';

let dialog: Dialog | null = null;
let shown: Shown | null = null;
/** The list of models, which may take seconds. */
let loading: Promise<void>;

const drawSoon = everyFrame(draw);
function draw() {
  const root = dialog?.body.querySelector<HTMLElement>('.ai-settings');
  if (!root || !shown) return;
  render(root, aiSections(shown));
  if (document.activeElement === document.body) root.focus({ preventScroll: true }); // its button is gone
}

export function setUpAiSettings() {
  modelsChanged.on(drawSoon);
  stateChanged.on(drawSoon);
  aiSettings.open = () => openAiConfig();
}

/** `closed` is for whoever shows the status beside the way here. */
export async function openAiConfig(closed?: () => void) {
  if (isDemo) return tellDemo();
  if (dialog) return;
  shown = null;
  const own = openDialog({
    id: 'aiCfgOverlay',
    width: 620,
    title: t('ai.cfgTitle'),
    body: html`<div class="ai-settings" tabindex="-1" autofocus></div>`,
    actions: [{ text: t('settings.close') }],
    clickOutside: true,
    closed() {
      // A field saves when it is left, but not when it goes.
      const isTyping = fields().some(({ value, defaultValue }) => value !== defaultValue);
      const saved = isTyping && change(typedIn());
      dialog = null;
      void Promise.resolve(saved).then(closed);
    },
  });
  dialog = own;
  listen(own);
  loading = loadModels();
  const consent = quietly(API.ai.docCloudGet());
  const config = await API.ai.getConfig();
  const always = !!(await consent)?.always;
  if (dialog !== own) return;
  shown = { config, cloudUrl: config.cloudUrl, always, keyNotKept: false, test: null };
  takeAiConfig(config);
  draw();
}

function listen({ body }: Dialog) {
  on(body, 'click', {
    '[data-mode]': async ({ dataset }) => {
      await change({ mode: dataset.mode as AiMode });
      if (dataset.mode === 'builtin') await loading;
      draw();
      // What is to be done next.
      if (shown!.config.mode === dataset.mode)
        body.querySelector('.ai-panel')?.scrollIntoView({ block: 'nearest' });
    },
    '[data-preset]': ({ dataset }) => fillIn(dataset.preset!),
    '#aiTest': tryConnection,
    '[data-act]': button => {
      const { kind, gen } = button.closest<HTMLElement>('.ai-model')!.dataset;
      return press(button.dataset.act!, kind as ModelKind, gen || undefined);
    },
  });
  on(body, 'input', {
    '[name="cloudUrl"]': field => {
      shown!.cloudUrl = (field as HTMLInputElement).value.trim();
      draw();
    },
  });
  on(body, 'change', {
    '#aiDocConsent': async field => {
      const answer = await answerOf(API.ai.docCloudSet((field as HTMLInputElement).checked));
      if (answer) shown!.always = answer.always;
      (field as HTMLInputElement).checked = shown!.always;
    },
    '.input': () => change(typedIn()),
  });
  on(body, 'keydown', {
    '.input': (_, event) => event.key === 'Enter' && !event.isComposing && change(typedIn()),
  });
}

const fields = () => [...dialog!.body.querySelectorAll<HTMLInputElement>('.field > .input')];
/** The texts of the open panel; an empty key leaves the stored one. */
const typedIn = (): AiConfigPatch =>
  Object.fromEntries(fields().map(({ name, value }) => [name, value.trim()]));

/** Each change makes what is known of the last test untrue, and its answer too, if that is still to come. */
let tests = 0;

async function change(patch: AiConfigPatch) {
  tests++;
  const config = await answerOf(API.ai.setConfig(patch));
  if (!config || !shown) return;
  const { keyNotKept = false, ...rest } = config;
  aiHasAnswered({ ok: true }); // what failed before says nothing of the new settings
  takeAiConfig(rest);
  Object.assign(shown, { config: rest, cloudUrl: rest.cloudUrl, keyNotKept, test: null });
  if (!dialog) return void (keyNotKept && appToast(t('ai.keyNotKept')));
  draw();
  // The key is where it belongs, and needn't stay here.
  const key = dialog.body.querySelector<HTMLInputElement>('[name="cloudKey"]');
  if (key?.value && key.value.trim() === patch.cloudKey && !keyNotKept) key.value = '';
}

async function fillIn(name: string) {
  await change([...LOCAL, ...CLOUD].find(provider => provider.name === name)!.settings);
  const next = shown?.config.mode === 'cloud' ? 'cloudKey' : 'localModel';
  dialog?.body.querySelector<HTMLElement>(`[name="${next}"]`)?.focus();
}

async function tryConnection() {
  await change(typedIn());
  const own = ++tests;
  const tell = (test: Shown['test']) => {
    if (own !== tests || !shown) return;
    shown.test = test;
    draw();
  };
  tell({ text: t('settings.aiTesting') });
  const result = (await quietly(API.ai.test())) ?? { ok: false, error: 'ai.err.network' };
  if (own === tests) aiHasAnswered(result);
  if (result.ok) {
    const config = await quietly(API.ai.getConfig()); // the address may have been completed
    if (config && shown && own === tests) {
      takeAiConfig(config);
      Object.assign(shown, { config, cloudUrl: config.cloudUrl });
    }
    return tell({ text: t('settings.aiTestOk'), look: 'ok' });
  }
  tell({ text: t('settings.aiTestFail', { err: textOf(result.error) }), look: 'error' });
}

async function press(act: string, kind: ModelKind, genId?: string) {
  if (act === 'cancel') return cancelDownload({ kind, genId });
  if (act === 'use') return useModel(genId!);
  const result = await getModel({ kind, genId }, act as 'download' | 'pick');
  // It takes long enough to close the dialog and go on working.
  if (result && !dialog) appToast(result.ok ? t('ai.modelHere') : textOf(result.error));
}
