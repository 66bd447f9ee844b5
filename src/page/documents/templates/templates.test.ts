import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openScripted } from '../../../../test/kit/demo.ts';
import { fileMessage } from '../../../../test/kit/file-message.ts';
import { withoutBrowser } from '../../../../test/kit/page.ts';
import { workbook } from '../../../../test/kit/workbook.ts';
import { buildMinimalDocx } from '../../../shared/office/write-docx.ts';
import { openZip } from '../../../shared/office/zip.ts';

declare const talvero: any;

/** Runs in the page: a template, and a document that was made of it. */
function prepare() {
  const places = { '/d/Talvero/Document templates': 'Báo giá.xlsx', '/d': 'Báo giá 02-01-2027.xlsx' };
  const files = Object.entries(places).map(([dir, name], i) => {
    const facts = {
      name,
      ext: 'xlsx',
      cat: 'sheet',
      rootId: 'r',
      size: 0,
      mtimeMs: 2e12 - i,
    };
    return { id: `${i}`, path: `${dir}/${name}`, dir, ...facts };
  });
  Object.assign(talvero.fm, {
    getRoots: async () => [{ id: 'r', path: '/d', label: 'd', builtin: false, enabled: true }],
    getRecent: async () => [],
    getCached: async () => null,
    scan: async () => ({ files, scannedAt: 1, truncated: false }),
    stat: async (path: string) => ({ ok: true, ...files.find(file => file.path === path) }),
    readBinary: async () => ({ ok: true, data: new Uint8Array(), mtimeMs: 2e12 }),
    locate: async () => files[1],
  });
  Object.assign(talvero.fm.recv, {
    stat: async () => ({ ok: true, size: 9, mtimeMs: 2e12 }),
    readBinary: (id: string) => talvero.fm.readBinary(id),
    locate: async () => files[1],
    editedTs: async () => null,
  });
}

test('whoever edits a template itself is led to a new document, with what they have written', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  await page.evaluate(
    bytes => {
      talvero.fm.readBinary = async () => ({ ok: true, data: Uint8Array.from(bytes), mtimeMs: 2e12 });
      talvero.fm.writeBinary = async () => ({ ok: true, mtimeMs: 2e12 });
    },
    [...(await workbook())],
  );
  const hint = page.getByText('This is the template itself');
  const edit = async (nth: number) => {
    await page.locator('.file-row').nth(nth).click();
    await page.click('#filesHead [data-do="edit"]');
    await page.getByRole('button', { name: 'Done editing' }).waitFor();
  };
  await page.click('#railFiles');
  await edit(1);
  assert.equal(await hint.isVisible(), false);
  await edit(0);
  await hint.waitFor();
  const dialog = page.getByRole('dialog', { name: 'Create a document from a template' });
  await page.locator('.xr-edit').press('7');
  // Pressed twice, it asks once.
  const button = page.getByRole('button', { name: 'Create from template…' });
  const save = page.getByRole('button', { name: 'Save anyway' });
  await button.click();
  await save.waitFor();
  await button.press('Enter');
  await save.click();
  await dialog.getByRole('option').first().waitFor();
  assert.equal(await page.getByText('Unsaved').count(), 0);
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  assert.equal(await dialog.count(), 0);
});

