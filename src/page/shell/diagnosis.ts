/** The network check, and the sweep that greets every address of the own range. */
import type { DiagnosisItem } from '../../shared/bridge/shell.ts';
import type { PeerEntry } from '../../shared/people.ts';
import { API, isDemo, quietly } from '../state.ts';
import { type Dialog, openDialog } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { whenQuiet } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import './diagnosis.css';
import { listen } from './events.ts';

/** Devices still answer for a while after the last greeting went out. */
const SWEEP_MS = 10_000;
const LOOK_MS = 1_000;

let dialog: Dialog | null = null;
let rows: DiagnosisItem[] | null = null;
let status = '';

/** Checks the network and shows what it found; with `sweep` it also greets every address of the own range. */
export async function openDiagnosis(options: { sweep?: boolean } = {}) {
  rows = null;
  status = '';
  dialog = openDialog({
    id: 'diagOverlay',
    width: 480,
    title: t('diag.modalTitle'),
    actions: [
      {
        text: t('diag.sweepBtn'),
        press: async () => {
          await sweep();
          return false;
        },
      },
      { text: t('diag.close'), look: 'solid' },
    ],
    closed: () => {
      dialog = null;
    },
  });
  dialog.body.ariaLive = 'polite'; // screen readers tell what the check finds
  draw();
  if (options.sweep) void sweep();
  await check();
}

let checks = 0;
let lastShown = 0;

async function check() {
  if (!dialog) return;
  const own = ++checks;
  const found = await quietly(API.diagnose());
  if (own < lastShown) return; // without a cable it takes longer than the next one
  lastShown = own;
  rows = found ?? [];
  if (found) draw();
  else say(t('app.failed'));
}

/** Somebody tries cables while it is open. */
export function setUpDiagnosis() {
  const checkAgain = whenQuiet(check, LOOK_MS);
  for (const change of ['online', 'offline']) addEventListener(change, () => checkAgain());
  listen(API.onPeerUpdated, () => checkAgain());
}

let isSweeping = false;

async function sweep() {
  if (isDemo) return say(t('diag.demoDetail'));
  if (isSweeping) return;
  isSweeping = true;
  const begun = Date.now();
  let found = 0;
  say(t('diag.sweeping', { n: found }));
  const isOut = (await quietly(API.sweepNetwork())) !== null;
  while (isOut && Date.now() < begun + SWEEP_MS) {
    found = (await heardSince(begun)).length;
    say(t('diag.sweeping', { n: found }));
  }
  isSweeping = false;
  void check();
  say(isOut ? t('diag.swept', { n: found }) : t('app.failed'));
}

/** Waits a moment, and answers who was heard since then. No event tells of a device that was online before. */
export async function heardSince(time: number): Promise<PeerEntry[]> {
  await new Promise(resolve => setTimeout(resolve, LOOK_MS));
  return ((await quietly(API.getPeers())) ?? []).filter(({ lastSeen }) => lastSeen >= time);
}

function say(text: string) {
  status = text;
  draw();
  document.getElementById('diagStatus')?.scrollIntoView({ block: 'nearest' }); // a small window doesn't hold it all
}

function draw() {
  if (!dialog) return;
  render(
    dialog.body,
    html`
      ${rows ? html`<ul class="diag-rows">${rows.map(diagnosisRow)}</ul>` : html`<p class="dialog-text">${t('diag.checking')}</p>`}
      ${status && html`<p class="meta" id="diagStatus" role="status">${status}</p>`}
    `,
  );
}

function diagnosisRow({ label, ok, detail }: DiagnosisItem) {
  const [look, name] =
    ok === true
      ? (['passed', 'circle-check'] as const)
      : ok === false
        ? (['failed', 'circle-x'] as const)
        : (['neutral', 'info'] as const);
  return html`
    <li class="diag-row ${look}">
      ${icon(name, 18)}
      <div><b>${label}</b><p class="meta selectable">${detail}</p></div>
    </li>`;
}
