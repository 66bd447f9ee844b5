import { html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { append } from '../ui/render.ts';

/** A switch in the toolbar between the ways to show a file; `pick` chooses one as a click does. */
export function segmented<Id extends string>(
  bar: HTMLElement,
  items: { id: Id; label: string; icon: IconName }[],
  onPick: (id: Id) => void,
): { pick: (id: Id) => void } {
  append(
    bar,
    html`<div class="segments" role="group">${items.map(
      item => html`<button type="button" data-pick="${item.id}">${icon(item.icon, 16)}${item.label}</button>`,
    )}</div>`,
  );
  const element = bar.lastElementChild as HTMLElement;
  const pick = (id: Id) => {
    for (const button of element.querySelectorAll<HTMLElement>('button'))
      button.ariaPressed = String(button.dataset.pick === id);
    onPick(id);
  };
  on(element, 'click', { '[data-pick]': button => pick(button.dataset.pick as Id) });
  return { pick };
}
