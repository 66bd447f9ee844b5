import assert from 'node:assert/strict';
import { copyFileSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { buildCompoundFile } from '../../../../test/kit/compound-file.ts';
import { docx, p } from '../../../../test/kit/docx.ts';
import { openHttpServer } from '../../../../test/kit/http-server.ts';
import { NO_LIBRE_OFFICE, officeConverts } from '../../../../test/kit/libre-office.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { workbook } from '../../../../test/kit/workbook.ts';
import type { FmFile } from '../../../shared/bridge/library.ts';
import { buildZip } from '../../../shared/office/package-parts.ts';
import { openZip } from '../../../shared/office/zip.ts';
import type { Locale } from '../../../shared/texts.ts';
import { createWorkers } from '../documents/run-worker.ts';
import { checkRecv } from '../gate.ts';
import { createNewFiles } from '../new-files.ts';
import { loadSheetLibrary } from './basic-sheet.ts';
import { createLegacyConverter, type LegacyConverter, type LegacyConverterDeps } from './converter.ts';
import { createConversion } from './library-conversion.ts';

const conversion = (converter?: LegacyConverter) =>
  createConversion({
    check: checkRecv,
    writeBeside: createNewFiles({ toFile: path => ({ path }) as FmFile, add: () => {} }).writeBeside,
    runWorker: createWorkers(join(process.env.TALVERO_BUILD!, 'main/document-worker.js')),
    converter,
    convertedSuffix: () => '(converted)',
  });

/** An office program that answers at once. */
const quick = (deps: Partial<LegacyConverterDeps> = {}) =>
  createLegacyConverter({
    cacheDir: temporaryFolder(),
    locale: () => 'vi',
    sofficeCandidates: [],
    regQuery: async () => 'Word.Application.16',
    async run(_, __, { env }) {
      writeFileSync(env.TALVERO_CV_DST!, 'PK\x03\x04');
      return { code: 0, stdout: 'OK\n', timedOut: false, aborted: false };
    },
    ...deps,
  });

const xls = async () => {
  const sheets = await loadSheetLibrary();
  const workbook = sheets.utils.book_new();
  sheets.utils.book_append_sheet(workbook, sheets.utils.aoa_to_sheet([['Số tiền', 5]]), 'Quý');
  return sheets.write(workbook, { type: 'buffer', bookType: 'biff8' }) as Buffer;
};

/** All text that a new Office document holds, without its tags. */
async function wordsOf(path: string): Promise<string> {
  const zip = openZip(readFileSync(path));
  const parts = zip.entries.filter(({ name }) =>
    /document\.xml$|sharedStrings|(sheet|slide)1\.xml$/.test(name),
  );
  return (await Promise.all(parts.map(part => zip.text(part)))).join(' ').replace(/<[^>]*>/g, ' ');
}

test('a preview is read by its token, which lives as long as it is used', async t => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'a.doc'), 'old');
  const { convertPreview, convertRead, convertClose } = conversion(quick());
  const preview = async () => {
    const answer = await convertPreview(join(folder, 'a.doc'));
    assert.ok(answer.ok && /^cv_[0-9a-f]{32}$/.test(answer.token));
    return answer.token;
  };
  const isOpen = async (token: string) => (await convertRead(token)).ok;

  const first = await preview();
  const answer = await convertRead(first);
  assert.deepEqual(answer.ok && [answer.ext, `${answer.data}`], ['docx', 'PK\x03\x04']);
  assert.deepEqual([convertClose(first), convertClose(first), await isOpen(first)], [true, false, false]);

  const [used, unused] = [await preview(), await preview()];
  for (let minutes = 0; minutes < 40; minutes += 10) {
    t.mock.timers.tick(600_001);
    assert.ok(await isOpen(used));
  }
  await preview();
  assert.deepEqual([await isOpen(used), await isOpen(unused)], [true, false]);
  for (let count = 0; count < 15; count++) await preview();
  assert.ok(await isOpen(used));
  await preview();
  assert.ok(!(await isOpen(used)), 'the earliest made way');
});

