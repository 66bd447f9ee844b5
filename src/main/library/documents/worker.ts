/**
 * A program of its own: it reads the document on its standard input and writes what is asked for to its output. So a
 * hostile document harms no more than this process, whose memory and time are limited.
 */
import { readFileSync } from 'node:fs';
import { openDocx } from '../../../shared/office/docx/package.ts';
import { buildStructuredDocx } from '../../../shared/office/write-docx.ts';
import { basicSheetToXlsx, loadSheetLibrary } from '../convert/basic-sheet.ts';
import type { TextLine, WorkerTask } from './run-worker.ts';
import { isCompoundFile } from './word/compound-file.ts';
import { extractDocStructured } from './word/legacy-word.ts';

const TASKS: Record<WorkerTask, (file: Buffer) => void | Promise<void>> = {
  text: async file => {
    for await (const line of textOf(file)) write(`${JSON.stringify(line)}\n`);
  },
  doc: async file => {
    const { blocks, sections } = extractDocStructured(file);
    write(await buildStructuredDocx(blocks, { header: sections.headers, footer: sections.footers }));
  },
  xls: async file => write(basicSheetToXlsx(file, await loadSheetLibrary(), 'xls')),
  ods: async file => write(basicSheetToXlsx(file, await loadSheetLibrary(), 'ods')),
};

const write = (output: string | Uint8Array) => void process.stdout.write(output);

async function* textOf(file: Buffer): AsyncGenerator<TextLine> {
  if (isCompoundFile(file)) {
    const { blocks, sections, isWhole } = extractDocStructured(file);
    for (const some of portions(blocks)) yield { blocks: some };
    yield { sections, truncated: !isWhole };
    return;
  }
  // A new document under an old name. The page shows its plain text.
  const { analysis } = await openDocx(file);
  if (!analysis.paragraphs.length) throw new Error('not a Word document');
  const paragraphs = analysis.paragraphs.map(({ parts }) => parts.map(part => part.text).join(''));
  for (const some of portions(paragraphs)) yield { paragraphs: some };
  yield { truncated: false };
}

/** So many that reading one line of them takes the back end a moment only. */
const PORTION = 500;
function* portions<T>(list: T[]): Generator<T[]> {
  for (let at = 0; at < list.length; at += PORTION) yield list.slice(at, at + PORTION);
}

// Whatever is still on its way out when this ends is written before the process does.
try {
  await TASKS[process.argv[2] as WorkerTask](readFileSync(0));
} catch (error) {
  process.stderr.write(error instanceof Error ? error.message : String(error));
  process.exitCode = 1;
}
