/**
 * A program of its own: it reads the document on its standard input and writes what is asked for to its output. So a
 * hostile document harms no more than this process, whose memory and time are limited.
 */
import { readFileSync } from 'node:fs';
import { openDocx } from '../../../shared/office/docx/package.ts';
import { buildStructuredDocx } from '../../../shared/office/write-docx.ts';
import { isZip } from '../../../shared/office/zip.ts';
import { guardProcess } from '../../programs.ts';
import { basicSheetToXlsx, loadSheetLibrary } from '../convert/basic-sheet.ts';
import type { TextLine, WorkerTask } from './run-worker.ts';
import { isCompoundFile } from './word/compound-file.ts';
import { extractDocStructured } from './word/legacy-word.ts';

const TASKS: Record<WorkerTask, (file: Buffer) => void | Promise<void>> = {
  text: async file => {
    for await (const line of linesOf(file)) write(`${line}\n`);
  },
  doc: async file => {
    if (isNewAlready(file, 'word/document.xml')) return write(file);
    const { blocks, sections } = extractDocStructured(file);
    write(await buildStructuredDocx(blocks, { header: sections.headers, footer: sections.footers }));
  },
  xls: async file =>
    write(
      isNewAlready(file, 'xl/workbook.xml')
        ? file
        : await basicSheetToXlsx(file, await loadSheetLibrary(), 'xls'),
    ),
  ods: async file => write(await basicSheetToXlsx(file, await loadSheetLibrary(), 'ods')),
};

/** Some programs give their exports the old name. */
const isNewAlready = (file: Buffer, mainPart: string) => isZip(file) && file.includes(mainPart);
const write = (output: string | Uint8Array) => void process.stdout.write(output);

async function* linesOf(file: Buffer): AsyncGenerator<string> {
  if (isCompoundFile(file)) {
    const { blocks, sections, isWhole } = extractDocStructured(file);
    yield* portions('blocks', blocks);
    yield JSON.stringify({ sections, truncated: !isWhole } satisfies TextLine);
    return;
  }
  // A new document under an old name. The page shows its plain text.
  const found = await openDocx(file).catch(() => null);
  if (!found?.analysis.paragraphs.length) throw new Error('not a Word document');
  const paragraphs = found.analysis.paragraphs.map(({ parts }) => parts.map(part => part.text).join(''));
  yield* portions('paragraphs', paragraphs);
  yield JSON.stringify({ truncated: false } satisfies TextLine);
}

/** So long that reading a line takes the back end a moment only. */
const LINE_LENGTH = 50_000;

function* portions(name: 'blocks' | 'paragraphs', list: object[] | string[]): Generator<string> {
  let some: string[] = [];
  let length = 0;
  for (const [index, item] of list.entries()) {
    some.push(JSON.stringify(item));
    length += some.at(-1)!.length;
    if (length < LINE_LENGTH && index < list.length - 1) continue;
    yield `{"${name}":[${some}]}`;
    some = [];
    length = 0;
  }
}

// It has the user's document open, which nobody could replace while it lives on.
guardProcess().unref();

// Whatever is still on its way out when this ends is written before the process does.
try {
  await TASKS[process.argv[2] as WorkerTask](readFileSync(0));
} catch (error) {
  process.stderr.write(error instanceof Error ? error.message : String(error));
  process.exitCode = 1;
}