test('every refusal says what the page needs to know', async () => {
  const folder = temporaryFolder();
  const path = (name: string, size?: number) => {
    writeFileSync(join(folder, name), 'x');
    if (size) truncateSync(join(folder, name), size);
    return join(folder, name);
  };
  const [withOffice, without] = [conversion(quick()), conversion()];
  const allowBasic = { allowBasic: true };
  for (const [answer, error, code] of [
    [withOffice.convertPreview(path('a.doc'), 'a b'), 'invalid'],
    [withOffice.convertPreview(path('a.doc'), ''), 'invalid'],
    [withOffice.convertPreview(path('a.docx')), 'denied'],
    [withOffice.convertPreview(path('a.exe')), 'denied'],
    [withOffice.convertPreview(path('a.odt'), null, { cacheOnly: true }), 'failed', 'notCached'],
    [withOffice.convertSave(path('long.doc', 62_914_561)), 'tooBig', 'tooBig'],
    [without.convertPreview(path('a.doc')), 'failed', 'noEngine'],
    [without.convertSave(path('a.xls'), null, { allowBasic: 'true' }), 'failed', 'noEngine'],
    [without.convertSave(path('a.ppt'), null, allowBasic), 'failed', 'noEngine'],
    [without.convertSave(path('a.xls'), null, allowBasic), 'invalid', 'invalid'],
    [without.convertSave(path('a.ods'), null, allowBasic), 'invalid', 'invalid'],
    [without.convertSave(path('b.doc'), null, allowBasic), 'invalid', 'invalid'],
    [without.convertSave(path('b.xls', 31_457_281), null, allowBasic), 'tooBig', 'tooBig'],
  ] as const)
    assert.deepEqual(await answer, code ? { ok: false, error, code } : { ok: false, error });
  assert.ok(!readdirSync(folder).some(name => name.includes('(converted)')));
  assert.deepEqual([without.convertCancel('a'), withOffice.convertCancel(1)], [false, false]);
});

test('the page hears which formats can be made, and no path but that of LibreOffice', async () => {
  const { engines, byTarget, basic } = await conversion(
    quick({ regQuery: async key => (key.includes('Excel') ? '' : null), powershellPath: 'C:\\ps.exe' }),
  ).convertEngines();
  assert.deepEqual(engines, [{ id: 'msoffice', label: 'Microsoft Office', path: '', targets: ['xlsx'] }]);
  assert.deepEqual(byTarget, { docx: null, xlsx: 'msoffice', pptx: null });
  assert.deepEqual(basic, ['doc', 'xls', 'ods']);
  assert.deepEqual((await conversion().convertEngines()).engines, []);
});

test('without an office program the content of a document comes over', async () => {
  const folder = temporaryFolder();
  copyFileSync('test/files/every-kind-of-text.doc', join(folder, 'a.doc'));
  writeFileSync(join(folder, 'b.xls'), await xls());
  writeFileSync(join(folder, 'c.xls'), '\n<HTML><table><tr><td>Số tiền</td></tr></table></html>');
  // As some programs call what they export.
  writeFileSync(join(folder, 'd.doc'), await docx(p('Hợp đồng')));
  writeFileSync(
    join(folder, 'd.xls'),
    await workbook({ sheet: '<sheetData><row><c><v>405</v></c></row></sheetData>' }),
  );
  for (const [name, words] of [
    ['a.doc', /Tiêu đề.*đầu ô.*mục sau ngắt/s],
    ['b.xls', /Số tiền/],
    ['c.xls', /Số tiền/],
    ['d.doc', /Hợp đồng/],
    ['d.xls', /405/],
  ] as const) {
    const answer = await conversion().convertSave(join(folder, name), null, { allowBasic: true });
    assert.ok(answer.ok, JSON.stringify(answer));
    assert.deepEqual([answer.engine, answer.lossy], ['basic', true]);
    assert.match(answer.file.path, / \(converted\)\.(docx|xlsx)$/);
    assert.match(await wordsOf(answer.file.path), words);
  }
});

