/** Which cells of a workbook are written in old Vietnamese fonts. The spreadsheet library tells nothing of fonts. */
import { keptAt } from '../maps.ts';
import { UNPACKED } from './limits.ts';
import { oldVietnameseFont, type VietnameseFont } from './old-vietnamese.ts';
import { mainPart, readRelationships } from './relationships.ts';
import { startTags } from './xml-scanner.ts';
import type { ZipPackage } from './zip.ts';

/** By sheet, from 0, and place, as in "B5". */
export type OldFonts = Map<number, Map<string, VietnameseFont>>;
type Font = VietnameseFont | null | undefined;

function put(fonts: OldFonts, sheet: number, place: string, font: Font) {
  if (font) keptAt(fonts, sheet, () => new Map<string, VietnameseFont>()).set(place, font);
}

export async function oldFontsOfXlsx(zip: ZipPackage): Promise<OldFonts> {
  const fonts: OldFonts = new Map();
  const textOf = async (path: string | undefined) => {
    const entry = path && zip.entry(path);
    return entry ? zip.text(entry, UNPACKED.main) : '';
  };
  const main = (await mainPart(zip)) ?? '';
  const rels = await readRelationships(zip, main);
  const styles = fontsOfStyles(await textOf(rels.find(({ kind }) => kind === 'styles')?.path));
  if (!styles.some(Boolean)) return fonts;
  let sheet = 0;
  for (const { name, attrs } of startTags(await textOf(main))) {
    if (name !== 'sheet') continue;
    const path = rels.find(({ id }) => id === attrs.get('r:id'))?.path;
    for (const { name, attrs } of startTags(await textOf(path)))
      if (name === 'c') put(fonts, sheet, attrs.get('r') ?? '', styles[Number(attrs.get('s') ?? 0)]);
    sheet++;
  }
  return fonts;
}

/** By cell format. */
function fontsOfStyles(xml: string): Font[] {
  const [fonts, formats]: Font[][] = [[], []];
  let list = '';
  for (const { name, attrs } of startTags(xml)) {
    if (/^(?:fonts|fills|cellStyleXfs|cellXfs|cellStyles)$/.test(name)) list = name;
    else if (list === 'fonts' && name === 'font') fonts!.push(null);
    else if (list === 'fonts' && name === 'name')
      fonts![fonts!.length - 1] = oldVietnameseFont(attrs.get('val') ?? '');
    else if (list === 'cellXfs' && name === 'xf') formats!.push(fonts![Number(attrs.get('fontId') ?? 0)]);
  }
  return formats!;
}

/** Kinds of records in a workbook of before 2007. */
const BEGIN = 0x0809;
const SHEET = 0x0085;
const FONT = 0x0031;
const FORMAT = 0x00e0;
/** A shared text, two kinds of own ones, and a formula. */
const TEXTS = new Set([0x00fd, 0x0204, 0x00d6, 0x0006]);
/** No font has this number. */
const UNUSED_FONT = 4;

/** Of the stream that holds all sheets. */
export function oldFontsOfXls(
  stream: Uint8Array,
  placeOf: (cell: { r: number; c: number }) => string,
): OldFonts {
  const found: OldFonts = new Map();
  const view = new DataView(stream.buffer, stream.byteOffset, stream.byteLength);
  const u16 = (at: number) => view.getUint16(at, true);
  const [fonts, formats]: Font[][] = [[], []];
  const starts: number[] = [];
  let sheet = -1;
  for (let at = 0, size = 0; at + 4 <= stream.length; at += 4 + size) {
    size = u16(at + 2);
    const data = at + 4;
    if (data + size > stream.length) break;
    const kind = u16(at);
    if (kind === BEGIN) sheet = starts.indexOf(at);
    else if (kind === SHEET) starts.push(view.getUint32(data, true));
    else if (kind === FONT) {
      if (fonts!.length === UNUSED_FONT) fonts!.push(null);
      fonts!.push(oldVietnameseFont(latin(stream.subarray(data + 14, data + size))));
    } else if (kind === FORMAT) formats!.push(fonts![u16(data)]);
    else if (TEXTS.has(kind))
      put(found, sheet, placeOf({ r: u16(data), c: u16(data + 2) }), formats![u16(data + 4)]);
  }
  return found;
}

/** The name behind its length, without what tells how wide its letters are. */
const latin = (bytes: Uint8Array) => String.fromCharCode(...bytes.subarray(1).filter(sign => sign > 1));
