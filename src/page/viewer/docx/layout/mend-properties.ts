/** Properties of texts and paragraphs that the layout library reads another way than they are meant. */

import { MARK } from './marks.ts';

/** Paragraphs of one style stand without a distance between them. */
export const TOGETHER = 'together';

/** Stands in the place of a paragraph's level in the outline, which nothing else needs: its lines keep to no grid. */
export const OFF_GRID = 99;

/**
 * What the library doesn't pass on of a run, or not with all else, stands in the place of something that it does pass on
 * and no run needs. These are the names that it then has.
 */
export const KEPT_AS = {
  apart: '$lang',
  struck: 'hyphens',
  raised: 'vertical-align',
  hidden: 'text-align',
} as const;
/** Stands before "superscript" and "subscript"; no style of a page has such a value. */
export const RAISED = 'as-';
export const HIDDEN = 'hidden';

/** What Word takes for a distance that it's to find by itself, in twentieths of a point. */
const AUTOMATIC = 280;
/** The same as the library writes it. */
export const AUTOMATIC_CSS = '14.00pt';

/**
 * Runs from right to left have a size and a weight of their own. The library doesn't know them, so in a document that is
 * written that way they take the place of the others.
 */
export function isRightToLeft(xml: string): boolean {
  const beginning = xml.slice(0, 1_000_000);
  // An online editor writes at each run that it isn't.
  const runs = beginning.split(/:rtl(?! [\w-]+:val="(?:0|false|off)")[ /]/);
  return runs.length > Math.max(5, beginning.split(':t>').length / 4);
}

/** For each element the browser goes through the list of all prefixes; Word declares thirty, and few are used. */
const usedPrefixes = (xml: string) =>
  xml
    .slice(0, HEAD)
    .replace(/ xmlns:([\w-]+)="[^"]*"/g, (found, prefix: string) =>
      xml.includes(`<${prefix}:`) || xml.includes(` ${prefix}:`) ? found : '',
    ) + xml.slice(HEAD);
const HEAD = 6000;

/** Without one element that the library has no use for. */
function without(xml: string, name: string): string {
  const start = xml.indexOf(`<${name}`);
  const end = start < 0 ? -1 : xml.indexOf(`</${name}>`, start);
  return end < 0 ? xml : xml.slice(0, start) + xml.slice(end + name.length + 3);
}

/** The library goes through every element and attribute several times, also through those that mean nothing to it. */
const slim = (xml: string) =>
  without(without(xml, 'w:latentStyles'), 'a:fmtScheme')
    .replace(/<([\w-]+:\w+)((?: [^<>]*)?)><\/\1>/g, '<$1$2/>') // some programs write empty elements with an end
    .replace(/ (?:w:rsid\w*|w14:\w+|w:cs|w:hint)="[^"]*"/g, '')
    .replace(
      /<w:(?:bCs|iCs|lang|noProof|kern|proofErr|bookmarkEnd|widowControl|adjustRightInd|autoSpaceDE|autoSpaceDN|outlineLvl|uiPriority|rsid|qFormat|semiHidden|unhideWhenUsed)(?: [^<>]*)?\/>/g,
      '',
    );

/** White behind a text would cover what hangs down from the line above. That of a cell may have a reason. */
function withoutWhite(xml: string): string {
  let isOfCell = false;
  return xml.replace(
    /<(\/?)[\w-]+:tcPr\b|<[\w-]+:shd [^<>]{0,400}:fill="ffffff"[^<>]{0,400}\/>/gi,
    (found, close?: string) => {
      if (close === undefined) return isOfCell ? found : '';
      isOfCell = !close;
      return found;
    },
  );
}

/** Such a distance takes the place of one that is written beside it. */
function withAutomatic(spacing: string): string {
  let mended = spacing;
  for (const [found, side] of spacing.matchAll(/:(before|after)Autospacing="(?:1|true|on)"/g))
    mended = mended
      .replace(new RegExp(` [\\w-]+:${side}="[^"]*"`), '')
      .replace(found, `:${side}="${AUTOMATIC}"`);
  return mended;
}

