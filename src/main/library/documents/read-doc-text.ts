import { type DocBlock, type DocText, type FmResult, MAX_PARAS } from '../../../shared/bridge/library.ts';
import { MAX_DOC } from '../../../shared/file-formats.ts';
import { codeOf } from '../../disk/errors.ts';
import { answer, Refusal } from '../answer.ts';
import type { Gate } from '../gate.ts';
import { openChecked } from '../open.ts';
import type { RunWorker, TextLine } from './run-worker.ts';
import { blocksToParagraphs } from './word/body.ts';
import { ENCRYPTED } from './word/legacy-word.ts';

const LINE_FEED = 10;

/** Reads the text of an old Word file, with its structure where it has one. */
export const readDocTextWith =
  (gate: Gate, runWorker: RunWorker) =>
  (path: unknown): Promise<FmResult<DocText & { mtimeMs: number }>> =>
    answer(async () => {
      const checked = await gate(path);
      if (checked.ext !== 'doc') throw new Refusal('denied');
      const file = await openChecked(checked);
      try {
        const { size, mtimeMs } = await file.stat();
        if (size > MAX_DOC) throw new Refusal('tooBig');
        const { take, text } = collectText();
        await runWorker('text', file, take).catch(error => {
          if (codeOf(error)) throw error;
          const { message } = error as Error;
          throw new Refusal('invalid', message === ENCRYPTED ? { message, code: 'protected' } : { message });
        });
        return { ...text(), mtimeMs };
      } finally {
        await file.close();
      }
    });

/** Each line is read when it is complete, so a long document never holds up the event loop. */
function collectText() {
  const paragraphs: string[] = [];
  const blocks: DocBlock[] = [];
  let rest: Pick<DocText, 'sections' | 'truncated'> = { truncated: true };
  let begun: Buffer[] = [];

  function read(line: TextLine) {
    if ('truncated' in line) rest = line;
    else if ('paragraphs' in line) paragraphs.push(...line.paragraphs);
    else {
      for (const block of line.blocks) blocks.push(block);
      for (const paragraph of blocksToParagraphs(line.blocks)) paragraphs.push(paragraph);
    }
  }
  return {
    take(piece: Buffer) {
      let start = 0;
      for (let end = piece.indexOf(LINE_FEED); end >= 0; end = piece.indexOf(LINE_FEED, start)) {
        read(JSON.parse(Buffer.concat([...begun, piece.subarray(start, end)]).toString()));
        begun = [];
        start = end + 1;
      }
      begun.push(piece.subarray(start));
    },
    text(): DocText {
      while (paragraphs.length > 1 && !paragraphs.at(-1)!.trim()) paragraphs.pop();
      const truncated = rest.truncated || paragraphs.length > MAX_PARAS;
      const structure = rest.sections && { blocks, sections: rest.sections };
      return { paragraphs: paragraphs.slice(0, MAX_PARAS), truncated, ...structure };
    },
  };
}
