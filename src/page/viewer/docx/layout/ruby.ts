/** Small letters above others that tell how these are read. */
import { xmlEsc } from '../../../../shared/office/text.ts';
import { MARK } from './marks.ts';
import type { Xml } from './xml.ts';

const RUBY = new RegExp(`^${MARK.ruby}(\\d*)${MARK.ruby}(.*)${MARK.ruby}(.*)$`, 's');

/** As a text that `paintRuby` knows, since the layout library has no element for it. */
export function rubyText(ruby: Xml): string {
  const size = ruby.kid('rubyPr/hps')?.num('val') ?? '';
  const part = (name: string) => lettersOf(ruby.kid(name));
  return `<t>${xmlEsc([size, part('rt'), part('rubyBase')].map(text => MARK.ruby + text).join(''))}</t>`;
}
const lettersOf = (node: Xml | undefined): string =>
  node?.name === 't' ? node.text : (node?.kids() ?? []).map(lettersOf).join('');

export function paintRuby(text: string, page: Document): HTMLElement | null {
  const [, size, above, base] = RUBY.exec(text) ?? [];
  if (base === undefined) return null;
  const ruby = page.createElement('ruby');
  const small = page.createElement('rt');
  if (size) small.setAttribute('style', `font-size:${Number(size) / 2}pt`);
  small.append(above!);
  ruby.append(base, small);
  return ruby;
}
