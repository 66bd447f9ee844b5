import { boxOf } from './breaks.ts';
import { makeRoom, placeOnPages } from './drawing/place.ts';
import type { Drawings } from './drawings.ts';
import type { Prepared } from './model.ts';
import { Paginator } from './paginate.ts';
import { layOutTabs } from './tabs.ts';

/** Gives cleaned pages their places in an area that nobody sees, and writes them down as a document of their own. */

export interface Pages {
  /** A document for a frame. */
  markup: Blob;
  width: number;
  height: number;
  /** Where each page begins. */
  tops: number[];
}

const MAX_MARKUP = 150 * 1024 * 1024;
const POLICY =
  "default-src 'none'; img-src data:; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'";
const STYLE = `
:root { color-scheme: light; text-size-adjust: none; overflow: hidden }
body { margin: 0 }
.docx-wrapper { display: flex; flex-flow: column; align-items: center; padding: 20px 24px 4px; background: none }
.docx { --line: 1.15 }
:where(.docx) p { direction: ltr; text-align: start }
.docx p { list-style: none !important }
.docx p::before { content: none !important }
.docx ins { color: #1e7546; text-decoration: underline }
.docx del { color: #be3118; text-decoration: line-through }
.docx span:not([class], [style]) > math { display: block math; math-style: normal }
.dx-break { display: block }
.dx-rest { margin-top: 0 !important; text-indent: 0 !important }
.dx-cut, .dx-cut-justified { margin-bottom: 0 !important }
.dx-cut-justified { text-align-last: justify }
.dx-notes { margin-top: auto; padding-top: 8px }
.dx-notes::before { display: block; width: 192px; margin-bottom: 8px; border-top: 1px solid; content: "" }
.dx-notes li, section.docx > li { display: block }
.docx-wrapper > section.docx { margin-bottom: 16px; background: white; color: black; font: 10pt "Times New Roman", "Liberation Serif", serif; box-shadow: 0 0 0 1px #0001, 0 1px 6px #0002 }
a { cursor: default }
.x-link { text-decoration: underline dotted }
`;

/** Only the pages that are looked at are laid out again in the frame. */
const PAGES_IN_VIEW = 'section.docx { content-visibility: auto }';

export function makePages(content: HTMLElement, prepared: Prepared, drawings: Drawings): Pages {
  const area = document.createElement('div');
  area.setAttribute('aria-hidden', 'true');
  area.style.cssText =
    'position:fixed;left:-100000px;top:0;width:8000px;visibility:hidden;pointer-events:none;contain:layout style';
  try {
    const root = area.attachShadow({ mode: 'open' });
    const style = document.createElement('style');
    style.textContent = STYLE;
    root.append(...content.childNodes, style);
    const wrapper = root.querySelector<HTMLElement>('.docx-wrapper');
    if (!wrapper) throw new Error('no pages');
    drawings.fillBoxes(root);
    const paginator = new Paginator(wrapper, prepared);
    document.body.append(area);
    makeRoom(drawings.placed(root));
    layOutTabs(root, prepared);
    paginator.plan();
    paginator.cut();
    placeOnPages(drawings.placed(root));
    const top = boxOf(wrapper).top;
    const boxes = [...wrapper.children].map(boxOf);
    if (!boxes.length) throw new Error('no pages');
    const pages = {
      tops: boxes.map(box => box.top - top),
      width: Math.ceil(Math.max(...boxes.map(box => box.width)) + 48),
      height: Math.ceil(wrapper.scrollHeight + 4),
    };
    for (const [i, page] of [...wrapper.children].entries())
      (page as HTMLElement).style.containIntrinsicSize = `${boxes[i]!.width}px ${boxes[i]!.height}px`;
    return { ...pages, markup: writeDocument([...root.childNodes], PAGES_IN_VIEW) };
  } finally {
    area.remove();
  }
}

/** Cleaned content as a document for a frame without permissions. */
export function writeDocument(nodes: readonly Node[], style = ''): Blob {
  const serializer = new XMLSerializer();
  const body = nodes.map(node => serializer.serializeToString(node)).join('');
  if (body.length > MAX_MARKUP) throw new Error('output too large');
  const head = `<meta charset="utf-8"/><meta http-equiv="Content-Security-Policy" content="${POLICY}"/><style>${style}</style>`;
  // As XML it comes out exactly as it was measured, also where HTML would close a paragraph before a table.
  return new Blob(
    [`<html xmlns="http://www.w3.org/1999/xhtml"><head>${head}</head><body>${body}</body></html>`],
    { type: 'application/xhtml+xml' },
  );
}
