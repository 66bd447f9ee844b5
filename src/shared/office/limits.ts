/** So many bytes an Office package may unpack to. A small file can declare and hold gigabytes. */
const MB = 1024 * 1024;
export const UNPACKED = {
  /** A part with the text of a document or the cells of a sheet. */
  main: 160 * MB,
  /** Any other part. */
  part: 48 * MB,
  total: 480 * MB,
};
