import { MIB } from '../units.ts';

/** So many bytes an Office package may unpack to. A small file can declare and hold gigabytes. */
export const UNPACKED = {
  /** A part with the text of a document or the cells of a sheet. */
  main: 160 * MIB,
  /** Any other part. */
  part: 48 * MIB,
  total: 480 * MIB,
};
