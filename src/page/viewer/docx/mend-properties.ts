/** Properties of texts and paragraphs that the layout library reads another way than they are meant. */

/** Paragraphs of one style stand without a distance between them. */
export const TOGETHER = 'together';

/** What Word takes for a distance that it's to find by itself, in twentieths of a point. */
const AUTOMATIC = 280;
/** The same as the library writes it. */
export const AUTOMATIC_CSS = '14.00pt';

/**
 * Runs from right to left have a size and a weight of their own. The library doesn't know them, so in a document that is
 * written that way they take the place of the others.
 */
export const isRightToLeft = (xml: string): boolean =>
  xml.split(/:rtl[ /]/).length > Math.max(5, xml.split(':t>').length / 4);

export function mendProperties(xml: string, rightToLeft: boolean): string {
  const mended = xml
    // A font for Asian letters alone would be used for all.
    .replace(/<[\w-]+:rFonts ([^>]*)\/>/g, (found, attrs: string) =>
      /:(ascii|hAnsi)/.test(attrs) ? found : '',
    )
    // Columns from right to left.
    .replace(/:bidiVisual\b/g, ':bidi')
    // The library has no word for it; this one it passes on.
    .replace(
      /<([\w-]+:)contextualSpacing( [^>]*)?\/>/g,
      (_, prefix: string, attrs = '') =>
        `<${prefix}textAlignment val="${/"(0|false|off)"/.test(attrs) ? 'none' : TOGETHER}"/>`,
    )
    .replace(/:(before|after)="\d+"(?=[^>]* [\w-]+:\1Autospacing="(1|true|on)")/g, `:$1="${AUTOMATIC}"`)
    .replace(
      /<([\w-]+:spacing) (?![^>]*:before=)(?=[^>]*:beforeAutospacing="1")/g,
      `<$1 before="${AUTOMATIC}" `,
    )
    .replace(
      /<([\w-]+:spacing) (?![^>]*:after=)(?=[^>]*:afterAutospacing="1")/g,
      `<$1 after="${AUTOMATIC}" `,
    );
  return rightToLeft
    ? mended.replace(/<([\w-]+:)sz [^>]*\/>(?=<\1szCs )/g, '').replace(/<([\w-]+:)szCs /g, '<$1sz ')
    : mended;
}
