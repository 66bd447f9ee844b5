import { openDiagnosis } from '../shell/diagnosis.ts';
import { API, answerOf, isDemo, state } from '../state.ts';
import { confirmModal, tellModal } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { buttonRow, switchRow } from '../ui/setting-row.ts';
import { forgetAll } from '../ui/storage.ts';
import { t } from '../ui/texts.ts';
import { tellDemo } from '../ui/toast.ts';

export function advancedSection(root: HTMLElement) {
  const { me } = state;
  if (!me) return;
  const has = (part: (typeof me.lacks)[number]) => !me.lacks.includes(part);
  const login = has('login');
  const shortcuts = has('shortcuts');
  render(
    root,
    html`
      ${switchRow(
        'autostart',
        {
          icon: 'power',
          title: t('settings.autostartLabel'),
          note: login ? !has('tray') && t('settings.noTray') : t('settings.notHere'),
        },
        { on: me.autostart, disabled: !login },
      )}
      ${switchRow(
        'quickCapture',
        {
          icon: 'keyboard',
          title: t('settings.quickCaptureLabel'),
          note: !shortcuts && t('settings.notHere'),
        },
        { on: shortcuts && me.quickCapture, disabled: !shortcuts },
      )}
      ${buttonRow('settingsDiag', { icon: 'network', title: t('settings.diagLabel') })}
      ${buttonRow('settingsSweep', { icon: 'radar', title: t('settings.sweepLabel') })}
      ${buttonRow('factoryReset', { icon: 'trash-2', title: t('settings.factoryReset') })}
    `,
  );
  on(root, 'change', {
    '#autostart': async field => {
      const input = field as HTMLInputElement;
      me.autostart = (await answerOf(API.setAutostart(input.checked))) ?? me.autostart;
      input.checked = me.autostart;
    },
    '#quickCapture': async field => {
      const input = field as HTMLInputElement;
      const wanted = input.checked;
      const works = await answerOf(API.setQuickCapture(wanted));
      // Keys that another program holds stay wanted: the next start tries again.
      if (works !== null) me.quickCapture = wanted;
      input.checked = me.quickCapture;
      if (works === false && wanted) await tellModal({ title: t('quick.title'), desc: t('quick.keyBusy') });
    },
  });
  on(root, 'click', {
    '#settingsDiag': () => openDiagnosis(),
    '#settingsSweep': () => openDiagnosis({ sweep: true }),
    '#factoryReset': eraseAll,
  });
}

/** Asks twice. The application then starts again as a new one, and so does this page. */
async function eraseAll() {
  if (isDemo) return tellDemo();
  for (const n of [1, 2] as const) {
    const sure = await confirmModal({
      title: t(`settings.factoryResetConfirm${n}Title`),
      desc: t(`settings.factoryResetConfirm${n}Desc`),
      act: t('settings.factoryReset'),
      destroys: true,
    });
    if (!sure) return;
  }
  forgetAll();
  await API.factoryReset().catch(() => {}); // it ends without an answer
}
