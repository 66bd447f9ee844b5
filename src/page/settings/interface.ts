import type { ThemeChoice } from '../../shared/bridge/shell.ts';
import { LOCALES } from '../../shared/texts.ts';
import { nearestZoom } from '../../shared/zoom.ts';
import { leaveScreen } from '../shell/modes.ts';
import { applyThemeChoice, currentTheme } from '../shell/theme.ts';
import { API } from '../state.ts';
import { segments } from '../ui/controls.ts';
import { openDialog } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { icon, iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { buttonRow, settingRow } from '../ui/setting-row.ts';
import { currentLocale, setLocale, t, textOf } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';

const THEMES = ['light', 'dark', 'system'] as const satisfies ThemeChoice[];
const THEME_TEXTS = {
  light: 'settings.themeLight',
  dark: 'settings.themeDark',
  system: 'settings.themeSystem',
} as const;

const languageName = (locale: string) => textOf(`lang.${locale}`);

export async function interfaceSection(root: HTMLElement) {
  const settings = await API.getUiSettings();
  on(root, 'click', {
    '[data-theme]': async ({ dataset }) => {
      await applyThemeChoice(dataset.theme as ThemeChoice);
      draw();
    },
    '[data-zoom]': async ({ dataset }) => {
      settings.zoom = nearestZoom(settings.zoom + Number(dataset.zoom)); // the next press goes on from here
      draw();
      await API.setZoom(settings.zoom);
    },
    '#settingsLanguage': chooseLanguage,
    '#settingsFolder': async () => {
      const before = settings.downloadDir;
      settings.downloadDir = await API.pickDownloadDir();
      draw();
      if (settings.downloadDir !== before && (await isShared(settings.downloadDir)))
        appToast(t('settings.downloadDirShared'));
    },
  });

  function draw() {
    const theme = t('settings.themeLabel');
    const [smaller, larger] = [t('settings.zoomOut'), t('settings.zoomIn')];
    render(
      root,
      html`
        ${settingRow(
          { icon: 'sun-moon', title: theme },
          segments('theme', THEMES, currentTheme, each => t(THEME_TEXTS[each]), theme),
        )}
        ${settingRow(
          { icon: 'zoom-in', title: t('settings.zoomLabel') },
          html`<span class="zoom">
            ${iconButton('minus', smaller, html`data-zoom="-10" data-steps`, { size: 16 })}
            <output>${settings.zoom}%</output>
            ${iconButton('plus', larger, html`data-zoom="10" data-steps`, { size: 16 })}
          </span>`,
        )}
        ${buttonRow('settingsLanguage', { icon: 'languages', title: t('settings.languageLabel') }, languageName(currentLocale))}
        ${buttonRow('settingsFolder', { icon: 'folder', title: t('settings.downloadDirLabel'), note: settings.downloadDir })}
      `,
    );
  }
  draw();
}

async function isShared(folder: string): Promise<boolean> {
  const sharing = await API.fm.share.get();
  return sharing.enabled && sharing.shares.some(({ path, enabled }) => enabled && path === folder);
}

function chooseLanguage() {
  const { body } = openDialog({
    title: t('lang.modalTitle'),
    body: html`<div>${LOCALES.map(
      locale => html`
        <label class="row choice" lang="${locale}">
          <input type="radio" class="unseen" name="language" value="${locale}" ${locale === currentLocale && html`checked autofocus`}>
          ${languageName(locale)}${icon('check', 18)}
        </label>`,
    )}</div>`,
    actions: [
      { text: t('modal.cancel') },
      {
        text: t('lang.ok'),
        look: 'solid',
        async press() {
          const chosen = body.querySelector<HTMLInputElement>(':checked')!.value;
          if (chosen === currentLocale) return;
          if (!(await leaveScreen())) return false;
          await setLocale(chosen);
        },
      },
    ],
  });
}
