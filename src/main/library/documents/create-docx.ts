import type { FmFile, FmResult } from '../../../shared/bridge/library.ts';
import { buildStructuredDocx } from '../../../shared/office/write-docx.ts';
import { answer, Refusal } from '../answer.ts';
import type { Gate } from '../gate.ts';
import { type NewFiles, nameSuffix } from '../new-files.ts';
import { itemsToBlocks, lengthOf, validDocExtras, validDocItems } from './doc-items.ts';

/** UTF-16 units of all texts together. */
const MAX_DOC_CHARS = 5_242_880;

/** Saves the edited text of an old Word file as a new document beside it. The old file stays as it is. */
export const createDocxWriter =
  (deps: { check: Gate; writeBeside: NewFiles['writeBeside']; editedSuffix?: () => string }) =>
  (path: unknown, items: unknown, extras: unknown): Promise<FmResult<{ file: FmFile }>> =>
    answer(async () => {
      const valid = validDocItems(items);
      const edges = validDocExtras(extras);
      if (!valid || !edges) throw new Refusal('invalid');
      if (lengthOf(valid) > MAX_DOC_CHARS) throw new Refusal('tooBig');
      const source = await deps.check(path);
      if (source.ext !== 'doc') throw new Refusal('denied');
      const bytes = await buildStructuredDocx(itemsToBlocks(valid), edges);
      const suffix = nameSuffix(deps.editedSuffix, '(đã sửa)', '(edited)');
      return { file: await deps.writeBeside(source, suffix, 'docx', bytes) };
    });
