const SECTOR = 512;
const ENTRY = 128;
const SMALLEST = 4096; // smaller streams would have to lie elsewhere
const OF_TABLE = 0xfffffffd;
const END = 0xfffffffe;
const NONE = 0xffffffff;

const padded = (content: Buffer, size = 0) =>
  Buffer.concat([content], Math.ceil(Math.max(size, content.length) / SECTOR) * SECTOR);

/** Lays streams out as old Office files do: first the table of all sector chains, which is at 512, then the directory. */
export function buildCompoundFile(streams: Record<string, Buffer>): Buffer {
  const contents = Object.values(streams).map(content => padded(content, SMALLEST));
  const directory = padded(Buffer.alloc((contents.length + 1) * ENTRY));
  const sectors = [directory, ...contents].map(part => part.length / SECTOR);
  const tableSectors = Math.ceil(sectors.reduce((sum, count) => sum + count) / (SECTOR / 4 - 1));

  const table = Buffer.alloc(tableSectors * SECTOR, 0xff);
  for (let sector = 0; sector < tableSectors; sector++) table.writeUInt32LE(OF_TABLE, sector * 4);
  let next = tableSectors;
  const starts = sectors.map(count => {
    const start = next;
    for (; next < start + count; next++) table.writeUInt32LE(next + 1, next * 4);
    table.writeUInt32LE(END, (next - 1) * 4);
    return start;
  });
  for (const [index, name] of ['Root Entry', ...Object.keys(streams)].entries()) {
    const entry = directory.subarray(index * ENTRY);
    entry.writeUInt16LE(entry.write(name, 'utf16le') + 2, 64);
    entry[66] = index ? 2 : 5;
    entry.writeUInt32LE(NONE, 68);
    entry.writeUInt32LE(index && index < contents.length ? index + 1 : NONE, 72);
    entry.writeUInt32LE(index ? NONE : 1, 76);
    entry.writeUInt32LE(index ? starts[index]! : END, 116);
    entry.writeUInt32LE(index ? contents[index - 1]!.length : 0, 120);
  }
  const header = Buffer.alloc(SECTOR, 0xff);
  header.fill(0, 0, 76);
  header.write('d0cf11e0a1b11ae1', 'hex');
  header.writeUInt16LE(3, 26);
  header.writeUInt16LE(0xfffe, 28);
  header.writeUInt16LE(9, 30);
  header.writeUInt16LE(6, 32);
  header.writeUInt32LE(tableSectors, 44);
  header.writeUInt32LE(tableSectors, 48);
  header.writeUInt32LE(SMALLEST, 56);
  header.writeUInt32LE(END, 60);
  header.writeUInt32LE(END, 68);
  for (let sector = 0; sector < tableSectors; sector++) header.writeUInt32LE(sector, 76 + sector * 4);
  return Buffer.concat([header, table, directory, ...contents]);
}
