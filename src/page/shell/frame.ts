import { html } from '../ui/html.ts';
import { render } from '../ui/render.ts';

/**
 * The window's regions. Each screen draws into its own one and owns what is inside; the window mode, as `data-mode` on
 * `app`, decides which of them are seen.
 */
export function drawFrame() {
  render(
    document.body,
    html`
      <header id="titleStrip"></header>
      <div id="updateBanner" hidden></div>
      <div id="app" data-mode="chat">
        <nav id="rail"></nav>
        <aside id="sidebar">
          <div id="sidebarHead"></div>
          <div id="chatColumn"></div>
          <div id="notesColumn"></div>
          <div id="tasksColumn"></div>
          <div id="filesColumn"></div>
        </aside>
        <main id="main">
          <section id="todayView"></section>
          <section id="chatView" hidden></section>
          <section id="emptyState"></section>
          <section id="tasksView"></section>
          <section id="calendarView"></section>
          <section id="filesView"></section>
        </main>
        <aside id="rightPanel" hidden></aside>
      </div>
      <div id="overlays"></div>
    `,
  );
}