test('a table that is called a workbook keeps its amounts, whatever office program is there', async () => {
  const folder = temporaryFolder();
  const page = '<table><tr><td>0912</td><td>Phí chuyển tiền</td><td>22.000</td></tr></table>';
  const excels = `<?xml version="1.0"?><Workbook xmlns="urn:schemas-microsoft-com:office:spreadsheet"/>`;
  writeFileSync(join(folder, 'a.xls'), page);
  writeFileSync(join(folder, 'b.xls'), '\ufeffSao kê\n\n0912\tPhí chuyển tiền\t22.000\n', 'utf16le');
  const packed = 'MIME-Version: 1.0\nContent-Type: multipart/related;\n\tboundary="a"\n';
  writeFileSync(join(folder, 'c.xls'), excels);
  writeFileSync(join(folder, 'd.xls'), packed);
  const { convertSave } = conversion(quick());
  for (const name of ['a.xls', 'b.xls']) {
    const answer = await convertSave(join(folder, name));
    assert.ok(answer.ok, JSON.stringify(answer));
    assert.match(await wordsOf(answer.file.path), /0912 +Phí chuyển tiền.* 22000 /s, name);
  }
  for (const name of ['c.xls', 'd.xls']) {
    const answer = await convertSave(join(folder, name));
    assert.equal(answer.ok && answer.engine, 'msoffice', name);
  }
});

test('a password is named where a document can’t be converted for it', async () => {
  const folder = temporaryFolder();
  const locked = readFileSync('test/files/every-kind-of-text.doc');
  writeFileSync(join(folder, 'open.doc'), locked);
  locked[locked.indexOf('eca5', 0, 'hex') + 11]! |= 1;
  writeFileSync(join(folder, 'locked.doc'), locked);
  writeFileSync(join(folder, 'locked.xls'), buildCompoundFile({ encryption: Buffer.alloc(1) }));
  // As LibreOffice does with all that it can't open.
  const makesNothing = quick({
    run: async () => ({ code: 0, stdout: '', timedOut: false, aborted: false }),
  });
  const codeOf = async (name: string, converter?: LegacyConverter) => {
    const answer = await conversion(converter).convertSave(join(folder, name), null, { allowBasic: true });
    return answer.ok || answer.code;
  };
  for (const name of ['locked.doc', 'locked.xls'])
    assert.deepEqual(
      [await codeOf(name, makesNothing), await codeOf(name)],
      ['protected', 'protected'],
      name,
    );
  assert.equal(await codeOf('open.doc', makesNothing), 'noOutput');
});

/** Documents in the open format, each with a picture that lies at `url`. */
function openDocument(kind: 'spreadsheet' | 'presentation', url: string) {
  const picture = `<draw:frame svg:width="3cm" svg:height="3cm"><draw:image xlink:href="${url}/${kind}.png"/></draw:frame>`;
  const body = {
    spreadsheet: `<table:table table:name="A"><table:shapes>${picture}</table:shapes><table:table-row><table:table-cell office:value-type="string"><text:p>Xin chào</text:p></table:table-cell></table:table-row></table:table>`,
    presentation: `<draw:page draw:name="1">${picture}<draw:frame svg:width="9cm" svg:height="2cm"><draw:text-box><text:p>Xin chào</text:p></draw:text-box></draw:frame></draw:page>`,
  }[kind];
  const open = 'urn:oasis:names:tc:opendocument:xmlns';
  const type = `application/vnd.oasis.opendocument.${kind}`;
  return buildZip([
    ['mimetype', type],
    [
      'META-INF/manifest.xml',
      `<m:manifest xmlns:m="${open}:manifest:1.0"><m:file-entry m:full-path="/" m:media-type="${type}"/><m:file-entry m:full-path="content.xml" m:media-type="text/xml"/></m:manifest>`,
    ],
    [
      'content.xml',
      `<office:document-content xmlns:office="${open}:office:1.0" xmlns:text="${open}:text:1.0" xmlns:table="${open}:table:1.0" xmlns:draw="${open}:drawing:1.0" xmlns:svg="${open}:svg-compatible:1.0" xmlns:xlink="http://www.w3.org/1999/xlink" office:version="1.2"><office:body><office:${kind}>${body}</office:${kind}></office:body></office:document-content>`,
    ],
  ]);
}

