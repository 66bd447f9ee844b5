/** What a byte does to the sum, and what it does with one, two or three more behind it. */
const CRC_1 = Uint32Array.from({ length: 256 }, (_, value) => {
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1;
  return value;
});
const withOneMore = (table: Uint32Array) => table.map(sum => (sum >>> 8) ^ CRC_1[sum & 0xff]!);
const CRC_2 = withOneMore(CRC_1);
const CRC_3 = withOneMore(CRC_2);
const CRC_4 = withOneMore(CRC_3);

/** Goes on from the sum of what came before. Four bytes at a time, since long parts are waited for. */
export function crc32(bytes: Uint8Array, before = 0): number {
  let crc = ~before;
  let at = 0;
  for (const end = bytes.length - 3; at < end; at += 4) {
    crc ^= bytes[at]! | (bytes[at + 1]! << 8) | (bytes[at + 2]! << 16) | (bytes[at + 3]! << 24);
    crc = CRC_4[crc & 0xff]! ^ CRC_3[(crc >>> 8) & 0xff]! ^ CRC_2[(crc >>> 16) & 0xff]! ^ CRC_1[crc >>> 24]!;
  }
  for (; at < bytes.length; at++) crc = (crc >>> 8) ^ CRC_1[(crc ^ bytes[at]!) & 0xff]!;
  return ~crc >>> 0;
}