export function mendProperties(xml: string, rightToLeft: boolean): string {
  const mended = withoutWhite(slim(rightToLeft ? withComplexWeight(xml) : xml))
    // A font for Asian letters alone would be used for all.
    .replace(/<[\w-]+:rFonts ([^<>]*)\/>/g, (found, attrs: string) =>
      /:(ascii|hAnsi)/.test(attrs) ? found : '',
    )
    // Numbers of legal texts have plain figures also for the levels above that have letters.
    .replace(
      /(:isLgl\/>(?:<[\w-]+:(?:suff|lvlPicBulletId|pStyle)[^<>]*>)*<[\w-]+:lvlText [\w-]+:val=")/g,
      `$1${MARK.plainFigures}`,
    )
    // The library looks for these under other names.
    .replace(/(:tblLayout )[\w-]+:type=/g, '$1val=')
    .replace(/(:tblInd (?:[\w-]+:type="dxa" )?)[\w-]+:w=/g, '$1start=')
    // It would put every table with text around it to the left. This one it passes on.
    .replace(
      /<([\w-]+:)tblpPr ([^<>]*?)\/>/g,
      (_, prefix: string, attrs: string) => `<${prefix}lang ${prefix}val="${attrs.replaceAll('"', "'")}"/>`,
    )
    // What Word leaves out means yes.
    .replace(/(<[\w-]+:tblHeader) ?\/>/g, '$1 val="1"/>')
    // It has one place for the lines below and through a text.
    .replace(/<[\w-]+:dstrike [\w-]+:val="(?:0|false|off)" ?\/>/g, '')
    .replace(/<([\w-]+:)d?strike\b/g, '<$1suppressAutoHyphens')
    // Likewise for both colours behind a text, of which Word shows the highlight.
    .replace(
      /(:highlight [\w-]+:val="(?!none)\w+" ?\/>(?:<[\w-]+:(?:u|effect|bdr)\b[^<>]*>)*)<[\w-]+:shd [^<>]*>/g,
      '$1',
    )
    // Of smaller letters above or below the others it hears only where a run itself has them.
    .replace(/:vertAlign ([\w-]+:val=")/g, `:textAlignment $1${RAISED}`)
    // Nor does it hear that a text is shown although its style hides it.
    .replace(
      /<([\w-]+:)vanish(?: [\w-]+:val="(\w+)")? ?\/>/g,
      (_, prefix: string, value?: string) =>
        `<${prefix}jc ${prefix}val="${/^(0|false|off)$/.test(value ?? '') ? 'shown' : HIDDEN}"/>`,
    )
    // Distances within cells it knows only as left and right.
    .replace(/:start (?=[^<>]*:w=)/g, ':left ')
    .replace(/:end (?=[^<>]*:w=)/g, ':right ')
    // How far letters stand apart.
    .replace(/<([\w-]+:)spacing ([\w-]+:val="-?\d+" ?\/>)/g, '<$1lang $2')
    // A border without a colour would have none at all.
    .replace(
      /<([\w-]+:)(?:top|left|start|bottom|right|end|insideH|insideV|bdr) (?=[^<>]{0,400}:val=)(?![^<>]{0,400}:color=)/g,
      '$&$1color="auto" ',
    )
    // The library hears only of what is from right to left, not of what isn't. This one it passes on.
    .replace(/<([\w-]+:)bidi \1val="(?:0|false|off)" ?\/>/g, '<$1suppressAutoHyphens $1val="0"/>')
    // Columns from right to left.
    .replace(/:bidiVisual\b/g, ':bidi')
    .replace(/<([\w-]+:)snapToGrid \1val="(?:0|false|off)" ?\/>/g, `<$1outlineLvl $1val="${OFF_GRID}"/>`)
    // The library has no word for it; this one it passes on.
    .replace(
      /<([\w-]+:)contextualSpacing( [^<>]*)?\/>/g,
      (_, prefix: string, attrs = '') =>
        `<${prefix}textAlignment val="${/"(0|false|off)"/.test(attrs) ? 'none' : TOGETHER}"/>`,
    )
    .replace(/<[\w-]+:spacing [^<>]*Autospacing=[^<>]*>/g, withAutomatic);
  return usedPrefixes(rightToLeft ? withComplexSizes(mended) : mended.replace(/<w:szCs [^<>]*\/>/g, ''));
}

const withComplexWeight = (xml: string) =>
  xml.replace(/<([\w-]+:)b(?: [^<>]*)?\/>/g, '').replace(/<([\w-]+:)bCs\b/g, '<$1b');
const withComplexSizes = (xml: string) =>
  xml.replace(/<([\w-]+:)sz [^<>]*\/>(?=<\1szCs )/g, '').replace(/<([\w-]+:)szCs /g, '<$1sz ');