async function countingServer(t: TestContext) {
  const asked: string[] = [];
  const url = await openHttpServer(t, (request, response) => {
    asked.push(`${request.method} ${request.url}`);
    response.writeHead(404).end();
  });
  return { asked, url };
}

test('LibreOffice converts into every new format and asks nobody for anything', {
  skip: NO_LIBRE_OFFICE,
}, async t => {
  const { asked, url } = await countingServer(t);
  const other = await countingServer(t);
  const asInstalled = officeConverts('pdf', { 'a.odp': await openDocument('presentation', other.url) });
  const folder = temporaryFolder();
  // It takes seconds to start, so one document has to do for each format.
  const documents = {
    // Many a web site calls its pages so.
    'a.doc': `<html><link rel="stylesheet" href="${url}/a.css"><img src="${url}/a.png"><p>Xin chào`,
    'b.ods': await openDocument('spreadsheet', url),
    'c.odp': await openDocument('presentation', url),
  };
  // People's names are part of the path, and LibreOffice wants it as a URL.
  const cacheDir = join(temporaryFolder(), 'Đặng Thị $Hà #1 100%');
  const { convertSave } = conversion(createLegacyConverter({ cacheDir, locale: () => 'vi' }));
  for (const [name, bytes] of Object.entries(documents)) {
    writeFileSync(join(folder, name), bytes);
    const answer = await convertSave(join(folder, name));
    assert.ok(
      answer.ok && answer.engine === 'libreoffice' && !answer.lossy,
      `${name}: ${JSON.stringify(answer)}`,
    );
    assert.match(await wordsOf(answer.file.path), /Xin chào/, name);
  }
  assert.deepEqual(asked, []);
  await asInstalled;
  assert.ok(other.asked.length, 'as it is installed, it asks');

  const again = await convertSave(join(folder, 'a.doc'));
  assert.ok(again.ok && again.file.path.endsWith('a (converted) (2).docx'));
});

test('days of an old workbook stand before their months', { skip: NO_LIBRE_OFFICE }, async () => {
  const path = join(temporaryFolder(), 'a.xls');
  const { write } = await loadSheetLibrary();
  // They are stored by their numbers, 14 and 16.
  const A = {
    A1: { t: 'n', v: 46_361, z: 'm/d/yy' },
    A2: { t: 'n', v: 46_361, z: 'd-mmm' },
    '!ref': 'A1:A2',
  };
  writeFileSync(path, write({ SheetNames: ['A'], Sheets: { A } }, { type: 'buffer', bookType: 'biff8' }));
  let language: Locale = 'vi';
  const converter = createLegacyConverter({ cacheDir: temporaryFolder(), locale: () => language });
  for (const [locale, short] of [
    ['vi', '[$-809]dd\\-mmm'],
    ['pt', 'dd/mmm'], // changed meanwhile
  ] as const) {
    language = locale;
    const answer = await converter.convert(path, 'xlsx');
    assert.ok(answer.ok);
    const zip = openZip(readFileSync(answer.path));
    const styles = await zip.text(zip.entries.find(({ name }) => name === 'xl/styles.xml')!);
    const formats = [...styles.matchAll(/formatCode="([^"]*)"/g)].map(([, format]) => format);
    assert.deepEqual(formats, ['General', 'dd/mm/yyyy', short], locale);
  }
});

test('a cancelled LibreOffice ends with all its processes', { skip: NO_LIBRE_OFFICE }, async () => {
  const cacheDir = temporaryFolder();
  const running = (program: string) =>
    readdirSync('/proc').some(pid => {
      try {
        const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
        return command.includes(program) && command.includes(cacheDir);
      } catch {
        return false; // no process, or one that has just ended
      }
    });
  const converter = createLegacyConverter({ cacheDir, locale: () => 'vi' });
  const result = converter.convert('test/files/every-kind-of-text.doc', 'docx', { jobId: 'a' });
  while (!running('soffice.bin')) await new Promise(next => setTimeout(next, 5)); // two others have started it
  converter.cancel('a');
  assert.deepEqual(await result, { ok: false, code: 'cancelled' });
  assert.ok(!running('soffice'));
  assert.deepEqual(readdirSync(join(cacheDir, 'jobs')), []);
});
