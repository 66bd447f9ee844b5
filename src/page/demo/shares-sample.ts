/** What this computer and three colleagues share in the demo, with everything that can go wrong in it. */
import type {
  RemoteEntry,
  RemotePeer,
  RemoteShare,
  ShareApproval,
  ShareConfigView,
  ShareLogEntry,
  ShareRequest,
} from '../../shared/bridge/shares.ts';
import { extensionOf } from '../../shared/file-formats.ts';
import { DAY_MS, HOUR_MS, MIB, MINUTE_MS } from '../../shared/units.ts';

/** Whatever a colleague calls a file, it is shown as it is written. */
const MARKUP_NAME = '<img src=x onerror=alert(1)>.docx';

const PEOPLE = [
  { deviceId: '2', name: 'Nguyễn Thị Phương Thảo' },
  { deviceId: '4', name: 'Trần Quốc Đạt' },
  { deviceId: '6', name: 'Vũ Ngọc Khánh Huyền' },
];

const CODES = ['5B21-8F0C-D94A-77E3', 'C6E0-1D58-42BF-A903', '91A7-F3B6-08CD-2E54'];

/** Asks to look at the shared folders soon after they are switched on. */
export const VISITOR: ShareRequest = {
  deviceId: '8',
  name: 'Phạm Hoàng Gia Bảo',
  fpShort: '7C1E-09AB-F4D2-5B36',
};

/** Its drive isn't plugged in. */
export const MISSING_FOLDER = 's_0a1b2c3e';

export function sampleConfig(now: number): ShareConfigView {
  const approval = (
    i: number,
    state: ShareApproval['state'],
    days: number,
    stale = false,
  ): ShareApproval => ({ ...PEOPLE[i]!, fpShort: CODES[i]!, state, ts: now - days * DAY_MS, stale });
  return {
    enabled: false,
    approve: true,
    revision: 1,
    limits: { mbps: 30 },
    acl: { mode: 'known', devices: [], groups: [] },
    shares: [
      { id: 's_0a1b2c3d', label: 'Hồ sơ dự án', path: 'D:\\Du an\\Ho so', enabled: true, kind: 'folder' },
      { id: MISSING_FOLDER, label: 'Ổ USB cũ', path: 'E:\\USB', enabled: true, kind: 'folder' },
      {
        id: 's_0a1b2c3f',
        label: 'Mẫu văn bản',
        path: 'C:\\Users\\demo\\Documents\\Talvero\\Mau',
        enabled: false,
        kind: 'templates',
      },
    ],
    approvals: [approval(0, 'allow', 3), approval(1, 'deny', 1), approval(2, 'allow', 9, true)],
  };
}

const ACCESSES = 90;

/** Newest first, over about three days. */
export function sampleLog(now: number): ShareLogEntry[] {
  const paths = ['Hop dong/Hop dong 2026.docx', 'Bao cao/Q3.xlsx', 'Bao cao', MARKUP_NAME];
  return Array.from({ length: ACCESSES }, (_, i): ShareLogEntry => {
    const op = ['GET', 'LIST', 'STAT', 'GET'][i % 4]!;
    const who = i % 5 === 4 ? { deviceId: null, ip: '192.168.1.90', count: 3 } : PEOPLE[i % 3]!;
    return {
      ts: now - i * 47 * MINUTE_MS - (i % 7) * 1000,
      dir: i % 4 === 3 ? 'fetched' : 'served',
      op,
      ...who,
      share: 's_0a1b2c3d',
      path: paths[i % 4]!,
      ...(op === 'GET' && { bytes: 20_480 + i * 1313 }),
      result: i % 9 === 8 ? 'denied' : i % 13 === 12 ? 'pending' : 'ok',
    };
  });
}

export const OFFICE = 'mock-acc-0001';
/** Lets the user in at the third call. */
export const DIRECTOR = 'mock-ceo-0002';
/** Never has time. */
export const SECRETARY = 'mock-sec-0003';

export const SHARING: RemotePeer[] = [
  { deviceId: OFFICE, name: 'Máy Kế toán', fpShort: '3F9A-C0D1-7E52-B846' },
  { deviceId: DIRECTOR, name: 'Máy Giám đốc', fpShort: 'A17C-55E0-92FB-0D3E' },
  { deviceId: SECRETARY, name: '<b>Máy "Thư ký"</b> & Văn thư', fpShort: '08BD-E6F4-413A-97C2' },
];

