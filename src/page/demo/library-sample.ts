/** The documents of the demo: a few hundred in the folders of an office computer, with marks on some of them. */
import type { FmFile, FmMeta, FmRecent, FmRoot, FmSource, FmTemplate } from '../../shared/bridge/library.ts';
import { categoryOf, extensionOf } from '../../shared/file-formats.ts';
import { DAY_MS, HOUR_MS, MIB } from '../../shared/units.ts';

const HOME = 'C:\\Users\\demo';
const root = (id: string, folder: string): FmRoot => ({
  id,
  path: `${HOME}\\${folder}`,
  label: `fm.root.${folder.toLowerCase()}`,
  builtin: true,
  enabled: true,
});
export const ROOTS = [root('r1', 'Documents'), root('r2', 'Desktop'), root('r3', 'Downloads')];

const EXTENSIONS = ['docx', 'xlsx', 'pptx', 'pdf', 'txt', 'md', 'csv', 'doc'];
const FOLDERS = ['', '\\Du an A', '\\Du an B\\2024', '\\Luu tru'];
const NAMES = [
  'Bao cao tuan',
  'Hop dong',
  'Bang luong',
  'Ke hoach Q3',
  'Bao gia',
  'Bien ban hop',
  'Thuyet trinh',
  'Huong dan',
  'Danh sach nhan su',
  'Du toan',
];
const COUNT = 600;

/** Those who sent some of them: one in a chat of their own, the others in a group. */
const SENDERS = [
  { peerId: 'd1', peerName: 'Nguyễn Thị Phương Thảo', chatId: 'd1', chatName: 'Nguyễn Thị Phương Thảo' },
  { peerId: 'd2', peerName: 'Trần Quốc Đạt', chatId: 'g1', chatName: 'Nhóm Kinh doanh' },
  { peerId: 'd3', peerName: 'Đặng Thuỳ Linh', chatId: 'g1', chatName: 'Nhóm Kinh doanh' },
];

/** A record from the path below one of the folders. */
export function fileIn(
  { id: rootId, path }: FmRoot,
  below: string,
  more: Pick<FmFile, 'id' | 'size' | 'mtimeMs'>,
) {
  const full = `${path}\\${below}`;
  const [dir, name] = [full.slice(0, full.lastIndexOf('\\')), full.slice(full.lastIndexOf('\\') + 1)];
  const ext = extensionOf(name);
  return { ...more, path: full, name, ext, cat: categoryOf(name)!, rootId, dir } satisfies FmFile;
}

export function sampleFiles(now: number): FmFile[] {
  const pick = <T>(list: readonly T[], i: number): T => list[i % list.length]!;
  const files = Array.from({ length: COUNT }, (_, i): FmFile => {
    const root = pick(ROOTS, i);
    const name = `${pick(NAMES, i)} ${Math.floor(i / NAMES.length) + 1}.${pick(EXTENSIONS, i)}`;
    const file = fileIn(root, `${pick(FOLDERS, i)}\\${name}`.slice(1), {
      id: `m${i}`,
      size: ((i * 7919) % 900) * 1024 + (i % 53 ? 2048 : 60 * MIB),
      mtimeMs: now - ((i * 37) % 700) * DAY_MS - (i % 5) * HOUR_MS,
    });
    const source = sourceOf(i, file);
    return source ? { ...file, source } : file;
  });
  const old = (id: string, root: FmRoot, name: string, size: number, days: number) =>
    fileIn(root, `Luu tru\\${name}`, { id, size, mtimeMs: now - days * DAY_MS });
  return [
    ...files,
    old('mx0', ROOTS[0]!, 'Bang luong 2019.xls', 38_912, 400),
    old('mx1', ROOTS[1]!, 'Theo doi cong no.xls', 43_008, 490),
  ];
}

function sourceOf(i: number, { rootId, mtimeMs: ts }: FmFile): FmSource | null {
  const msgId = `msg${i}`;
  const sender = SENDERS[Math.floor(i / 12) % SENDERS.length]!;
  if (i % 4 === 1 && rootId === 'r3') return { ...sender, ts, direction: 'in', msgId };
  const { chatId, chatName } = SENDERS[0]!;
  return i % 11 ? null : { peerId: '', peerName: '', chatId, chatName, ts, direction: 'out', msgId };
}

export const sampleRecent = (files: readonly FmFile[], now: number): FmRecent[] => [
  { path: files[3]!.path, ts: now - HOUR_MS, kind: 'edit' },
  { path: files[12]!.path, ts: now - 5 * HOUR_MS, kind: 'open' },
  { path: files[27]!.path, ts: now - 26 * HOUR_MS, kind: 'open' },
];

/** Marks go by the path, whose capitals don't count. */
export const markKey = (path: string): string => path.toLowerCase();

export function sampleMarks(files: readonly FmFile[]): FmMeta {
  const [a, b, c, d] = [5, 9, 17, 21].map(i => markKey(files[i]!.path)) as [string, string, string, string];
  return {
    stars: [a, c],
    tags: { [a]: ['Hợp đồng', 'Q3'], [b]: ['Q3'] },
    collections: [{ id: 'c_demo1', name: 'Dự án A', paths: [a, b, d] }],
  };
}

/** The newest first. */
export const sampleVersions = ({ name, size }: FmFile, now: number) => [
  { id: `20260103-123000-${name}`, ts: now - 7 * HOUR_MS, size: Math.max(1, size - 622) },
  { id: `20260102-113000-${name}`, ts: now - 21 * HOUR_MS, size: Math.max(1, size - 311) },
  { id: `20260101-103000-${name}`, ts: now - 28 * HOUR_MS, size },
];

export const TEMPLATES_FOLDER = `${HOME}\\Documents\\Talvero\\Mẫu văn bản`;
const template = (name: string, ext: string, size: number) => ({ id: `${name}.${ext}`, name, ext, size });
export const sampleTemplates = (now: number): FmTemplate[] =>
  [
    template('Biên bản họp', 'docx', 4300),
    template('Đơn xin nghỉ phép', 'docx', 4100),
    template('Báo giá', 'xlsx', 5600),
  ].map(entry => ({ ...entry, mtimeMs: now - 3 * DAY_MS }));
