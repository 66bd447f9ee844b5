/*
 * Finds the drawing that a package keeps for each diagram and rewrites the text of such drawings
 * as Word paragraphs. The way leads from the diagram's data to the relationship it names, and from
 * there to a shape tree, stored under the id of the data. The text is converted separately, shape
 * by shape, when the tree is read.
 */
import { xmlEsc } from '../../../../../shared/office/text.ts';
import type { ZipPackage } from '../../../../../shared/office/zip.ts';
import { MIB } from '../../../../../shared/units.ts';
import type { DocxPart } from '../parts.ts';
import { Xml } from '../xml.ts';

const MOST_BYTES = 8 * MIB;

/** The pictures that Word keeps of its diagrams, by the id of each diagram's data. */
export async function readDiagrams(zip: ZipPackage, { rels }: DocxPart): Promise<Map<string, Xml>> {
  const read = async (path = '') => {
    const entry = zip.entry(path);
    return entry ? zip.text(entry, MOST_BYTES) : '';
  };
  const found = new Map<string, Xml>();
  for (const { id, path } of rels.filter(({ kind }) => kind === 'diagramData'))
    try {
      // The data names its picture by a relationship id that is looked up among the document's own
      // `rels`, not among those of the data.
      const [, picture] = /dataModelExt\b[^>]* relId="([^"]+)"/.exec(await read(path)) ?? [];
      const tree = Xml.parse(await read(rels.find(rel => rel.id === picture)?.path))?.kid('spTree');
      if (tree) found.set(id, tree);
    } catch (error) {
      // Caught inside the loop, so one broken diagram doesn't cost the others.
      console.warn('[FileViewer] diagram', error); // its place gets a frame
    }
  return found;
}

const ALIGN: Record<string, string> = { ctr: 'center', r: 'right', just: 'both' };

/** The paragraphs of a diagram's text, in the form that Word's own have. */
export const diagramText = (body: Xml): string =>
  body
    .kids()
    .filter(({ name }) => name === 'p')
    .map(paragraph => {
      const runs = paragraph.kids().map(run => {
        if (run.name === 'br') return '<r><br/></r>';
        const text = run.kid('t')?.text;
        if (!text) return '';
        const look = run.kid('rPr');
        const marks = ['b', 'i'].filter(mark => look?.says(mark)).map(mark => `<${mark}/>`);
        // Drawings count in hundredths of a point, Word in halves: the usual 1800 becomes 36,
        // which is 18 points.
        const size = Math.round((look?.num('sz') ?? 1800) / 50);
        return `<r><rPr>${marks.join('')}<sz val="${size}"/></rPr><t>${xmlEsc(text)}</t></r>`;
      });
      const align = ALIGN[paragraph.kid('pPr')?.attr('algn') ?? ''] ?? 'left';
      // With the rule `auto` a line is 240, so 216 sets the lines at nine tenths of the usual
      // distance.
      return `<p><pPr><spacing before="0" after="0" line="216" lineRule="auto"/><jc val="${align}"/></pPr>${runs.join('')}</p>`;
    })
    .join('');