export const REMOTE_SHARES: Record<string, RemoteShare[]> = {
  [OFFICE]: [
    { id: 's_a0000001', label: 'Hồ sơ kế toán', kind: 'folder' },
    { id: 's_a0000002', label: 'Mẫu văn bản', kind: 'templates' },
  ],
  [DIRECTOR]: [{ id: 's_c0000001', label: 'Kế hoạch 2027', kind: 'folder' }],
};

const folder = (name: string): RemoteEntry => ({ name, kind: 'dir' });

/** Every folder of a colleague by its path, in the order of an answer; the shared folder itself is the empty one. */
export function sampleFolders(now: number): Map<string, Map<string, RemoteEntry[]>> {
  const file = (name: string, size: number): RemoteEntry => ({
    name,
    kind: 'file',
    size,
    ext: extensionOf(name),
    mtimeMs: now - (size % 400) * DAY_MS - HOUR_MS,
  });
  const many = Array.from({ length: 10_000 }, (_, i) => {
    const ext = ['pdf', 'xlsx', 'docx', 'txt'][i % 4];
    return file(`Chung tu ${String(i + 1).padStart(5, '0')}.${ext}`, 1000 + ((i * 37) % 90_000));
  });
  const accounts = {
    '': [
      ...['Hợp đồng', 'Báo cáo', 'Chứng từ lớn', `Thư mục rất dài ${'x'.repeat(120)}`].map(folder),
      file('Danh sach nhan su.xlsx', 48_210),
      file('Ghi chu.txt', 1200),
      file('Huong dan.md', 3300),
      file(MARKUP_NAME, 9000),
      file('Bang ke (tong hop).pdf', 880_000),
      { ...file('Video tong ket.docx', 300 * MIB), big: true },
      file('Cu.doc', 24_000),
    ],
    'Hợp đồng': [
      ...['2025', '2026'].map(folder),
      file('Hop dong mau.docx', 31_000),
      file('Phu luc 1.docx', 12_000),
    ],
    'Hợp đồng/2026': [
      file('HD-001 Alpha.docx', 52_000),
      file('HD-002 Beta.docx', 61_000),
      file('Danh muc.csv', 2100),
      folder('Lưu trữ'),
    ],
    'Hợp đồng/2026/Lưu trữ': [file('HD-000 cu.docx', 41_000)],
    'Hợp đồng/2025': [file('HD-2025-01.pdf', 220_000)],
    'Báo cáo': [
      file('Q1.xlsx', 77_000),
      file('Q2.xlsx', 81_000),
      file('Q3.xlsx', 85_000),
      file('Tong ket nam.pptx', 2_400_000),
    ],
    'Chứng từ lớn': many,
  };
  const shares: [string, Record<string, RemoteEntry[]>][] = [
    [`${OFFICE}/s_a0000001`, accounts],
    [`${OFFICE}/s_a0000002`, { '': [file('Bien ban hop.docx', 8000), file('Bao gia.xlsx', 9000)] }],
    [`${DIRECTOR}/s_c0000001`, { '': [file('Ke hoach.docx', 22_000), file('Ngan sach.xlsx', 41_000)] }],
    [`${SECRETARY}/s_b0000001`, { '': [file('Cong van den.docx', 19_000)] }],
  ];
  const { compare } = new Intl.Collator();
  const inOrder = (a: RemoteEntry, b: RemoteEntry) =>
    Number(a.kind === 'file') - Number(b.kind === 'file') || compare(a.name, b.name);
  return new Map(
    shares.map(([key, folders]) => [
      key,
      new Map(Object.entries(folders).map(([path, entries]) => [path, entries.sort(inOrder)])),
    ]),
  );
}

export const PREVIEW_TEXT = `# Bản xem thử

Nội dung này chỉ là mẫu, thay cho một tệp trong tủ chung của đồng nghiệp.
Bạn chỉ đọc được, không sửa được.

1. Dòng thứ nhất
2. Dòng thứ hai
3. Dòng thứ ba
`;
export const PREVIEW_PARAGRAPHS = ['BẢN XEM THỬ', '', 'Nội dung mẫu của một tệp Word cũ trong tủ chung.'];
