/** Asks the user, wherever they are, whether a colleague may look at this computer's documents. */
import type { ShareRequest } from '../../../shared/bridge/shares.ts';
import { shorten } from '../../../shared/cut.ts';
import { nameNow } from '../../people.ts';
import { API, quietly } from '../../state.ts';
import { openDialog, pressableSoon } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { changed, isAnyShared, loadFigures, sharing } from './sharing.ts';

const MOST_AT_START = 20;
/** So that a second question isn't taken for the first. */
const PAUSE_MS = 150;

/** By their devices, in the order in which they came; the first one is being asked about. */
const requests = new Map<string, ShareRequest>();
let isAsking = false;

const nameOf = ({ name, deviceId }: ShareRequest, length = 40) =>
  shorten(nameNow(deviceId, name) || deviceId, length);

export async function followRequests() {
  API.fm.share.onRequest(request => {
    if (requests.get(request.deviceId)?.fpShort === request.fpShort) return;
    requests.set(request.deviceId, request);
    appToast(t('share.req.toast', { name: nameOf(request) }));
    void loadFigures();
    askNext();
  });
  const waiting = (await quietly(API.fm.share.getPending())) ?? [];
  for (const request of waiting.slice(0, MOST_AT_START)) requests.set(request.deviceId, request);
  if (requests.size) appToast(t('share.req.pendingToast', { n: requests.size }));
  askNext();
}

/**
 * No button has the focus at first: the user may be typing, and no key that was meant for the text may let anybody in.
 * Escape puts it off.
 */
function askNext() {
  const [request] = requests.values();
  if (!request || isAsking) return;
  isAsking = true;
  const { element } = openDialog({
    id: 'shareReqOverlay',
    urgency: 1,
    title: t('share.req.title', { name: nameOf(request, 60) }),
    body: html`
      <p class="dialog-text" tabindex="-1" autofocus>${t('share.req.desc')}</p>
      <p class="sharing-code">${t('share.req.fpLabel')} <b class="selectable">${request.fpShort}</b></p>`,
    actions: [
      {
        text: t('share.req.later'),
        press: () => appToast(t('share.req.waits', { name: nameOf(request), place: t('share.rowTitle') })),
      },
      { text: t('share.req.deny'), look: 'danger', press: () => decide(request, 'deny') },
      { text: t('share.req.allow'), look: 'solid', press: () => decide(request, 'allow') },
    ],
    closed() {
      // With another certificate it is another question.
      if (requests.get(request.deviceId) === request) requests.delete(request.deviceId);
      isAsking = false;
      setTimeout(askNext, PAUSE_MS);
    },
  });
  const readAgain = pressableSoon(element.querySelectorAll<HTMLButtonElement>('.danger, .solid'));
  // It lay below an incoming call until somebody pressed a button there.
  new MutationObserver(readAgain).observe(element, { attributeFilter: ['inert'] });
}

/** A device that was neither let in nor refused is still listed as waiting in the dialog. */
async function decide(request: ShareRequest, decision: 'allow' | 'deny') {
  if (!(await changed(API.fm.share.decide(request.deviceId, decision, request.fpShort)))) return;
  const seesNothing = decision === 'allow' && !isAnyShared(sharing.config!);
  const said = seesNothing ? 'allowedNothing' : decision === 'allow' ? 'allowed' : 'denied';
  appToast(t(`share.req.${said}`, { name: nameOf(request), place: t('share.rowTitle') }));
  await loadFigures();
}
