/** Lists of tabs: <div class="tabs" role="tablist" aria-label="…"> holds one button for each. */
import { type Html, html } from './html.ts';
import { on } from './on.ts';

/** What makes a button a tab. The open one takes the Tab key for the whole list. */
export const asTab = (isOpen: boolean): Html =>
  html`role="tab" aria-selected="${String(isOpen)}" tabindex="${isOpen ? 0 : -1}"`;

const STEPS: Record<string, (at: number, count: number) => number> = {
  ArrowRight: (at, count) => (at + 1) % count,
  ArrowLeft: (at, count) => (at + count - 1) % count,
  Home: () => 0,
  End: (_, count) => count - 1,
};

/**
 * Lets these keys go from tab to tab, in every list of the page. Enter or the space bar opens one: to open each on the
 * way would read files, ask colleagues, or ask about unsaved edits.
 */
export const setUpTabKeys = () =>
  on(document, 'keydown', {
    '[role="tab"]': (tab, event) => {
      const step = STEPS[event.key];
      if (!step || event.ctrlKey || event.altKey || event.shiftKey || event.metaKey) return;
      event.preventDefault();
      const tabs = [...tab.closest('[role="tablist"]')!.querySelectorAll<HTMLElement>('[role="tab"]')];
      const next = tabs[step(tabs.indexOf(tab), tabs.length)]!;
      for (const other of tabs) other.tabIndex = other === next ? 0 : -1;
      next.focus();
    },
  });
