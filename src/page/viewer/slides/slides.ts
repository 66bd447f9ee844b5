import '../docx/doc-text.css';
import './slides.css';
import { readSlides, type SlideText } from '../../../shared/office/slides.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { append, render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import type { FormatCtx, FormatHandle } from '../contract.ts';
import { showWithNote } from '../note-line.ts';
import { unreadable } from '../refusals.ts';
import { scrollBack, scrolled } from '../scroll-back.ts';

/** The text of every slide. */
export async function buildPptx(ctx: FormatCtx, data: Uint8Array): Promise<FormatHandle | undefined> {
  const list = document.createElement('div');
  list.className = 'fv-doc';
  list.tabIndex = 0;
  const slides: Html[] = [];
  const warn = (what: string, error: unknown) => console.warn('[FileViewer]', what, error);
  try {
    // One that somebody has just made in a folder has no bytes yet.
    for await (const texts of data.length ? readSlides(data, warn) : [[]]) {
      if (ctx.stale()) return undefined;
      slides.push(slideOf(slides.length + 1, texts));
    }
  } catch (error) {
    throw unreadable(error, 'pptx');
  }
  append(list, html`${slides}`);
  showWithNote(ctx.body, t('fm.viewer.pptxNote'), list);
  scrollBack(list, ctx.place?.scrolled);
  render(
    ctx.barLeft,
    html`<button class="button small" data-open-external>${icon('external-link', 16)}${t('fm.edit.openExternal')}</button>`,
  );
  return {
    readOnly: true,
    place: () => ({ scrolled: scrolled(list) }),
    goTo: ({ n }) => list.querySelectorAll('.fv-slide')[n - 1]?.scrollIntoView({ block: 'start' }),
  };
}

const slideOf = (number: number, texts: readonly SlideText[]): Html => html`
  <section class="fv-doc-page fv-slide">
    <h2>${t('fm.viewer.slide', { n: number })}</h2>
    ${
      texts.length
        ? texts.map(
            ({ text, isTitle }) => html`<p dir="auto" class="${isTitle && 'fv-slide-title'}">${text}</p>`,
          )
        : html`<p class="fv-slide-empty">—</p>`
    }
  </section>`;
