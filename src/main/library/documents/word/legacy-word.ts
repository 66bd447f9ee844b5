/** Reads the text of Word files from before DOCX. Whatever a file claims, the work is bounded by its own size. */
import type { DocBlock, DocSections } from '../../../../shared/bridge/library.ts';
import { lines, parseDocBody } from './body.ts';
import { openCompoundFile } from './compound-file.ts';
import { hideFieldCodes } from './fields.ts';
import { BEFORE_97, SINCE_97 } from './layout.ts';
import { readNumbers } from './numbers.ts';
import { type Streams, tableAt } from './properties.ts';
import { readText, textOf, unlessDamaged } from './text.ts';

const WORD = 0xa5ec;
const WORD_BEFORE_97 = 0xa5dc;
const IS_ENCRYPTED = 0x0100;
const HAS_SECOND_TABLE = 0x0200;

/** The message of the error, by which others know it. */
export const ENCRYPTED = 'the document is encrypted';

interface LegacyDocument {
  blocks: DocBlock[];
  sections: DocSections;
  /** False when there is more text than was read. */
  isWhole: boolean;
}

export function extractDocStructured(file: Buffer): LegacyDocument {
  const streams = openStreams(file);
  const stories = readStories(streams);
  const notes = (story: Story) => lines(story.text).map(line => line.trimStart());
  return {
    ...parseDocBody(stories.body.text),
    sections: {
      ...headersAndFooters(streams, stories.headers.codes),
      footnotes: notes(stories.footnotes),
      endnotes: notes(stories.endnotes),
      comments: notes(stories.comments),
      textboxes: lines(stories.textboxes.text),
    },
  };
}

/** In the order in which the text holds them. */
const STORIES = ['body', 'footnotes', 'headers', 'macros', 'comments', 'endnotes', 'textboxes'] as const;
export type StoryName = (typeof STORIES)[number];
interface Story {
  codes: Uint16Array;
  /** With the numbers of lists and notes, which Word counts anew each time. */
  text: string;
}

function readStories(streams: Streams): Record<StoryName, Story> {
  const text = readText(streams);
  const numbers = readNumbers(streams, text);
  let end = 0;
  const stories = STORIES.map((name, index) => {
    const start = end;
    end += streams.main.readUInt32LE(streams.layout.storyLengths + index * 4);
    const codes = text.codes.subarray(start, end);
    hideFieldCodes(codes);
    return [name, { codes, text: numbers.insert(name, codes, start) }];
  });
  return Object.fromEntries(stories) as Record<StoryName, Story>;
}

function openStreams(file: Buffer): Streams {
  const stream = openCompoundFile(file);
  const main = stream('WordDocument');
  if (!main) throw new Error('not a Word document');
  const kind = main.readUInt16LE(0);
  if (kind !== WORD && kind !== WORD_BEFORE_97) throw new Error('an unknown version of Word');
  const flags = main.readUInt16LE(10);
  if (flags & IS_ENCRYPTED) throw new Error(ENCRYPTED);
  if (kind === WORD_BEFORE_97) return { main, tables: main, layout: BEFORE_97 };
  const tables = stream(flags & HAS_SECOND_TABLE ? '1Table' : '0Table');
  if (!tables) throw new Error('a part of the document is missing');
  return { main, tables, data: () => unlessDamaged(() => stream('Data'), null), layout: SINCE_97 };
}

/** The first six pieces of this story are lines above notes; then each section has six. */
const FOOTERS = [2, 3, 5];

/** Sections mostly repeat what the one before has, so each text is kept once. */
function headersAndFooters(streams: Streams, story: Uint16Array): Pick<DocSections, 'headers' | 'footers'> {
  // Before 97 only the sections' own properties tell headers from footers.
  if (streams.layout === BEFORE_97) return { headers: lines(textOf(story)), footers: [] };
  const places = tableAt(streams, streams.layout.headers);
  const found = { headers: new Set<string>(), footers: new Set<string>() };
  for (let index = 6; (index + 2) * 4 <= places.length; index++) {
    const piece = story.subarray(places.readUInt32LE(index * 4), places.readUInt32LE(index * 4 + 4));
    found[FOOTERS.includes(index % 6) ? 'footers' : 'headers'].add(textOf(piece));
  }
  return { headers: lines([...found.headers].join('\n')), footers: lines([...found.footers].join('\n')) };
}
