import { drawWithState } from '../state.ts';
import { html } from '../ui/html.ts';
import { mark } from '../ui/icons.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { placeToasts } from '../ui/toast.ts';
import './banners.css';
import './frame.css';

const resizer = (id: string) => html`
  <div class="resizer" id="${id}" role="separator" tabindex="0" aria-orientation="vertical"
    title="${t('fm.resize.hint')}" aria-label="${t('fm.resize.hint')}"></div>`;

/**
 * The window's regions. Each screen draws into its own one and owns what is inside; the window mode, as `data-mode` on
 * `app`, decides which of them are seen.
 */
export function drawFrame() {
  render(
    document.body,
    html`
      <header id="titleStrip">
        <div class="strip-mark">${mark}</div>
        <span>${t('app.windowTitle')}</span>
        <span id="appVersion"></span>
      </header>
      <div id="app" data-mode="chat">
        <nav id="rail"></nav>
        <div id="banners">
          <div class="banner" id="storageBanner" role="alert" hidden></div>
          <div class="banner" id="updateBanner" role="status" hidden></div>
        </div>
        <aside id="sidebar">
          <div id="sidebarHead"></div>
          <div class="region" id="chatColumn"></div>
          <div class="region" id="notesColumn"></div>
          <div class="region" id="tasksColumn"></div>
          <div class="region" id="filesColumn"></div>
        </aside>
        ${resizer('notesResizer')}${resizer('filesResizer')}
        <section id="call" aria-label="${t('call.barLabel')}" hidden></section>
        <main id="main">
          <section class="region" id="todayView"></section>
          <section class="region" id="chatView" hidden></section>
          <section class="region" id="emptyState"></section>
          <section class="region" id="notesView"></section>
          <section class="region" id="assistantView"></section>
          <section class="region" id="tasksView"></section>
          <section class="region" id="calendarView"></section>
          <section class="region" id="filesView"></section>
        </main>
        <aside id="rightPanel" hidden></aside>
        ${resizer('panelResizer')}
      </div>
      <div id="overlays"></div>
      <div id="toasts" role="status"></div>
    `,
  );
  drawWithState(placeToasts);
}
