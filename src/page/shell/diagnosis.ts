/** The network check, and the sweep that greets every address of the own range. */
import type { DiagnosisItem } from '../../shared/bridge/shell.ts';
import { API, isDemo, quietly } from '../state.ts';
import { type Dialog, openDialog } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import './diagnosis.css';

/** Devices still answer for a while after the last greeting went out. */
const SWEEP_MS = 10_000;
const LOOK_MS = 1_000;

let dialog: Dialog | null = null;
let rows: DiagnosisItem[] | null = null;
let status = '';
/** The devices heard since a sweep began; null while none runs. */
let swept: Set<string> | null = null;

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
  const found = await quietly(API.diagnose());
  rows = found ?? [];
  if (found) draw();
  else say(t('app.failed'));
}

async function sweep() {
  if (isDemo) return say(t('diag.demoDetail'));
  const found = new Set<string>();
  const begun = Date.now();
  swept = found;
  say(t('diag.sweeping', { n: 0 }));
  if ((await quietly(API.sweepNetwork())) === null) {
    swept = null;
    return say(t('app.failed'));
  }
  // A device that was online before answers too, but that is no news, and no event tells of it.
  const looking = setInterval(async () => {
    for (const { deviceId, lastSeen } of (await quietly(API.getPeers())) ?? [])
      if (lastSeen >= begun) countSweptPeer(deviceId);
  }, LOOK_MS);
  setTimeout(() => {
    clearInterval(looking);
    if (swept !== found) return; // another one has begun
    swept = null;
    say(t('diag.swept', { n: found.size }));
  }, SWEEP_MS);
}

/** Counts a device that is heard while a sweep runs. */
export function countSweptPeer(deviceId: string) {
  if (!swept) return;
  swept.add(deviceId);
  say(t('diag.sweeping', { n: swept.size }));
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
