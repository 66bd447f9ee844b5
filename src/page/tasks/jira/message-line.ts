import { html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';

/** Where a dialog tells how far Jira is with what was sent to it. */
export const messageLine = html`<p class="meta" role="status"></p>`;

export function tellInLine(body: HTMLElement, text: string, isError = false) {
  const line = body.querySelector('[role="status"]')!;
  line.className = isError ? 'error' : 'meta';
  render(line, html`${text}`);
}
