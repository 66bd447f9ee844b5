/** A web address and what stands right behind it, up to the next blank. */
export const LINK = /https?:\/\/\S+/i;
const LINKS = new RegExp(LINK, 'gi');
/** Signs that end a sentence or a bracket around a link, not the link. */
const AFTER_LINK = '.,;:!?)]}\'"';

export function withoutEnd(link: string): string {
  let length = link.length;
  while (AFTER_LINK.includes(link[length - 1]!)) length--;
  return link.slice(0, length);
}

/** The web addresses in a text, as its readers see them. */
export const linksIn = (text: string): string[] => (text.match(LINKS) ?? []).map(withoutEnd);
