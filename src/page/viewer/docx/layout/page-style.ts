/** What all pages look like, beside the styles of their document. */
import { FIELD_COLOR } from './adapt-xml.ts';
import { MIDDLE } from './frames.ts';
import { CLASS } from './nodes.ts';

/** Between pages. */
export const GAP = 16;
/** What the browser takes at each side of a cell for the lines around it, a little more than half of one. */
export const CELL_LINE = '0.7px';

/** What was deleted isn't copied, nor the signs of notes behind a number, nor what stands between two pages. */
export const PAGE_STYLE = `
:root { color-scheme: light; text-size-adjust: none; overflow: hidden }
body { margin: 0 }
.docx-wrapper { display: flex; flex-flow: column; align-items: center; background: none }
.docx-wrapper > section.docx { flex: none; content-visibility: auto }
.docx-wrapper > section.docx > article { display: flow-root }
.docx-wrapper > section.docx > :is(header, footer) { flex: none }
.docx-wrapper > section.docx > article:has(+ article) { margin-bottom: 0 }
.docx { --line: 1.15 }
:where(.docx) p { direction: ltr; text-align: start; line-height: var(--known-line, normal) }
.docx p { min-height: 1lh !important; list-style: none !important }
.docx p[style*="hyphens:auto"] { direction: ltr }
.docx p::before { content: none !important }
.docx span { min-height: 0 !important }
.docx span[id]:empty { line-height: 0 !important }
.docx ins { color: #1e7546; text-decoration: underline }
.docx del { color: #be3118; text-decoration: line-through }
.docx :is(del, .${CLASS.note} > sup, .${CLASS.endnote} > sup) { user-select: none }
.docx:not(:last-of-type) > footer, .docx:not(:first-of-type) > header { user-select: none }
.docx span:not([class], [style]) > math { display: block math; math-style: normal }
.docx span.${CLASS.contents}.${CLASS.contents}.${CLASS.contents} { color: inherit; text-decoration: none }
.dx-form { background: #${FIELD_COLOR} }
.docx .${MIDDLE} { margin-inline: auto }
:is(header, footer) > .${MIDDLE} { height: 0; margin-block: 0 }
.dx-break:not(td *) { display: block }
td { box-sizing: border-box }
:where(td) { padding: 0 calc(5.4pt - ${CELL_LINE}) }
.docx .${CLASS.partedWords} span { overflow-wrap: anywhere }
.docx .dx-tab { contain: layout; font-size: 0; line-height: 0; white-space: pre }
.docx :is(sup, sub) { font-size: 65%; line-height: 0 }
.dx-rest, .dx-top { margin-top: 0 !important }
.dx-rest { text-indent: 0 !important }
.dx-cut, .dx-cut-justified { margin-bottom: 0 !important }
.dx-cut-justified { text-align-last: justify }
.dx-notes { margin-top: auto; padding-top: 8px }
.dx-notes::before { display: block; width: 192px; margin-bottom: 8px; border-top: 1px solid; content: "" }
.dx-notes li, section.docx > li { display: block }
.docx-wrapper > section.docx { margin-bottom: ${GAP}px; background: white; color: black; font: 10pt "Times New Roman", "Liberation Serif", serif; box-shadow: 0 0 0 1px #0001, 0 1px 6px #0002 }
a { cursor: default }
.x-link { text-decoration: underline dotted }
`;
