import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { FmFile, FmSource } from '../../../shared/bridge/library.ts';
import { categoryOf } from '../../../shared/file-formats.ts';

const { library } = await import('../library.ts');
const { listing } = await import('../listing.ts');
const { marks } = await import('../marks.ts');
const { Entry } = await import('./entry.ts');
const { find } = await import('./find.ts');
const { collation, comparison, merge, roughly, sortInSteps } = await import('./order.ts');
const { indexesBetween, layOut, topOf } = await import('./sections.ts');

const byText = collation('vi');

function entry(path: string, at = 0, more: Partial<FmFile> = {}) {
  const name = path.slice(path.lastIndexOf('/') + 1);
  const dir = path.slice(0, path.lastIndexOf('/'));
  const [ext, cat] = [name.slice(name.lastIndexOf('.') + 1), categoryOf(name)!];
  const file = { id: path, path, name, ext, cat, dir, rootId: 'documents', size: 1, mtimeMs: 0, ...more };
  return new Entry(file, at);
}
const source = (more: Partial<FmSource>): { source: FmSource } => ({
  source: {
    peerId: 'p1',
    peerName: 'Quỳnh',
    chatId: 'g1',
    chatName: 'Dự án',
    ts: 1,
    direction: 'in',
    msgId: 'm',
    ...more,
  },
});

const ALL = [
  entry('/d/Báo cáo tuần.docx', 0),
  entry('/d/Don xin nghi.docx', 1),
  entry('/d/Hợp đồng/Q3.pdf', 2, source({})),
  entry('/d/notes.md', 3, source({ direction: 'out', peerId: '', peerName: '' })),
  entry('/d/Bảng.xlsx', 4, source({ chatId: 'p1', chatName: 'Quỳnh' })),
];
const held = {
  ...marks,
  stars: new Set([ALL[0]!.key]),
  tags: new Map([[ALL[3]!.key, ['Quý 4', 'gấp']]]),
  collections: [{ id: 'c', name: 'Ký', paths: new Set([ALL[1]!.key, ALL[2]!.key]) }],
  used: new Map([
    [ALL[3]!.key, 5],
    [ALL[1]!.key, 9],
  ]),
};
const found = async (filters: Partial<typeof listing>) =>
  (await find(ALL, { ...listing, ...filters }, held)).shown.map(({ at }) => at);

test('finds words in any order, without their marks, wherever they stand', async () => {
  for (const [query, expected] of [
    ['  ', [0, 1, 2, 3, 4]],
    ['bao  CAO', [0]],
    ['cáo bao', [0]],
    ['đơn xin', [1]],
    ['hop dong', [2]],
    ['quynh', [2, 4]],
    ['du an q3', [2]],
    ['GẤP quy', [3]],
    ['bao cao q3', []],
    ['#gap', [3]],
    ['#quy 4', [3]],
  ] as const)
    assert.deepEqual(await found({ query }), expected, query);
});

test('finds a number as it stands on paper, with the slash that no name of a file can have', async () => {
  const named = [
    ...['Quyết định 12 QĐ-HĐQT.docx', 'Công văn 12-QĐ-HĐQT.pdf', 'Biên bản 04-10-2024 (2).pdf'],
    ...['คำสั่งที่ ๕-๒๕๗๐.docx', 'คำสั่งที่ 5-2570.pdf'], // Thais write either digits
  ];
  const entries = named.map((name, at) => entry(`/d/${name}`, at));
  for (const [query, expected] of [
    ['12/QĐ-HĐQT', [0, 1]],
    ['quyet dinh 12/qd', [0]],
    ['04/10/2024', [2]],
    ['10/04/2024', []],
    ['2024/(2', [2]],
    ['1/2', []],
    ['5/2570', [3, 4]],
    ['ที่ ๕/๒๕๗๐', [3, 4]],
  ] as const) {
    const { shown } = await find(entries, { ...listing, query }, held);
    assert.deepEqual(
      shown.map(({ at }) => at),
      expected,
      query,
    );
  }
});

test('folders are found by their names, and documents by a copied path, but not by what stands above all', async () => {
  library.roots = [
    { id: 'own', path: 'C:\\Users\\Quỳnh\\Documents', label: '', builtin: true, enabled: true },
  ];
  const file = { ...ALL[0]!.file, rootId: 'own', dir: 'C:\\Users\\Quỳnh\\Documents\\Kế toán' };
  const entries = [new Entry({ ...file, path: `${file.dir}\\a.docx` }, 0)];
  for (const [query, count] of [
    ['quynh', 0],
    ['ke toan', 1],
    ['documents', 1],
    ['"C:\\Users\\Quỳnh\\Documents\\Kế toán\\a.docx"', 1],
    ['c:/users/quỳnh/documents', 1],
    ['Z:\\Kế toán\\a.docx', 1],
    ['C:\\Users\\Quỳnh\\Documents\\Kế toán\\b.docx', 0],
  ] as const)
    assert.equal((await find(entries, { ...listing, query }, held)).shown.length, count, query);
});