test('whoever gets a form is led from the chat to filling it in, until they have done so', {
  skip: withoutBrowser,
}, async t => {
  const { page, tell } = await openScripted(t, prepare);
  const row = '<row r="1"><c r="A1" t="inlineStr"><is><t>{{gia|Giá}}</t></is></c></row>';
  await page.evaluate(
    bytes => {
      const readBinary = async () => ({ ok: true, data: Uint8Array.from(bytes), mtimeMs: 2e12 });
      Object.assign(talvero.fm, { readBinary, writeBinary: async () => ({ ok: true, mtimeMs: 2e12 }) });
    },
    [...(await workbook({ sheet: `<sheetData>${row}</sheetData>` }))],
  );
  await page.click('#chatList [data-chat="4"]');
  await tell('onMessageNew', fileMessage('form', { name: 'Báo giá.xlsx', path: '/d/form' }));
  await page.locator('[data-id="form"] .file-main').click();
  const hint = page.getByText('This document has places to fill in');
  await page.locator('.sheet').getByRole('button', { name: 'Fill in…' }).click();
  await page.getByLabel('Giá', { exact: true }).waitFor();
  const me = await page.evaluate(async () => (await talvero.getMe()).name);
  assert.equal(await page.locator('#templateName').inputValue(), `Báo giá 02-01-2027 ${me}`);
  await page.getByRole('button', { name: 'Cancel' }).click();
  await hint.waitFor();
  await page.click('#filesHead [data-do="edit"]');
  await page.getByRole('button', { name: 'Done editing' }).waitFor();
  await page.locator('.xr-edit').press('7');
  await page.keyboard.press('Control+s');
  await page.getByRole('button', { name: 'Save anyway' }).click();
  await hint.waitFor({ state: 'detached' });
});

test('the name of the document says whom and which day it is for, and the form what cannot be filled in', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  const bytes = [
    ...(await buildMinimalDocx(['{{khach_hang}} {{Người liên hệ|Tên}} {{khach_hang_cu}} {{ngay}}'])),
  ];
  await page.evaluate(bytes => {
    const template = { id: 'Báo giá.docx', name: 'Báo giá', ext: 'docx', size: 1, mtimeMs: 1 };
    Object.assign(talvero.fm, {
      tplList: async () => ({ ok: true, dir: '/d', templates: [template] }),
      tplRead: async () => ({ ok: true, data: Uint8Array.from(bytes), name: 'Báo giá', ext: 'docx' }),
    });
  }, bytes);
  await page.click('#railFiles');
  await page.getByRole('button', { name: 'Create from template' }).first().click();
  await page.locator('[data-template]').click();
  await page.getByText('{{Người liên hệ|Tên}} will stay').getByText('write {{Người_liên_hệ}}').waitFor();
  const name = page.locator('#templateName');
  const today = (await name.inputValue()).slice('Báo giá '.length);
  const customer = page.locator('[data-variable="khach_hang"]');
  await customer.fill('Hoa Sen 1/2 ');
  assert.equal(await name.inputValue(), `Báo giá Hoa Sen 1-2 ${today}`);
  await page.locator('[data-variable="khach_hang_cu"]').fill('Sao Mai');
  await page.locator('[data-variable="ngay"]').fill('7/1/2027');
  assert.equal(await name.inputValue(), 'Báo giá Hoa Sen 1-2 07-01-2027');
  await name.fill('Giá tháng 1');
  await customer.fill('Hoa Sen');
  assert.equal(await name.inputValue(), 'Giá tháng 1');
});

test('the keyboard is at the new document, whatever was searched for before', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  await page.evaluate(() => {
    const made = { id: 'new', path: '/d/Mới.docx', dir: '/d', name: 'Mới.docx', ext: 'docx', cat: 'doc' };
    talvero.fm.tplCreate = async () => ({ ok: true, file: { ...made, rootId: 'r', size: 1, mtimeMs: 1 } });
  });
  await page.click('#railFiles');
  await page.fill('#filesSearch', 'báo giá');
  await page.click('#filesMore');
  await page.getByRole('menuitem', { name: 'Create from template' }).click();
  await page.locator('[data-template]').first().click();
  await page.getByRole('button', { name: 'Create document', exact: true }).click();
  await page.getByRole('button', { name: 'Create document', exact: true }).last().click();
  await page.locator('.file-row[aria-current]', { hasText: 'Mới.docx' }).waitFor();
  await page.focus('#filesList');
  await page.keyboard.press('Delete');
  await page.getByRole('dialog', { name: 'Mới.docx' }).waitFor();
});

