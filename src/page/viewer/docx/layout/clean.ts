/*
 * Walks an element tree in place and reduces it to listed elements and attributes. An element goes
 * with all it holds, has its text cleaned as CSS, or is cleaned from the inside out and then
 * either kept or replaced by its children. Names are compared in lower case, and kept elements
 * must match by namespace too. Attributes then pass one rule each, chosen by name; a link that
 * loses its `href` is handed on together with its old address.
 */
import { cleanCss, isDataImage } from './clean-css.ts';

/** Takes everything out of a laid-out document that isn't on a list of harmless things. */

const words = (text: string) => new Set(text.split(' '));

/** These go with all they hold. */
const DROP = words(
  'script iframe frame frameset object embed link meta base form input button textarea select template noscript audio video source track canvas applet portal foreignobject use image animate set animatetransform animatemotion title head',
);
/** Any other element leaves its content behind. */
const KEEP: Record<string, Set<string>> = {
  'http://www.w3.org/1999/xhtml': words(
    'section article header footer aside div span p h1 h2 h3 h4 h5 h6 a b strong i em u s strike sub sup br hr wbr table thead tbody tfoot tr td th col colgroup caption ul ol li img small mark del ins bdo bdi pre code blockquote font ruby rt',
  ),
  'http://www.w3.org/2000/svg': words(
    'svg g path rect circle ellipse line polyline polygon text tspan defs lineargradient radialgradient stop clippath marker pattern',
  ),
  'http://www.w3.org/1998/Math/MathML': words(
    'math mrow mfrac msqrt mroot msub msup msubsup munder mover munderover mtable mtr mtd mi mn mo ms mtext',
  ),
};
const SVG = 'http://www.w3.org/2000/svg';
const ATTR_OK = words(
  'class id dir lang alt title colspan rowspan span width height align valign start type value reversed scope cellpadding cellspacing border',
);
/**
 * Compared after lowering, so `viewBox` has to stand here as `viewbox`.
 */
const ATTR_SVG = words(
  'x y x1 y1 x2 y2 cx cy r rx ry dx dy d points fill stroke stroke-width stroke-dasharray stroke-linecap stroke-linejoin transform viewbox preserveaspectratio opacity fill-opacity stroke-opacity fill-rule clip-path font-family font-size font-weight font-style text-anchor offset stop-color stop-opacity gradientunits gradienttransform markerwidth markerheight refx refy orient patternunits xmlns version',
);

/**
 * Used for both ends of a jump inside the document: an `href` as it is, an `id` with `#` put
 * before it.
 */
const PLACE = /^#[\w.:-]{1,200}$/;

/** Cleans what stands inside `root` in place. */
export function sanitizeTree<Root extends ParentNode>(root: Root): Root {
  // `children` is live, so the loop runs over a copy; removing or unwrapping an element would
  // otherwise make it skip the next one.
  for (const element of [...root.children]) {
    const tag = element.localName.toLowerCase();
    if (DROP.has(tag)) element.remove();
    else if (tag === 'style') element.textContent = cleanCss(element.textContent);
    else {
      // Has to come before the unwrapping below: children that move up aren't in the copied list,
      // so the loop wouldn't reach them.
      sanitizeTree(element);
      if (KEEP[element.namespaceURI ?? '']?.has(tag)) cleanAttributes(element, tag);
      else element.replaceWith(...element.childNodes);
    }
  }
  return root;
}

function cleanAttributes(element: Element, tag: string) {
  // Values in SVG may point to a part of the same document, as `url(#a)` does for a clip path;
  // `url(` followed by anything else costs the attribute.
  const isSvg = element.namespaceURI === SVG;
  for (const { name: written, value } of [...element.attributes]) {
    const name = written.toLowerCase();
    let kept: string | null = null;
    if (name === 'style') kept = cleanCss(value).trim() || null;
    else if (name === 'href' && tag === 'a') kept = PLACE.test(value) ? value : null;
    else if (name === 'src' && tag === 'img') kept = isDataImage(value) ? value : null;
    else if (name === 'class')
      kept =
        value
          .replace(/[^\p{L}\p{N}_\s:-]/gu, '')
          .slice(0, 400)
          .trim() || null;
    else if (name === 'id') kept = PLACE.test(`#${value}`) ? value : null;
    else if (isSvg) kept = ATTR_SVG.has(name) && !/javascript:|url\((?!#)/i.test(value) ? value : null;
    else if (ATTR_OK.has(name))
      kept =
        name === 'alt' || name === 'title' || !/^\s*(javascript|data|vbscript):/i.test(value) ? value : null;
    // The name as written is needed here, since names on SVG elements are case-sensitive.
    if (kept === null) element.removeAttribute(written);
    else if (kept !== value) element.setAttribute(written, kept);
    if (name === 'href' && tag === 'a' && kept === null) markOutside(element, value);
  }
}

/** A link to the outside is text that tells where it would lead. */
function markOutside(link: Element, address: string) {
  link.classList.add('x-link');
  // Wants a scheme: `mailto:x` becomes the title, `page2.html` doesn't. A title that is there
  // already stays.
  if (/^[a-z][a-z\d_+.-]*:/i.test(address) && !link.hasAttribute('title'))
    link.setAttribute('title', address.slice(0, 300));
}
