import { currentLocale } from '../ui/texts.ts';
import { numbersIn } from './edits/filled.ts';
import { saveSheets } from './save/save.ts';

/** Lets formulas count with what was filled into their cells; as texts, a total would leave the numbers out. */
export async function countFilled(
  filled: Uint8Array,
  template: Uint8Array,
  values: ReadonlyMap<string, string>,
): Promise<Uint8Array> {
  try {
    return await saveSheets({
      bytes: filled,
      results: null,
      ...(await numbersIn(template, values, currentLocale)),
    });
  } catch (error) {
    console.warn('[templates]', error); // its texts are better than no document
    return filled;
  }
}
