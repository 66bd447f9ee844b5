import { MIB } from '../units.ts';

/** No spreadsheet program takes more characters in a cell; some take the file for damaged. */
export const LONGEST_TEXT = 32_767;

/** So many bytes an Office package may unpack to. A small file can declare and hold gigabytes. */
export const UNPACKED = {
  /** A part with the text of a document or the cells of a sheet. */
  main: 160 * MIB,
  /** Any other part. */
  part: 48 * MIB,
  total: 480 * MIB,
};