test('a sheet that was made from a template says what its formulas give', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t, prepare);
  const row =
    '<row r="1"><c r="A1" t="inlineStr"><is><t>{{gia}}</t></is></c><c r="B1" s="1"><f>A1*1.1</f><v>0</v></c></row>';
  const styles = '<cellXfs count="2"><xf/><xf numFmtId="3"/></cellXfs>';
  const template = await workbook({ styles, sheet: `<sheetData>${row}</sheetData>` });
  await page.evaluate(
    bytes => {
      talvero.fm.tplRead = async () => ({ ok: true, data: Uint8Array.from(bytes), name: 'Giá', ext: 'xlsx' });
      talvero.fm.tplCreate = async (_root: string, _name: string, data: Uint8Array) => {
        Object.assign(globalThis, { made: [...data] });
        return { ok: false, error: 'denied' };
      };
    },
    [...template],
  );
  await page.click('#railFiles');
  await page.click('#filesMore');
  await page.getByRole('menuitem', { name: 'Create from template' }).click();
  await page.locator('[data-template$=".xlsx"]').first().click();
  await page.locator('[data-variable="gia"]').fill('1250');
  await page.getByRole('button', { name: 'Create document', exact: true }).click();
  const made = await page.waitForFunction(() => (globalThis as any).made);
  const zip = openZip(Uint8Array.from((await made.jsonValue()) as number[]));
  assert.match(await zip.text(zip.entry('xl/worksheets/sheet1.xml')!), /<f>A1\*1\.1<\/f><v>1375<\/v>/);
});

test('why a document is refused stands in view, however long the form is', {
  skip: withoutBrowser,
}, async t => {
  const { page } = await openScripted(t);
  await page.setViewportSize({ width: 1280, height: 600 });
  await page.click('#railFiles');
  await page.getByRole('button', { name: 'Create from template' }).click();
  await page.getByRole('option', { name: 'Đơn xin nghỉ phép' }).click();
  const name = page.getByLabel('File name');
  await name.fill('HĐ 021/2027');
  await name.press('Enter');
  const reason = page.getByRole('alert').filter({ hasText: "It can't contain /" });
  const [told, body] = [await reason.boundingBox(), await page.locator('.dialog-body').boundingBox()];
  assert.ok(told!.y + told!.height <= body!.y + body!.height, JSON.stringify({ told, body }));
  await name.fill('HĐ 021');
  await reason.waitFor({ state: 'detached' });
});

test('a template that was put into the folder meanwhile can be chosen', { skip: withoutBrowser }, async t => {
  const { page } = await openScripted(t);
  await page.evaluate(() => {
    const { tplList } = talvero.fm;
    talvero.fm.put = (name: string) => {
      talvero.fm.tplList = async () => {
        const listed = await tplList();
        return {
          ...listed,
          templates: [{ ...listed.templates[0], id: `${name}.docx`, name }, ...listed.templates],
        };
      };
    };
  });
  const comeBackTo = async (name: string) => {
    await page.evaluate(name => {
      talvero.fm.put(name);
      dispatchEvent(new Event('focus'));
    }, name);
  };
  await page.click('#railFiles');
  await page.getByRole('button', { name: 'Create from template' }).click();
  await page.locator('[data-template]:focus').waitFor();
  const chosen = await page.locator('[data-template]:focus').innerText();
  await comeBackTo('Hợp đồng');
  const added = page.getByRole('option', { name: 'Hợp đồng' });
  await added.waitFor();
  assert.equal(await page.locator('[data-template]:focus').innerText(), chosen);
  await page.getByRole('option', { name: 'Đơn xin nghỉ phép' }).click();
  await comeBackTo('Báo giá 2027');
  await page.getByRole('button', { name: 'Back' }).click();
  await page.getByRole('option', { name: 'Báo giá 2027' }).waitFor();
});