test('a short word is no piece of what many names have in common', async () => {
  const root = (id: string, path: string, builtin = true) => ({
    id,
    path,
    label: '',
    builtin,
    enabled: true,
  });
  library.roots = [
    root('documents', 'C:\\Users\\an\\Documents'),
    root('talvero', 'C:\\Users\\an\\Downloads\\Talvero'),
    root('desktop', 'C:\\Users\\an\\Màn hình nền'),
    root('server', 'S:\\Phòng Đào tạo', false),
  ];
  const entries = [
    ['documents', 'C:\\Users\\an\\Documents', 'Giá cũ.docx'],
    ['documents', 'C:\\Users\\an\\Documents\\Talvero\\Mẫu', 'Giấy.docx'],
    ['talvero', 'C:\\Users\\an\\Downloads\\Talvero\\Đỗ Lan', 'Phép.pdf'],
    ['server', 'S:\\Phòng Đào tạo', '1.Đọc.xlsx'],
    ['desktop', 'C:\\Users\\an\\Màn hình nền', '12-QĐ.pdf'],
  ].map(([rootId, dir, name], at) => {
    return new Entry({ ...ALL[0]!.file, rootId: rootId!, dir: dir!, path: `${dir}\\${name}` }, at);
  });
  for (const [query, expected] of [
    ['cũ', [0]],
    ['đỗ', [2, 3]],
    ['về', []],
    ['đọc', [3]],
    ['1.do', [3]],
    ['dao tao', [3]],
    ['docx', [0, 1]],
    ['gia cu.doc', [0]],
    ['.xls', [3]],
    ['Documents', [0, 1]],
    ['talvero mẫu', [1]],
    ['documents\\talvero', [1]],
    ['màn hình', [4]],
    ['12/QĐ.pdf', [4]],
  ] as const) {
    const { shown } = await find(entries, { ...listing, query }, held);
    assert.deepEqual(
      shown.map(({ at }) => at),
      expected,
      query,
    );
  }
});

test('filters by source, tag, collection and chip', async () => {
  for (const [filters, expected] of [
    [{ source: 'in' }, [2, 4]],
    [{ source: 'mine' }, [0, 1, 3]],
    [{ sourceKey: 'c:g1' }, [2, 3]],
    [{ sourceKey: 'p:p1' }, [2, 4]],
    [{ tag: 'QUÝ 4' }, [3]],
    [{ collection: 'c' }, [1, 2]],
    [{ collection: 'gone' }, []],
    [{ chip: 'star' }, [0]],
    [{ chip: 'recent', sort: 'name' }, [1, 3]],
    [{ chip: 'pdf' }, [2]],
  ] as [Partial<typeof listing>, number[]][])
    assert.deepEqual(await found(filters), expected, JSON.stringify(filters));
});

test('every chip tells how many documents it would list, whichever is chosen', async () => {
  const { counts } = await find(ALL, { ...listing, query: 'd', chip: 'pdf' }, held);
  assert.deepEqual(counts, { all: 5, recent: 2, star: 1, doc: 2, sheet: 1, slide: 0, pdf: 1, text: 1 });
});

test('sorts by each key, names rising where it is equal', async () => {
  const files = [
    entry('/b/Report 10.txt', 0, { size: 5, mtimeMs: 3 }),
    entry('/a/report 2.txt', 1, { size: 5, mtimeMs: -1e13 }),
    entry('/b/Ăn trưa.txt', 2, { size: 9e12, mtimeMs: 3 }),
    entry('/a/REPORT 2.txt', 3, { size: 1, mtimeMs: 2 }),
  ];
  for (const [sort, direction, expected] of [
    ['name', 1, [2, 1, 3, 0]],
    ['name', -1, [0, 1, 3, 2]],
    ['date', -1, [2, 0, 3, 1]],
    ['size', -1, [2, 1, 0, 3]],
    ['folder', 1, [1, 3, 2, 0]],
    ['folder', -1, [2, 0, 1, 3]],
  ] as const) {
    const compare = comparison({ sort, direction }, byText);
    const order = (list: typeof files) => list.map(({ at }) => at);
    const sorted = await sortInSteps(await roughly(files, { sort, direction }), compare);
    assert.deepEqual(order(sorted), expected, `${sort} ${direction}`);
    const [changed, ...others] = files;
    assert.deepEqual(order(await merge(others.sort(compare), [changed!], compare)), expected);
    files.sort((a, b) => a.at - b.at);
  }
  const many = Array.from({ length: 5000 }, (_, at) => (at * 7919) % 5003);
  assert.deepEqual(
    await sortInSteps(many, (a, b) => a - b),
    many.toSorted((a, b) => a - b),
  );
});

test('groups keep their order, and rows are found by their height', async () => {
  const march = new Date(2024, 2, 5).getTime();
  const february = new Date(2024, 1, 1).getTime();
  const files = [
    entry('C:\\Users\\demo\\Documents\\Z/b.pdf', 0, { mtimeMs: february }),
    entry('C:\\Docs\\A/a.docx', 1, { mtimeMs: march }),
    entry('C:\\Docs\\A/c.pdf', 2, { mtimeMs: february - 1, ...source({ direction: 'out', ts: march }) }),
  ].map(({ file }) => file);
  const shown = async (group: 'folder' | 'month') => {
    const layout = await layOut(files, group, byText);
    return layout.sections.map(({ head, from, count }) => [
      head!.label,
      ...layout.files.slice(from, from + count).map(({ name }) => name),
    ]);
  };
  assert.deepEqual(await shown('folder'), [
    ['C:\\Docs\\A', 'a.docx', 'c.pdf'],
    ['…\\Documents\\Z', 'b.pdf'],
  ]);
  assert.deepEqual(await shown('month'), [
    ['03/2024', 'a.docx'],
    ['02/2024', 'b.pdf', 'c.pdf'],
  ]);

  const layout = await layOut(files, 'folder', byText);
  assert.deepEqual([...files.map((_, i) => topOf(layout, i)), layout.height], [28, 72, 144, 188]);
  assert.deepEqual(
    [
      [-200, 27],
      [28, 72],
      [71, 73],
      [0, 9999],
      [200, 300],
    ].map(([above, below]) => indexesBetween(layout.sections[0]!, above!, below!)),
    [
      [0, 0],
      [0, 1],
      [0, 2],
      [0, 2],
      [2, 2],
    ],
  );
});
