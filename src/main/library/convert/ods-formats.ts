/** Says the formats and places of an OpenDocument spreadsheet in the few ways that the spreadsheet library understands. */
import { rewrite, type ZipPackage } from '../../../shared/office/zip.ts';

const MOST_COLUMNS = 16_384;
const PLACES = /<table:(table|table-column|table-row|table-cell|covered-table-cell)(?=[\s/>])([^>]*)/g;

/** Office programs say once for a column how most of its cells look, and the library looks at each cell alone. */
function withCellStyles(xml: string): string {
  let columns: string[] = [];
  let column = 0;
  return xml.replace(PLACES, (tag, name: string, attributes: string) => {
    const attribute = (wanted: string) => new RegExp(`\\stable:${wanted}="([^"]*)"`).exec(attributes)?.[1];
    const count = Number(attribute('number-columns-repeated') ?? 1);
    if (name === 'table') columns = [];
    else if (name === 'table-row') column = 0;
    else if (name === 'table-column') {
      const style = attribute('default-cell-style-name') ?? '';
      for (let i = 0; i < count && columns.length < MOST_COLUMNS; i++) columns.push(style);
    } else {
      const style = columns[column];
      column += count;
      if (style && attributes.includes('office:value-type') && !attribute('style-name'))
        return `<table:${name} table:style-name="${style}"${attributes}`;
    }
    return tag;
  });
}

/** What a format says of positive numbers, of negative ones, of 0 and of all numbers may each be a format of its own. */
const SECTIONS = /(?:<style:map\s[^>]*"value\(\)(?:[^"\d]*0|&lt;=1\.797[^"]*)"[^>]*\/>\s*)+/g;
/** A number with as many decimals as it has. */
const GENERAL =
  /<number:number(?![^>]*(?:decimal-places|grouping))[^>]*\snumber:min-integer-digits="1"[^>]*\/>/g;

const withKnownFormats = (xml: string): string =>
  xml
    // The library puts each section for numbers from 0 before those it has, and leaves out all others.
    .replace(SECTIONS, sections =>
      sections
        .match(/<[^>]*>/g)!
        .reverse()
        .map(section => section.replace(/"value\(\)[^"]*"/, '"value()&gt;=0"'))
        .join(''),
    )
    // The library would show these without decimals. Only this element stands for the usual format there.
    .replace(GENERAL, '<number:boolean/>')
    .replace(/<number:(?:day|hours)(?![^>]*\snumber:style=)/g, '$& number:style="short"')
    // What fills a cell's width would take the place of the number's first digit.
    .replace(/<number:fill-character>[^<]*<\/number:fill-character>/g, '');

const NEGATIVE_TIME =
  /<table:table-cell\s[^>]*\soffice:time-value="-PT(\d+)H(\d+)M(\d+)(?:[.,]\d+)?S"[^>]*>/g;

/** The library passes over the sign of a time: hours that somebody owes would become extra ones. */
const withSignedTimes = (xml: string): string =>
  xml.replace(NEGATIVE_TIME, (cell: string, h: string, m: string, s: string) => {
    const days = (Number(h) * 3600 + Number(m) * 60 + Number(s)) / 86_400;
    return cell
      .replace(/(?<=:value-type=)"time"/g, '"float"')
      .replace(/office:time-value="[^"]*"/, `office:value="${-days}"`);
  });

/** The library takes the "$" from a row before a colon: $G$2:$G$38 would move with the cells that it's copied to. */
const withFixedRows = (xml: string): string =>
  xml.replace(/\stable:formula="[^"]*"/g, formula =>
    formula.replace(/\[[^\]&]*\]/g, place => place.replace(/(?<=\$\d+):/, ' :')),
  );

export async function withPlainFormats(zip: ZipPackage): Promise<Uint8Array> {
  const changes = new Map<string, string>();
  for (const name of ['styles.xml', 'content.xml']) {
    const entry = zip.entry(name);
    if (entry)
      changes.set(
        entry.name,
        withCellStyles(withKnownFormats(withSignedTimes(withFixedRows(await zip.text(entry))))),
      );
  }
  return rewrite(zip, changes);
}
