import assert from 'node:assert/strict';
import { existsSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { read, SSF } from '@e965/xlsx';
import { openLibrary } from '../../../test/kit/library.ts';
import type { FmResult } from '../../shared/bridge/library.ts';
import { openZip, rewrite } from '../../shared/office/zip.ts';
import { WIN } from './paths.ts';
import { defaultTemplates, templatesDirName } from './seed-templates.ts';

const seeds = { templateDefaults: defaultTemplates, templateDirName: templatesDirName };
const errorOf = (answer: FmResult) => (answer.ok ? undefined : answer.error);
const SEEDS = ['Biên bản họp', 'Báo giá', 'Đơn xin nghỉ phép'];

test('the folder is made and filled once, in the first language', async t => {
  let locale = 'vi';
  const desk = openLibrary(t, {}, { ...seeds, locale: () => locale });
  const names = async () => {
    const listed = await desk.library.tplList();
    assert.ok(listed.ok);
    assert.equal(listed.dir, desk.path(join('Talvero', 'Mẫu văn bản')));
    return listed.templates.map(({ name }) => name).sort();
  };
  assert.deepEqual(await names(), SEEDS.toSorted());
  locale = 'en';
  assert.deepEqual(await names(), SEEDS.toSorted());
  rmSync(desk.path('Talvero'), { recursive: true });
  assert.deepEqual(await names(), []);
});

test('templates of the user’s own get no company, an interrupted start is completed', async t => {
  for (const [first, expected] of [
    ['Của tôi.docx', ['Của tôi.docx']],
    ['Quotation.xlsx', ['Leave request.docx', 'Meeting minutes.docx', 'Quotation.xlsx']],
  ] as const) {
    const { library, path } = openLibrary(t, { [`Talvero/Document templates/${first}`]: 'x' }, seeds);
    await library.tplList();
    assert.deepEqual(readdirSync(path('Talvero/Document templates')).sort(), expected);
  }
});

test('only documents of the folder are templates', async t => {
  const { library, path, put } = openLibrary(t, { 'secret.docx': 'x' }, seeds);
  await library.tplList();
  const dir = join('Talvero', 'Document templates');
  for (const name of ['~$a.docx', '.a.docx', 'a.doc', 'folder.docx/a.txt']) put(join(dir, name));
  if (!WIN) symlinkSync(path('secret.docx'), path(join(dir, 'link.docx')));
  const listed = await library.tplList();
  assert.deepEqual(listed.ok && listed.templates.length, 3);
  const read = await library.tplRead('Quotation.xlsx');
  assert.ok(read.ok && read.data.length > 1000 && read.name === 'Quotation' && read.ext === 'xlsx');
  for (const id of [
    '../../secret.docx',
    '..\\secret.docx',
    'a.doc',
    '~$a.docx',
    'folder.docx',
    '',
    7,
    ...(WIN ? [] : ['link.docx']),
  ])
    assert.equal(errorOf(await library.tplRead(id)), 'denied', `${id}`);
  assert.equal(errorOf(await library.tplRead('missing.docx')), 'notFound');
});

test('a filled template becomes a new document of a root', async t => {
  const { library, path } = openLibrary(t, { 'Minutes.docx': 'old' }, seeds);
  const [minutes, quotation] = (await defaultTemplates('en')).map(({ data }) => data);
  const create = async (name: unknown, data: unknown = minutes, ext = 'docx', root = 'documents') => {
    const created = await library.tplCreate(root, name, data, ext);
    return created.ok ? created.file.name : created.error;
  };
  assert.equal(await create('Minutes'), 'Minutes (2).docx');
  assert.equal(await create(' Minutes.DOCX '), 'Minutes (3).docx');
  assert.equal(await create('Họp tuần..'.normalize('NFD')), 'Họp tuần.docx');
  assert.equal(await create('Báo giá', quotation, 'xlsx'), 'Báo giá.xlsx');
  for (const name of ['', '..', 'CON', '.x', 'a/b', 'x'.repeat(201), 7])
    assert.equal(await create(name), 'invalid', `${name}`);
  assert.equal(await create('x', quotation), 'invalid');
  assert.equal(await create('x', 'text'), 'invalid');
  assert.equal(await create('x', minutes, 'pdf'), 'invalid');
  assert.equal(await create('x', minutes, 'docx', 'unknown'), 'denied');
  assert.ok(!existsSync(path('x.docx')));
});

test('a quotation shows its amounts as exactly as they are paid', async () => {
  for (const [locale, amount, total] of [
    ['vi', '90', '90'],
    ['id', '90', '90'],
    ['pt', '89.90', '89.90'],
    ['en', '89.90', '89.90'],
  ] as const) {
    const [, quotation] = await defaultTemplates(locale);
    const book = read(quotation!.data, { cellNF: true });
    const cells = book.Sheets[book.SheetNames[0]!]!;
    const shown = ['E7', 'E15', 'A7'].map(at => SSF.format(cells[at].z, 89.9));
    assert.deepEqual(shown, [amount, total, '90'], locale);
  }
});

test('an old quotation that hides the cents is replaced, unless the user has changed it', async t => {
  const templates = await defaultTemplates('en');
  const [, now] = templates;
  const zip = openZip(now!.data);
  const undo = async (name: string, ...changes: [string | RegExp, string][]) => {
    const text = await zip.text(zip.entry(name)!);
    return [name, Buffer.from(changes.reduce((done, change) => done.replaceAll(...change), text))] as const;
  };
  const before = [
    await undo('xl/styles.xml', ['count="7"', 'count="5"'], [/<xf numFmtId="4" [^>]*>/g, '']),
    await undo('xl/worksheets/sheet1.xml', ['s="5"', 's="2"'], ['s="6"', 's="3"']),
  ];
  const own = await undo('xl/sharedStrings.xml', ['QUOTATION', 'Minh Long – QUOTATION']);
  const old = await rewrite(zip, new Map(before));
  const changed = await rewrite(zip, new Map([...before, own]));
  for (const [locale, found, expected] of [
    ['en', old, now!.data],
    ['id', old, old],
    ['en', changed, changed],
  ] as const) {
    // Made anew, they would carry another time.
    const templateDefaults = async () => (locale === 'en' ? templates : defaultTemplates(locale));
    const desk = openLibrary(t, {}, { ...seeds, templateDefaults, locale: () => locale });
    await desk.library.tplList();
    const path = desk.path(join('Talvero', 'Document templates', 'Quotation.xlsx'));
    writeFileSync(path, found);
    const read = await desk.open().tplRead('Quotation.xlsx');
    assert.ok(read.ok && Buffer.from(read.data).equals(expected), locale);
  }
});

test('the templates hold their variables in order, each with its label once', async () => {
  for (const [locale, counts] of [
    ['vi', [19, 20]],
    ['th', [19, 17]],
  ] as const) {
    const [minutes, quotation, leave] = await defaultTemplates(locale);
    const text = (data: Uint8Array, part: string) => {
      const zip = openZip(data);
      return zip.text(zip.entry(part)!);
    };
    const keys = (xml: string) =>
      [...new Set([...xml.matchAll(/\{\{(\w+)/g)].map(([, key]) => key))].join(' ');
    const [first, second] = [
      await text(minutes!.data, 'word/document.xml'),
      await text(leave!.data, 'word/document.xml'),
    ];
    assert.deepEqual(
      [first, second].map(xml => xml.match(/<w:p>/g)!.length),
      counts,
    );
    // However long the names are, the two signatures stand side by side.
    assert.deepEqual(
      first.match(/<w:tab [^>]*>|<w:tab\/>/g),
      [...Array(2)].flatMap(() => ['<w:tab w:val="left" w:pos="4535"/>', '<w:tab/>']),
    );
    assert.equal(keys(first), 'tieu_de gio ngay dia_diem chu_tri nguoi_lap thanh_phan noi_dung ket_luan');
    assert.equal(
      keys(second),
      'kinh_gui nguoi_lap chuc_vu bo_phan so_ngay tu_ngay den_ngay ly_do ban_giao ngay',
    );
    // Without it the amounts are printed on a second page.
    assert.match(await text(quotation!.data, 'xl/worksheets/sheet1.xml'), /fitToPage="1".*<pageSetup /s);
    assert.equal(
      keys(await text(quotation!.data, 'xl/sharedStrings.xml')),
      'khach_hang so_bao_gia ngay nguoi_lap',
    );
  }
});
