import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { withoutBrowser } from '../../../../test/kit/browser.ts';
import { docx, openFile, p, show, W } from '../../../../test/kit/docx.ts';
import { openViewer } from '../../../../test/kit/viewer.ts';
import { openDocx } from '../../../shared/office/docx/package.ts';
import { flatText } from '../../../shared/office/docx/paragraph.ts';

const options = { skip: withoutBrowser };

const bar = (page: Page) => page.locator('.fv-bar').innerText();

test('a document lies in pages, and nothing in it reaches the outside', options, async t => {
  const evil = 'red;background-image:url(http://outside.test/a)';
  const { page } = await openViewer(t);
  const asked: string[] = [];
  page.on('request', request => {
    if (!/^(blob:|data:|http:\/\/talvero\.localhost\/parts\/)/.test(request.url())) asked.push(request.url());
  });
  await show(
    page,
    await docx(
      `${p('Một', '<w:jc w:val="center"/>')}
       <w:p><w:r><w:rPr><w:color w:val="${evil}"/></w:rPr><w:t>Hai</w:t><w:br w:type="page"/></w:r></w:p>
       <w:p><w:hyperlink r:id="l" xmlns:r="urn:r"><w:r><w:t>Ba</w:t></w:r></w:hyperlink></w:p>`,
      [
        [
          'word/styles.xml',
          `<w:styles ${W}><w:style w:styleId="a"><w:rPr><w:color w:val="${evil}"/></w:rPr></w:style></w:styles>`,
        ],
      ],
      [
        ['s', 'styles', 'styles.xml'],
        ['l', 'hyperlink', 'http://outside.test/link'],
      ],
    ),
  );
  assert.match(await bar(page), /1\/2/);
  const frame = page.frameLocator('.dxr-sheets iframe');
  assert.deepEqual(await frame.locator('section').allTextContents(), ['MộtHai', 'Ba']);
  assert.equal(await page.locator('iframe').getAttribute('sandbox'), '');
  assert.equal(await frame.locator('a').getAttribute('href'), null);
  await page.locator('.dxr-scroll').press('Tab'); // no key would lead out of the frame again
  assert.equal(await page.locator('iframe:focus').count(), 0);
  assert.deepEqual(asked, []);
});

test('the second click that opened a document leaves the keys where they are heard', options, async t => {
  const { page } = await openViewer(t);
  const slow = await page.addStyleTag({ content: '* { animation-delay: 1h !important }' });
  await show(page, await docx(p('Một')));
  const takesMouse = () => page.evaluate(() => document.elementFromPoint(600, 400)!.matches('iframe'));
  assert.equal(await takesMouse(), false);
  await slow.evaluate(style => (style as Element).remove());
  await page.evaluate(() => Promise.all(document.getAnimations().map(({ finished }) => finished)));
  assert.equal(await takesMouse(), true, 'its texts can be marked');
});

test('long texts go over several pages with their lists, notes and margins', options, async t => {
  const { page } = await openViewer(t);
  const field = (name: string) => `<w:fldSimple w:instr="${name}"><w:r><w:t>?</w:t></w:r></w:fldSimple>`;
  const mark = (type: string) => `<w:fldChar w:fldCharType="${type}"/>`;
  const unwritten = `<w:r>${mark('begin')}<w:instrText>PAGE</w:instrText>${mark('separate')}${mark('end')}</w:r>`;
  const note = '<w:r><w:footnoteReference w:id="7"/></w:r>';
  const row = '<w:tr><w:tc><w:p><w:r><w:t>ô</w:t></w:r></w:p></w:tc></w:tr>';
  const item = p('mục', '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>');
  await show(
    page,
    await docx(
      `${item}<w:tbl>${row.repeat(80)}</w:tbl>${item}<w:p><w:del><w:r><w:delText>cũ</w:delText></w:r></w:del><w:r><w:t>cuối</w:t></w:r>${note}</w:p>
       <w:sectPr><w:footerReference xmlns:r="urn:r" w:type="default" r:id="f"/></w:sectPr>`,
      [
        [
          'word/footer.xml',
          `<w:ftr ${W}><w:p><w:pPr><w:framePr w:vAnchor="text" w:xAlign="right"/></w:pPr>${unwritten}<w:r><w:t>/</w:t></w:r>${field('NUMPAGES')}</w:p></w:ftr>`,
        ],
        [
          'word/notes.xml',
          `<w:footnotes ${W}><w:footnote w:id="7"><w:p><w:r><w:footnoteRef/></w:r><w:r><w:t> nguồn</w:t></w:r></w:p></w:footnote></w:footnotes>`,
        ],
        [
          'word/numbering.xml',
          `<w:numbering ${W}><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:numFmt w:val="upperRoman"/><w:lvlText w:val="Điều %1."/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
        ],
      ],
      [
        ['f', 'footer', 'footer.xml'],
        ['n', 'footnotes', 'notes.xml'],
        ['l', 'numbering', 'numbering.xml'],
      ],
    ),
  );
  const sheets = await page.frameLocator('.dxr-sheets iframe').locator('section').allTextContents();
  assert.equal(sheets.length, 2);
  assert.match(sheets[0]!, /^Điều I\.\tmục(ô)+1\/2$/);
  assert.match(sheets[1]!, /^(ô)+Điều II\.\tmụccũcuối11 nguồn2\/2$/);
  assert.equal(sheets.join('').split('ô').length - 1, 80);
  const number = page.frameLocator('.dxr-sheets iframe').locator('footer p').first();
  assert.equal(await number.evaluate(paragraph => getComputedStyle(paragraph).float), 'right');
  // What was deleted isn't copied, nor the sign of a note or the foot between two pages.
  const copied = await number.evaluate(({ ownerDocument }) => {
    getSelection()!.selectAllChildren(ownerDocument.body);
    return getSelection()!.toString();
  });
  assert.match(copied, /mục\s+cuối\s+1? nguồn\s+2\/2\s*$/);
  assert.ok(!copied.includes('1/2'));
});

test('sections that are alike have the same sheets, wherever they stand', options, async t => {
  const footer = '<w:footerReference xmlns:r="urn:r" w:type="default" r:id="f"/>';
  const section = (width: number) =>
    p(
      `khổ ${width}`,
      `<w:sectPr>${footer}<w:pgSz w:w="${width}" w:h="15000"/><w:pgMar w:bottom="1500"/></w:sectPr>`,
    );
  const page = await openFile(
    t,
    await docx(
      [9000, 15000, 9000, 15000].map(section).join('') + p('hết'),
      [['word/footer.xml', `<w:ftr ${W}>${p('chân trang')}</w:ftr>`]],
      [['f', 'footer', 'footer.xml']],
    ),
  );
  const sheets = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('section')
    .evaluateAll(all =>
      all.map(sheet => `${Math.round(sheet.getBoundingClientRect().width)} ${sheet.textContent}`),
    );
  assert.deepEqual(sheets.slice(0, 4), [
    '600 khổ 9000chân trang',
    '1000 khổ 15000chân trang',
    '600 khổ 9000chân trang',
    '1000 khổ 15000chân trang',
  ]);
});

test(
  'empty lines at the end neither make a page nor press together what is on the last one',
  options,
  async t => {
    const page = await openFile(
      t,
      await docx(
        `${p('dòng').repeat(30)}${p('').repeat(50)}<w:sectPr><w:headerReference xmlns:r="urn:r" w:type="default" r:id="h"/><w:pgMar w:top="900" w:header="700"/></w:sectPr>`,
        [['word/header.xml', `<w:hdr ${W}>${p('đầu trang').repeat(9)}</w:hdr>`]],
        [['h', 'header', 'header.xml']],
      ),
    );
    assert.match(await bar(page), /1\/1/);
    const paragraphs = page.frameLocator('.dxr-sheets iframe').locator('p');
    const [header, text] = await Promise.all([8, 9].map(nth => paragraphs.nth(nth).boundingBox()));
    assert.ok(text!.y >= header!.y + header!.height - 1, 'the text begins below the header');
    // Nor do those at the end of a section.
    await show(page, await docx(`${p('dòng')}${p('').repeat(70)}${p('', '<w:sectPr/>')}${p('hai')}`));
    assert.match(await bar(page), /1\/2/);
  },
);

test('neither tabs, raised letters nor a drawn line push the lines apart', options, async t => {
  const line = `<w:r><w:drawing><wp:anchor xmlns:wp="urn:p"><wp:positionV relativeFrom="paragraph"><wp:posOffset>285750</wp:posOffset></wp:positionV>
    <wp:extent cx="952500" cy="9525"/><wp:wrapTopAndBottom/><a:graphic xmlns:a="urn:a"><a:graphicData><wps:wsp xmlns:wps="urn:s"/></a:graphicData></a:graphic></wp:anchor></w:drawing></w:r>`;
  const raised =
    '</w:t></w:r><w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>2</w:t></w:r><w:r><w:t>';
  const inCourier = p('c').replace('<w:r>', '$&<w:rPr><w:rFonts w:ascii="Courier New"/></w:rPr>');
  const body = [p('a'), p('a</w:t><w:tab/><w:t>b'), p(`m${raised}`), `<w:p>${line}</w:p>`, inCourier].join(
    '',
  );
  const page = await openFile(t, await docx(body));
  const heights = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('p')
    .evaluateAll(all => all.map(paragraph => Math.round(paragraph.getBoundingClientRect().height)));
  assert.deepEqual(heights, [heights[0], heights[0], heights[0], 31, 15]);
  // Nor does a font that the paragraph has beside that of its text.
  const fonts = await page
    .frameLocator('.dxr-sheets iframe')
    .getByText('c', { exact: true })
    .evaluate(text => [text, text.closest('p')!].map(one => getComputedStyle(one).fontFamily));
  assert.equal(fonts[0], fonts[1]);

  // Nor does the size that somebody has chosen for the whole window.
  const zoomTo = (zoom: string) =>
    page.evaluate(zoom => {
      document.documentElement.style.zoom = zoom;
    }, zoom);
  const tab = () =>
    page
      .frameLocator('.dxr-sheets iframe')
      .locator('.dx-tab')
      .evaluate(tab => tab.style.width);
  const width = await tab();
  t.after(() => zoomTo(''));
  await zoomTo('1.25');
  await show(page, await docx(body));
  assert.equal(await tab(), width);
});

test('texts with tabs between them stand apart, however many there are', options, async t => {
  const row = ['Bút bi', 'Cây', '4.200', '500', '2.100.000'].join('</w:t><w:tab/><w:t>');
  const rows = (count: number) => p(Array(count).fill(row).join('</w:t><w:br/><w:t>'));
  const page = await openFile(t, await docx(rows(9) + p('a</w:t><w:tab/><w:t>'.repeat(30)) + rows(501)));
  const places = await page
    .frameLocator('.dxr-sheets iframe')
    .first()
    .locator('section')
    .first()
    .evaluate(sheet => {
      const tabs = [...sheet.querySelectorAll('.dx-tab')].map(tab => tab.getBoundingClientRect());
      getSelection()!.selectAllChildren(sheet.querySelector('p')!);
      return {
        narrowest: Math.min(...tabs.map(({ width }) => width)),
        ends: tabs.map(({ right }) => right),
        copied: getSelection()!.toString(),
      };
    });
  assert.ok(places.narrowest > 4, `one is ${places.narrowest} wide`);
  assert.deepEqual(places.ends.slice(32, 36), places.ends.slice(0, 4), 'each line begins anew');
  assert.equal(places.copied.split('\n')[1], 'Bút bi\tCây\t4.200\t500\t2.100.000');
});

test('an entry of the contents leads to its heading', options, async t => {
  const entry = '<w:p><w:hyperlink w:anchor="_Toc1"><w:r><w:t>Điều 9</w:t></w:r></w:hyperlink></w:p>';
  const heading = `<w:p><w:bookmarkStart w:id="1" w:name="_Toc1"/><w:r><w:t>Điều 9</w:t></w:r></w:p>`;
  const page = await openFile(t, await docx(entry + p('dòng').repeat(900) + heading + p('dòng').repeat(90)));
  await page.waitForFunction(() => document.querySelector('.dxr-scroll')!.scrollHeight > 15_000);
  await page.locator('.dxr-link').click();
  const texts = page.frameLocator('.dxr-sheets iframe >> nth=-1').getByText('Điều 9');
  await page.waitForFunction(() => document.querySelector('.dxr-scroll')!.scrollTop > 10_000);
  const { y } = (await texts.last().boundingBox())!;
  assert.ok(y > 40 && y < 80, `${y} from the top`);
});

test(
  'charts, diagrams, form fields, pictographs and small letters above others are seen',
  options,
  async t => {
    const { page } = await openViewer(t);
    const drawing = (content: string) =>
      `<w:p><w:r><w:drawing><inline><extent cx="3000000" cy="2000000"/><graphic><graphicData>${content}</graphicData></graphic></inline></w:drawing></w:r></w:p>`;
    const field = (data: string) =>
      `<w:p><w:r><w:fldChar w:fldCharType="begin"><w:ffData>${data}</w:ffData></w:fldChar></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r></w:p>`;
    const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
    const values = (texts: unknown[]) =>
      `<numCache><ptCount val="${texts.length}"/>${texts.map((text, i) => `<pt idx="${i}"><v>${text}</v></pt>`).join('')}</numCache>`;
    await show(
      page,
      await docx(
        `${drawing('<chart id="c"/>')}${drawing('<relIds dm="d"/>')}
       ${field('<w:checkBox><w:default w:val="1"/><w:checked w:val="0"/></w:checkBox>')}
       ${field('<w:ddList><w:result w:val="1"/><w:listEntry w:val="Nam"/><w:listEntry w:val="Nữ &amp; khác"/></w:ddList>')}
       <w:p><w:r><w:ruby><w:rubyPr><w:hps w:val="10"/></w:rubyPr><w:rt>${run('きもん')}</w:rt><w:rubyBase>${run('鬼門')}</w:rubyBase></w:ruby></w:r></w:p>
       <w:p><w:r><w:rPr><mc:AlternateContent xmlns:mc="urn:mc"><mc:Choice Requires="w16se"/><mc:Fallback><w:rFonts w:ascii="Segoe UI Emoji"/></mc:Fallback></mc:AlternateContent></w:rPr>
         <mc:AlternateContent xmlns:mc="urn:mc"><mc:Choice Requires="w16se"><w16se:symEx xmlns:w16se="urn:s" w16se:font="Segoe UI Emoji" w16se:char="1F60A"/></mc:Choice><mc:Fallback><w:t>😊</w:t></mc:Fallback></mc:AlternateContent></w:r></w:p>`,
        [
          [
            'word/chart.xml',
            `<chartSpace><chart><title><rich><t>Doanh thu</t></rich></title><plotArea><barChart><ser><cat>${values(['Quý 1'])}</cat><val>${values([7])}</val></ser></barChart></plotArea></chart></chartSpace>`,
          ],
          ['word/data.xml', '<dataModel><dataModelExt relId="p"/></dataModel>'],
          [
            'word/picture.xml',
            '<drawing><spTree><sp><spPr><xfrm><off x="0" y="0"/><ext cx="1000000" cy="500000"/></xfrm></spPr><txBody><p><r><t>Giám đốc</t></r></p></txBody></sp></spTree></drawing>',
          ],
        ],
        [
          ['c', 'chart', 'chart.xml'],
          ['d', 'diagramData', 'data.xml'],
          ['p', 'diagramDrawing', 'picture.xml'],
        ],
      ),
    );
    const frame = page.frameLocator('.dxr-sheets iframe');
    const texts = await frame.locator('svg text').allTextContents();
    assert.deepEqual([texts[0], texts.at(-1)], ['Doanh thu', 'Quý 1']);
    assert.deepEqual(await frame.locator('p p, td p, div > p').allTextContents(), ['Giám đốc']);
    assert.match((await frame.locator('section').textContent())!, /☐Nữ & khác鬼門きもん😊$/);
    assert.equal(await frame.locator('rt').textContent(), 'きもん');
  },
);

test('only what has no style of its own looks like the usual one', options, async t => {
  const font = (name: string) => `<w:rPr><w:rFonts w:ascii="${name}"/></w:rPr>`;
  const style = (id: string, content: string) => `<w:style w:type="paragraph" ${id}>${content}</w:style>`;
  const usual = `<w:pPr><w:spacing w:before="600"/></w:pPr>${font('Georgia')}`;
  const styles = `<w:styles ${W}><w:docDefaults><w:rPrDefault>${font('Arial').replace('</w:rPr>', '<w:sz w:val="40"/>$&')}</w:rPrDefault></w:docDefaults>${style('w:default="1" w:styleId="a"', usual)}${style('w:styleId="b"', '<w:rPr><w:b/></w:rPr>')}<w:style w:type="table" w:default="1" w:styleId="t"><w:tblPr><w:tblCellMar><w:left w:w="150" w:type="dxa"/></w:tblCellMar></w:tblPr></w:style><w:style w:type="table" w:styleId="g"><w:tblStylePr w:type="firstRow"><w:rPr><w:b/></w:rPr></w:tblStylePr></w:style></w:styles>`;
  const rows = ['Tháng', '12'].map(text => `<w:tr><w:tc>${p(text)}</w:tc></w:tr>`).join('');
  const cell = '<w:r><w:rPr><w:spacing w:val="60"/><w:sz w:val="16"/></w:rPr><w:t>Số</w:t></w:r>';
  const marked = `<w:bookmarkStart w:id="1" w:name="b"/>${cell}`;
  const page = await openFile(
    t,
    await docx(
      `${p('Điều 1')}${p('Điều 2', '<w:pStyle w:val="b"/>')}<w:tbl><w:tr><w:tc><w:p>${cell}</w:p><w:p>${marked}</w:p></w:tc></w:tr></w:tbl><w:p/>
       <w:tbl><w:tblPr><w:tblStyle w:val="g"/><w:tblLook w:val="0020"/></w:tblPr>${rows}</w:tbl>`,
      [['word/styles.xml', styles]],
      [['s', 'styles', 'styles.xml']],
    ),
  );
  const frame = page.frameLocator('.dxr-sheets iframe');
  const looks = await frame.locator('article > p span').evaluateAll(spans =>
    spans.map(span => {
      const { fontFamily } = getComputedStyle(span);
      return `${/\w+/.exec(fontFamily)} ${getComputedStyle(span.parentElement!).marginTop}`;
    }),
  );
  assert.deepEqual(looks, ['Georgia 40px', 'Arial 0px']);
  const inCell = await frame
    .getByText('Số')
    .first()
    .evaluate(text => {
      const looks = [getComputedStyle(text.closest('td')!).paddingLeft, getComputedStyle(text).letterSpacing];
      return looks.map(length => Math.ceil(Number.parseFloat(length))); // the lines around a cell take less than 1
    });
  assert.deepEqual(inCell, [10, 4]);
  const [plain, marks] = await frame
    .locator('td')
    .first()
    .evaluate(cell => [...cell.children].map(line => line.getBoundingClientRect().height));
  assert.equal(marks, plain, 'a bookmark has no letters');
  const weights = await frame
    .locator('table:last-of-type span')
    .evaluateAll(texts => texts.map(text => getComputedStyle(text).fontWeight));
  assert.deepEqual(weights, ['700', '400'], 'the head of a table');
});

test(
  'lines keep to the grid of their section, and the strict form of the format is read alike',
  options,
  async t => {
    const text = (size: number, word: string) =>
      `<w:r><w:rPr><w:sz w:val="${size}"/></w:rPr><w:t>${word}</w:t></w:r>`;
    const body = `<w:p>${text(24, 'a')}${text(28, 'b')}</w:p><w:p/><w:p><w:pPr><w:snapToGrid w:val="0"/></w:pPr>${text(24, 'tự do')}</w:p>
    <w:p>${text(40, 'to')}</w:p><w:tbl><w:tr><w:tc><w:p>${text(24, 'ô')}</w:p></w:tc></w:tr></w:tbl>
    <w:p><w:pPr><w:spacing w:line="18pt" w:lineRule="auto"/><w:snapToGrid w:val="0"/></w:pPr>${text(24, 'c')}</w:p>
    <w:sectPr><w:docGrid w:type="lines" w:linePitch="360"/></w:sectPr>`;
    const strict = 'http://purl.oclc.org/ooxml/wordprocessingml/main';
    const main = `<w:document xmlns:w="${strict}"><w:body>${body}</w:body></w:document>`;
    const page = await openFile(t, await docx('', [['word/document.xml', main]]));
    const heights = await page
      .frameLocator('.dxr-sheets iframe')
      .locator('p')
      .evaluateAll(all => all.map(paragraph => Math.round(paragraph.getBoundingClientRect().height)));
    assert.deepEqual(heights.slice(0, 2), [24, 24], 'also an empty line');
    assert.ok(heights[2]! < 24 && heights[4]! < 24, 'neither where it is switched off nor in a table');
    assert.equal(heights[3], 48);
    assert.equal(heights[5], Math.round(16 * 1.15 * 1.5));
  },
);

test('letters from right to left have a weight of their own', options, async t => {
  const word = (text: string, look: string) =>
    `<w:p><w:r><w:rPr>${look}<w:rtl/></w:rPr><w:t>${text}</w:t></w:r></w:p>`;
  const page = await openFile(t, await docx(word('عنوان', '<w:bCs/>') + word('نص', '<w:b/>').repeat(9)));
  const texts = page.frameLocator('.dxr-sheets iframe').locator('p span');
  const weights = await texts.evaluateAll(texts => texts.map(text => getComputedStyle(text).fontWeight));
  assert.deepEqual(weights.slice(0, 2), ['700', '400']);
});

test(
  'what is switched off is off, white covers nothing, and dots stand within a centred line',
  options,
  async t => {
    const run = (look: string, text: string) =>
      `<w:p><w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r></w:p>`;
    const dots = (side: string) =>
      p(
        '(Số</w:t><w:tab/><w:t>)',
        `<w:jc w:val="${side}"/><w:tabs><w:tab w:val="left" w:leader="dot" w:pos="1500"/></w:tabs>`,
      );
    const styles = `<w:styles ${W}><w:style w:type="paragraph" w:styleId="a"><w:pPr><w:bidi/></w:pPr></w:style></w:styles>`;
    const page = await openFile(
      t,
      await docx(
        `${run('<w:b/><w:rtl w:val="0"/>', 'Đậm').repeat(9)}${run('<w:shd w:val="clear" w:fill="FFFFFF"/>', 'trắng')}
       ${p('trái', '<w:pStyle w:val="a"/><w:bidi w:val="0"/>')}${dots('center')}${dots('right')}`,
        [['word/styles.xml', styles]],
        [['s', 'styles', 'styles.xml']],
      ),
    );
    const frame = page.frameLocator('.dxr-sheets iframe');
    const look = (text: string, name: 'fontWeight' | 'backgroundColor' | 'direction') =>
      frame
        .getByText(text)
        .first()
        .evaluate((element, name) => getComputedStyle(element)[name], name);
    assert.equal(await look('Đậm', 'fontWeight'), '700');
    assert.equal(await look('trắng', 'backgroundColor'), 'rgba(0, 0, 0, 0)');
    assert.equal(await look('trái', 'direction'), 'ltr');
    const widths = await frame
      .locator('.dx-tab')
      .evaluateAll(tabs => tabs.map(tab => tab.getBoundingClientRect().width));
    assert.ok(
      widths.length === 2 && widths.every(width => width > 60 && width < 100),
      `${widths.join(' and ')} wide`,
    );
  },
);

test('a text box has nothing of the letters around it', options, async t => {
  const box = `<v:shape xmlns:v="urn:v" style="width:90pt;height:30pt"><v:textbox><w:txbxContent>${p('Lưu ý')}${p('dòng '.repeat(20))}${p('b')}</w:txbxContent></v:textbox></v:shape>`;
  const look = '<w:rPr><w:b/><w:i/><w:caps/><w:color w:val="FF0000"/></w:rPr>';
  const page = await openFile(t, await docx(`<w:p><w:r>${look}<w:pict>${box}</w:pict></w:r></w:p>`));
  const text = page.frameLocator('.dxr-sheets iframe').getByText('Lưu ý');
  const found = await text.evaluate(element => {
    const { fontWeight, fontStyle, textTransform, color } = getComputedStyle(element);
    return [fontWeight, fontStyle, textTransform, color];
  });
  assert.deepEqual(found, ['400', 'normal', 'none', 'rgb(0, 0, 0)']);
  // What finds no room goes on below the box, and not over its own lines.
  const hidden = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('div > p')
    .evaluateAll(all => all.map(paragraph => paragraph.scrollHeight - paragraph.clientHeight));
  assert.deepEqual(hidden, [0, 0, 0]);
});

test('a text that is too long for its box gets smaller letters', options, async t => {
  const box = (text: string) =>
    `<w:p><w:r><w:pict><v:rect xmlns:v="urn:v" style="width:150pt;height:60pt"><v:textbox><w:txbxContent>${p(text)}<w:p/></w:txbxContent></v:textbox></v:rect></w:pict></w:r></w:p>`;
  const page = await openFile(t, await docx(box('Vừa đủ '.repeat(8)) + box('Dài hơn '.repeat(40))));
  const found = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('div > p:first-child')
    .evaluateAll(all =>
      all.map(text => {
        const room = text.parentElement!.getBoundingClientRect().bottom;
        return [text.parentElement!.style.zoom !== '', text.getBoundingClientRect().bottom <= room + 1];
      }),
    );
  assert.deepEqual(found, [
    [false, true],
    [true, true],
  ]);
});

test('a title page has its border, lines need no colour, and a watermark is faint', options, async t => {
  const border = `<w:pgBorders w:display="firstPage" w:offsetFrom="page"><w:left w:val="single" w:sz="24" w:space="24"/></w:pgBorders>`;
  const line = '<w:pBdr><w:top w:val="single" w:sz="8"/></w:pBdr>';
  const box = `<w:pBdr>${['top', 'left', 'bottom', 'right'].map(side => `<w:${side} w:val="single" w:sz="8"/>`).join('')}</w:pBdr>`;
  const watermark = `<v:shape xmlns:v="urn:v" style="width:90pt;height:30pt" fillcolor="#ff0000"><v:fill opacity=".5"/><v:textpath string="NHÁP"/></v:shape>`;
  const page = await openFile(
    t,
    await docx(
      `${p('Bìa', line)}${p('Lưu ý 1', box)}${p('Lưu ý 2', `${box}<w:ind w:left="900" w:hanging="900"/>`)}<w:p><w:r><w:pict>${watermark}</w:pict><w:br w:type="page"/></w:r></w:p>${p('Trang 2')}<w:sectPr>${border}</w:sectPr>`,
    ),
  );
  const frame = page.frameLocator('.dxr-sheets iframe');
  const drawn = await frame.locator('section').evaluateAll(sheets =>
    sheets.map(sheet => {
      const { left, borderLeftWidth } = getComputedStyle(sheet.firstElementChild!);
      return [left, borderLeftWidth];
    }),
  );
  assert.deepEqual(drawn, [
    ['32px', '4px'],
    ['auto', '0px'],
  ]);
  const above = await frame.getByText('Bìa').evaluate(text => getComputedStyle(text.closest('p')!).borderTop);
  assert.match(above, /solid/);
  const boxed = await frame.getByText('Lưu ý').evaluateAll(texts =>
    texts.map(text => {
      const { borderTopStyle, borderBottomStyle } = getComputedStyle(text.closest('p')!);
      return `${borderTopStyle} ${borderBottomStyle}`;
    }),
  );
  assert.deepEqual(boxed, ['solid none', 'none solid'], 'in one box');
  const edges = await frame
    .getByText(/Bìa|Lưu ý/)
    .evaluateAll(texts =>
      texts.map(text => [text, text.closest('p')!].map(one => one.getBoundingClientRect().left)),
    );
  const [left] = edges[0]!;
  for (const [text, line] of edges.slice(1))
    assert.ok(Math.abs(text! - left!) < 2 && line! < text! - 4, 'the lines stand outside');
  const color = await frame.getByText('NHÁP').evaluate(text => getComputedStyle(text).color);
  assert.match(color, /0\.5\)$/);
});

test('frames lie at the foot of the page, and page numbers at the ends of their lines', options, async t => {
  const frame =
    '<w:framePr w:w="4000" w:wrap="around" w:hAnchor="margin" w:xAlign="right" w:yAlign="bottom"/>';
  const entry = '<w:tabs><w:tab w:val="right" w:leader="dot" w:pos="9000"/></w:tabs><w:ind w:right="1440"/>';
  const footer = '<w:tabs><w:tab w:val="right" w:pos="9360"/></w:tabs>';
  const form = '<w:tabs><w:tab w:val="left" w:leader="dot" w:pos="9000"/></w:tabs>';
  const page = await openFile(
    t,
    await docx(
      `${p('GIÁM ĐỐC', frame)}${p('Nguyễn An', frame)}${p('Điều 1</w:t><w:tab/><w:t>12', entry)}${p('Mẫu 2</w:t><w:tab/><w:t>Trang 3', footer)}${p('Địa chỉ:</w:t><w:tab/><w:t>', form)}
       <w:p><w:r><w:rPr><w:rFonts w:ascii="Symbol"/></w:rPr><w:t>\uf0b7</w:t></w:r></w:p>
       <w:sectPr><w:pgSz w:w="11900" w:h="16000"/><w:pgMar w:left="1400" w:right="1500" w:top="1500" w:bottom="1500"/></w:sectPr>`,
    ),
  );
  const places = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('section')
    .evaluate(sheet => {
      const origin = sheet.getBoundingClientRect();
      return [...sheet.querySelectorAll('p')].map(paragraph => {
        const range = document.createRange();
        range.selectNodeContents(paragraph);
        const { right, height } = range.getBoundingClientRect();
        const { left, bottom } = paragraph.getBoundingClientRect();
        return {
          text: paragraph.textContent,
          left,
          right: right - origin.left,
          bottom: bottom - origin.top,
          height,
        };
      });
    });
  const [director, name, entryAt, footerAt, formAt, bullet] = places;
  assert.ok(Math.abs(name!.bottom - 14500 / 15) < 2 && director!.bottom < name!.bottom);
  assert.equal(director!.left, name!.left);
  assert.ok(
    Math.abs(entryAt!.right - 10400 / 15) < 3 && entryAt!.height < 30,
    'in one line, beyond its indent',
  );
  assert.ok(
    Math.abs(footerAt!.right - 10760 / 15) < 3 && footerAt!.height < 30,
    'in one line, beyond the text',
  );
  assert.ok(formAt!.height < 30, 'the dots stand in the line that they are for');
  assert.equal(bullet!.text, '•');
});

test('paragraphs that are all to stay with the next one still fill their pages', options, async t => {
  const page = await openFile(t, await docx(p('dòng', '<w:keepNext/>').repeat(150)));
  const sheets = await page.frameLocator('.dxr-sheets iframe').locator('section').allTextContents();
  assert.ok(sheets.length < 5 && sheets.every(Boolean), `${sheets.length} pages`);
});

test(
  'the title of a form goes to the next page with it, and no word makes a table wider',
  options,
  async t => {
    const row = (twips: number, paragraph: string) =>
      `<w:tr><w:trPr><w:trHeight w:val="${twips}"/></w:trPr><w:tc>${paragraph}</w:tc></w:tr>`;
    const page = await openFile(
      t,
      await docx(
        `${p('a', '<w:spacing w:before="11000"/>')}
       <w:tbl><w:tblPr><w:tblW w:w="5000" w:type="pct"/><w:tblLayout w:type="fixed"/></w:tblPr><w:tblGrid><w:gridCol w:w="9000"/></w:tblGrid>
       ${row(900, p('b', '<w:keepNext/>'))}${row(1500, p('c'.repeat(200)))}</w:tbl>
       <w:sectPr><w:pgSz w:w="11900" w:h="16000"/><w:pgMar w:left="1400" w:right="1500" w:top="1500" w:bottom="1500"/></w:sectPr>`,
      ),
    );
    const frame = page.frameLocator('.dxr-sheets iframe');
    assert.deepEqual(await frame.locator('section').allTextContents(), ['a', `b${'c'.repeat(200)}`]);
    const width = await frame.locator('table').evaluate(table => table.getBoundingClientRect().width);
    assert.ok(Math.abs(width - 600 - 2 * 7.2) < 3, `${width} wide`); // with the edges of its cells
  },
);

test('tables have the width and the place that Word gives them', options, async t => {
  const table = (widths: number[], tblPr: string) =>
    `<w:tbl><w:tblPr>${tblPr}</w:tblPr><w:tblGrid>${widths.map(w => `<w:gridCol w:w="${w}"/>`).join('')}</w:tblGrid>
     <w:tr>${widths.map(w => `<w:tc><w:tcPr><w:tcW w:w="${w}" w:type="dxa"/></w:tcPr>${p('ô')}</w:tc>`).join('')}</w:tr></w:tbl>${p('')}`;
  const auto = '<w:tblW w:w="0" w:type="auto"/>';
  const all = '<w:tblW w:w="5000" w:type="pct"/>';
  const beside = (place: string) => `<w:tblpPr w:vertAnchor="text" ${place}/>${auto}`;
  const body = [
    table([3000, 7500], `${auto}<w:tblInd w:w="-900" w:type="dxa"/>`),
    table([3000, 7500], `${auto}<w:jc w:val="center"/>`),
    table([3000, 3000], `${auto}<w:jc w:val="right"/>`),
    table([4500, 4500], all),
    table([1500], beside('w:horzAnchor="margin" w:tblpXSpec="right"')),
    table([1500], beside('w:horzAnchor="page" w:tblpX="2100"')),
    table([12000], `${auto}<w:tblInd w:w="-1500" w:type="dxa"/>`), // the coloured head of a letter
  ].join('');
  const sheet =
    '<w:sectPr><w:pgSz w:w="12000" w:h="16000"/><w:pgMar w:left="1500" w:right="1500" w:top="1500" w:bottom="1500"/></w:sectPr>';
  const { page } = await openViewer(t);
  /** In twentieths of a point: where each table begins and how wide its first column is. */
  const places = async (version: number) => {
    const compat = `<w:compat><w:compatSetting w:name="compatibilityMode" w:val="${version}"/></w:compat>`;
    const settings = `<w:settings ${W}>${compat}</w:settings>`;
    await show(
      page,
      await docx(body + sheet, [['word/settings.xml', settings]], [['s', 'settings', 'settings.xml']]),
    );
    return page
      .frameLocator('.dxr-sheets iframe')
      .locator('table')
      .evaluateAll(tables =>
        tables.map(table => {
          const { left } = table.getBoundingClientRect();
          const { width } = table.querySelector('td')!.getBoundingClientRect();
          return [left - table.closest('section')!.getBoundingClientRect().left, width].map(px =>
            Math.round(px * 15),
          );
        }),
      );
  };
  const beyond = [
    [10500 - 1500, 1500],
    [2100, 1500],
  ];
  // Its cells begin at the margin since Word 2013; before, their text did.
  assert.deepEqual(await places(15), [
    [600, 3000],
    [750, 3000],
    [4500, 3000],
    [1500, 4500],
    ...beyond,
    [0, 12000],
  ]);
  assert.deepEqual(await places(14), [
    [492, 3000],
    [750, 3000],
    [4608, 3000],
    [1392, 4608],
    ...beyond,
    [-108, 12000],
  ]);
});

test('no number is cut, however wide its table or narrow its column is', options, async t => {
  const table = (tblPr: string, widths: number[], first = 'a') => {
    const cells = widths.map((width, i) => {
      const text = p(i ? '15.000.000' : first, '<w:jc w:val="right"/>');
      return `<w:tc><w:tcPr>${width ? `<w:tcW w:w="${width}" w:type="dxa"/>` : ''}</w:tcPr>${text}</w:tc>`;
    });
    const columns = widths.map(width => `<w:gridCol w:w="${width || 100}"/>`);
    return `<w:tbl><w:tblPr>${tblPr}</w:tblPr><w:tblGrid>${columns.join('')}</w:tblGrid><w:tr>${cells.join('')}</w:tr></w:tbl>${p('')}`;
  };
  const fixed = '<w:tblLayout w:type="fixed"/>';
  const all = '<w:tblW w:w="5000" w:type="pct"/>';
  const body = [
    table(fixed + all, [6000, 6000]),
    table(`${fixed}<w:jc w:val="center"/>`, [1500, 6000, 6000]),
    table(`${fixed}<w:tblInd w:w="-2400" w:type="dxa"/>`, [200, 1500]),
    table('', [0, 0], 'https://'.padEnd(300, 'a')),
    table(all, Array(30).fill(0)),
    table(fixed + all, [8400, 600]),
    // Laid out row by row, since it is so long; the total at its end is wider than the amounts above.
    table('', Array(10).fill(0)).replace(/<w:tr>(.*?)<\/w:tr>/, (row, cells) => {
      const long = `<w:tr w:rsidR="${'0'.repeat(120_000)}">${cells}</w:tr>`;
      return long + row.replaceAll('15.000.000', '1.215.000.000');
    }),
  ].join('');
  const sheet =
    '<w:sectPr><w:pgSz w:w="12000" w:h="16000"/><w:pgMar w:left="1500" w:right="1500"/></w:sectPr>';
  const page = await openFile(t, await docx(body + sheet));
  const found = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('table')
    .evaluateAll(tables =>
      tables.map(table => {
        const paper = table.closest('section')!.getBoundingClientRect();
        const amounts = [...table.querySelectorAll('td:not(:first-child)')].map(cell => {
          const { left, right } = cell.getBoundingClientRect();
          const range = document.createRange();
          range.selectNodeContents(cell.querySelector('span')!);
          const text = range.getBoundingClientRect();
          const isWhole =
            text.left > Math.max(left, paper.left) - 1 && text.right < Math.min(right, paper.right) + 1;
          return `${isWhole ? 'whole' : 'cut'} in ${range.getClientRects().length > 1 ? 'several lines' : 'one'}`;
        });
        return [...new Set(amounts)].join();
      }),
    );
  const parted = 'whole in several lines';
  assert.deepEqual(found, [...Array(4).fill('whole in one'), parted, parted, 'whole in one']);
});

test('the text of a cell keeps its distance, by either name of a side', options, async t => {
  const table = ([first, last]: string[]) =>
    `<w:tbl><w:tblPr><w:tblCellMar><w:${first} w:w="600" w:type="dxa"/><w:${last} w:w="300" w:type="dxa"/></w:tblCellMar></w:tblPr>
     <w:tr><w:tc>${p('ô')}</w:tc></w:tr></w:tbl>${p('')}`;
  const names = [
    ['left', 'right'],
    ['start', 'end'],
  ];
  const page = await openFile(t, await docx(names.map(table).join('')));
  const distances = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('td')
    .evaluateAll(all =>
      all
        .map(one => getComputedStyle(one))
        .map(({ paddingLeft, paddingRight }) => [paddingLeft, paddingRight]),
    );
  assert.deepEqual(distances, Array(2).fill(['39.3px', '19.3px'])); // half the line of the cell is part of it
});

test(
  'the style of a table says where it stands, and how its edges and every second column look',
  options,
  async t => {
    const looks = { band1Vert: '000001', lastCol: '000002', lastRow: '000003', firstRow: '000004' };
    const parts = Object.entries(looks).map(
      ([type, fill]) =>
        `<w:tblStylePr w:type="${type}"><w:tcPr><w:shd w:val="clear" w:fill="${fill}"/></w:tcPr></w:tblStylePr>`,
    );
    const styles = `<w:styles ${W}><w:style w:type="table" w:styleId="t"><w:tblPr><w:jc w:val="right"/></w:tblPr>${parts.join('')}</w:style></w:styles>`;
    const row = `<w:tr>${`<w:tc><w:tcPr><w:tcW w:w="900" w:type="dxa"/></w:tcPr>${p('ô')}</w:tc>`.repeat(4)}</w:tr>`;
    const table = (more: string) =>
      `<w:tbl><w:tblPr><w:tblStyle w:val="t"/>${more}<w:tblLook w:val="0160"/></w:tblPr>${row.repeat(3)}</w:tbl>${p('')}`;
    const page = await openFile(
      t,
      await docx(
        table('') + table('<w:jc w:val="left"/>'),
        [['word/styles.xml', styles]],
        [['s', 'styles', 'styles.xml']],
      ),
    );
    const tables = page.frameLocator('.dxr-sheets iframe').locator('table');
    const colours = await tables
      .first()
      .locator('tr')
      .evaluateAll(rows =>
        rows.map(row =>
          [...row.querySelectorAll('td')]
            .map(cell => /^rgb\(0, 0, (\d)\)$/.exec(getComputedStyle(cell).backgroundColor)?.[1] ?? '-')
            .join(''),
        ),
      );
    assert.deepEqual(colours, ['4444', '1-12', '3333']);
    const distances = await tables.evaluateAll(all =>
      all.map(one => {
        const [own, text] = [one, one.closest('article')!].map(each => each.getBoundingClientRect());
        return [own!.left - text!.left, text!.right - own!.right].map(px => Math.round(px) <= 8);
      }),
    );
    assert.deepEqual(distances, [
      [false, true],
      [true, false],
    ]);
  },
);

test('a column that is as wide as its text holds it in one line', options, async t => {
  const name = 'Nguyễn Thị Thanh Huyền';
  const page = await openFile(t, await docx(p(name)));
  const text = page.frameLocator('.dxr-sheets iframe').getByText(name);
  const { width, height } = (await text.boundingBox())!;
  const room = Math.ceil(width * 15) + 2 * 108;
  const borders = ['left', 'right'].map(side => `<w:${side} w:val="single" w:sz="4"/>`).join('');
  for (const margins of ['', '<w:tblCellMar><w:left w:w="108"/><w:right w:w="108"/></w:tblCellMar>']) {
    const tblPr = `<w:tblPr><w:tblBorders>${borders}</w:tblBorders><w:tblLayout w:type="fixed"/>${margins}</w:tblPr>`;
    const cell = `<w:tc><w:tcPr><w:tcW w:w="${room}" w:type="dxa"/></w:tcPr>${p(name)}</w:tc>`;
    await show(
      page,
      await docx(
        `<w:tbl>${tblPr}<w:tblGrid><w:gridCol w:w="${room}"/></w:tblGrid><w:tr>${cell}</w:tr></w:tbl>`,
      ),
    );
    assert.equal((await text.boundingBox())!.height, height);
  }
});

test('a paragraph keeps its distance from the top only where a page was asked for', options, async t => {
  const far = (count: number, begin = '') =>
    [begin, ...Array(count - 1).fill('')].map(pPr => p('a', `${pPr}<w:spacing w:before="600"/>`)).join('');
  const first = p('a', '<w:spacing w:beforeAutospacing="1"/>');
  const sheet =
    '<w:sectPr><w:pgSz w:w="12000" w:h="16000"/><w:pgMar w:top="1500" w:bottom="1500"/></w:sectPr>';
  const page = await openFile(t, await docx(first + far(25) + far(25, '<w:pageBreakBefore/>') + sheet));
  const sheets = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('section')
    .evaluateAll(all =>
      all.map(sheet => {
        const { top, bottom } = sheet.getBoundingClientRect();
        const lines = [...sheet.querySelectorAll('p')].map(line => line.getBoundingClientRect());
        return [Math.round(lines[0]!.top - top - 100), lines.at(-1)!.bottom <= bottom - 99];
      }),
    );
  assert.deepEqual(sheets, [
    [0, true],
    [0, true],
    [40, true],
    [0, true],
  ]);
});

test('a distance that Word finds by itself is the same, however it is written', options, async t => {
  const spacings = ['="1"', '="on"', '="1" w:before="90"'].map(end => `w:beforeAutospacing${end}`);
  spacings.push('w:before="90" w:beforeAutospacing="true"', 'w:before="280" w:beforeAutospacing="0"');
  const page = await openFile(
    t,
    await docx(p('a') + spacings.map(spacing => p('a', `<w:spacing ${spacing}/>`)).join('')),
  );
  const distances = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('article > p + p')
    .evaluateAll(all => all.map(one => Math.round(Number.parseFloat(getComputedStyle(one).marginTop))));
  assert.deepEqual(distances, Array(5).fill(19));
});

test('what is crossed out or highlighted stays so, whatever else is said of it', options, async t => {
  const crossed = [
    '<w:strike/>',
    '<w:strike></w:strike>',
    '<w:dstrike/>',
    '<w:strike/><w:dstrike w:val="0"/>',
  ];
  const cases: [properties: string, line: string, colour?: string][] = [
    ...crossed.map(one => [one, 'line-through'] as [string, string]),
    ...crossed.map(one => [`${one}<w:u w:val="none"/>`, 'line-through'] as [string, string]),
    ...crossed.map(one => [`${one}<w:u w:val="single"/>`, 'underline line-through'] as [string, string]),
    ['<w:strike w:val="0"/><w:dstrike w:val="0"/><w:u w:val="single"/>', 'underline'],
    ['<w:highlight w:val="yellow"/><w:shd w:val="clear" w:fill="auto"/>', 'none', 'rgb(255, 255, 0)'],
    ['<w:highlight w:val="none"/><w:shd w:val="clear" w:fill="00FF00"/>', 'none', 'rgb(0, 255, 0)'],
  ];
  const runs = cases.map(([one]) => `<w:p><w:r><w:rPr>${one}</w:rPr><w:t>chữ</w:t></w:r></w:p>`);
  const page = await openFile(t, await docx(runs.join('')));
  const looks = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('article > p > span')
    .evaluateAll(all =>
      all.map(one => {
        const { textDecorationLine, backgroundColor } = getComputedStyle(one);
        return [textDecorationLine, backgroundColor];
      }),
    );
  assert.deepEqual(
    looks,
    cases.map(([, line, colour = 'rgba(0, 0, 0, 0)']) => [line, colour]),
  );
});

test(
  'small letters are raised once, by a run or by its style, also the numbers of notes',
  options,
  async t => {
    const raised = '<w:vertAlign w:val="superscript"/>';
    const run = (look: string, content: string) => `<w:r><w:rPr>${look}</w:rPr>${content}</w:r>`;
    const two = '<w:t>2</w:t>';
    const styled = '<w:rStyle w:val="a"/>';
    const note = (look: string, id: number) => run(look, `<w:footnoteReference w:id="${id}"/>`);
    const body = [
      run(raised, two),
      run(styled, two),
      run(`${styled}<w:vertAlign w:val="baseline"/>`, two),
      run('<w:vertAlign w:val="subscript"/>', two),
      note(raised, 7),
      note(styled, 8),
    ];
    const text = (id: number) =>
      `<w:footnote w:id="${id}"><w:p>${run(raised, '<w:footnoteRef/>')}<w:r><w:t> nguồn</w:t></w:r></w:p></w:footnote>`;
    const page = await openFile(
      t,
      await docx(
        body.map(one => `<w:p>${one}</w:p>`).join(''),
        [
          [
            'word/styles.xml',
            `<w:styles ${W}><w:style w:type="character" w:styleId="a"><w:rPr>${raised}</w:rPr></w:style></w:styles>`,
          ],
          ['word/notes.xml', `<w:footnotes ${W}>${text(7)}${text(8)}</w:footnotes>`],
        ],
        [
          ['s', 'styles', 'styles.xml'],
          ['n', 'footnotes', 'notes.xml'],
        ],
      ),
    );
    const looks = await page
      .frameLocator('.dxr-sheets iframe')
      .locator('article > p, .dx-notes p')
      .evaluateAll(all =>
        all.map(one => [...one.querySelectorAll('sup, sub')].map(part => part.localName + part.textContent)),
      );
    assert.deepEqual(looks, [['sup2'], ['sup2'], [], ['sub2'], ['sup1'], ['sup2'], ['sup1'], ['sup2']]);
  },
);

test('a style that names its list may have an indent of its own', options, async t => {
  const indent = (left: number) => `<w:ind w:left="${left}" w:hanging="300"/>`;
  const list = '<w:numPr><w:numId w:val="1"/></w:numPr>';
  const style = (id: string, pPr: string, base = '') =>
    `<w:style w:type="paragraph" w:styleId="${id}"><w:basedOn w:val="${base}"/><w:pPr>${pPr}</w:pPr></w:style>`;
  const styles = [
    style('own', list + indent(1500)),
    style('based', '', 'own'),
    style('nearer', indent(1800), 'own'),
    style('plain', indent(1500)),
    style('later', list, 'plain'),
  ];
  const level = `<w:lvl w:ilvl="0"><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/><w:pPr>${indent(600)}</w:pPr></w:lvl>`;
  const page = await openFile(
    t,
    await docx(
      ['own', 'based', 'nearer', 'later']
        .map(id => p('a', `<w:pStyle w:val="${id}"/>`))
        .concat(p('a', `<w:pStyle w:val="plain"/>${list}`), p('a', `<w:pStyle w:val="own"/>${indent(900)}`))
        .join(''),
      [
        ['word/styles.xml', `<w:styles ${W}>${styles.join('')}</w:styles>`],
        [
          'word/numbering.xml',
          `<w:numbering ${W}><w:abstractNum w:abstractNumId="0">${level}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
        ],
      ],
      [
        ['s', 'styles', 'styles.xml'],
        ['l', 'numbering', 'numbering.xml'],
      ],
    ),
  );
  const indents = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('article > p')
    .evaluateAll(all => all.map(one => Math.round(Number.parseFloat(getComputedStyle(one).marginLeft) * 15)));
  assert.deepEqual(indents, [1500, 1500, 1800, 600, 600, 900]);
});

test('a heading whose style is based on that of another one has its own level', options, async t => {
  const style = (level: number, base: string) =>
    `<w:style w:type="paragraph" w:styleId="h${level}"><w:basedOn w:val="${base}"/><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr></w:pPr></w:style>`;
  const level = (level: number, text: string) =>
    `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:suff w:val="nothing"/><w:lvlText w:val="${text}"/></w:lvl>`;
  const page = await openFile(
    t,
    await docx(
      [0, 1, 1, 0, 1].map(level => p('a', `<w:pStyle w:val="h${level}"/>`)).join(''),
      [
        ['word/styles.xml', `<w:styles ${W}>${style(0, '')}${style(1, 'h0')}</w:styles>`],
        [
          'word/numbering.xml',
          `<w:numbering ${W}><w:abstractNum w:abstractNumId="0">${level(0, '%1')}${level(1, '%1.%2')}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
        ],
      ],
      [
        ['s', 'styles', 'styles.xml'],
        ['l', 'numbering', 'numbering.xml'],
      ],
    ),
  );
  const numbers = page.frameLocator('.dxr-sheets iframe').locator('.dx-number');
  assert.deepEqual(await numbers.allTextContents(), ['1', '1.1', '1.2', '2', '2.1']);
});

test('what a style hides or puts on a new page may stand there again', options, async t => {
  const [on, off] = ['', ' w:val="0"'];
  const style = (id: string, value: string, base = '') =>
    `<w:style w:type="paragraph" w:styleId="${id}">${base}<w:pPr><w:pageBreakBefore${value}/></w:pPr><w:rPr><w:vanish${value}/></w:rPr></w:style>`;
  const styles = `<w:styles ${W}>${style('a', on)}${style('b', off, '<w:basedOn w:val="a"/>')}</w:styles>`;
  const hidden = '<w:p><w:pPr><w:pStyle w:val="a"/></w:pPr><w:r><w:t>ẩn</w:t></w:r>';
  const shown = '<w:r><w:rPr><w:vanish w:val="false"/></w:rPr><w:t>hiện</w:t></w:r></w:p>';
  const page = await openFile(
    t,
    await docx(
      p('a') + hidden + shown + p('b', '<w:pStyle w:val="b"/>'),
      [['word/styles.xml', styles]],
      [['s', 'styles', 'styles.xml']],
    ),
  );
  const pages = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('article')
    .evaluateAll(all =>
      all.map(one =>
        [...one.querySelectorAll('p > span')]
          .filter(run => getComputedStyle(run).display !== 'none')
          .map(run => run.textContent),
      ),
    );
  assert.deepEqual(pages, [['a'], ['hiện', 'b']]);
});

test('paragraphs of one style stand together, but not with a table above them', options, async t => {
  const one = p('a', '<w:spacing w:before="300" w:after="300"/><w:contextualSpacing/>');
  const table = `<w:tbl><w:tblPr/><w:tr><w:tc>${p('ô')}</w:tc></w:tr></w:tbl>`;
  const page = await openFile(t, await docx(one + one + table + one + one));
  const margins = await page
    .frameLocator('.dxr-sheets iframe')
    .locator('article > p')
    .evaluateAll(all =>
      all.map(one => getComputedStyle(one)).map(({ marginTop, marginBottom }) => [marginTop, marginBottom]),
    );
  assert.deepEqual(margins, [
    ['20px', '0px'],
    ['0px', '20px'],
    ['20px', '0px'],
    ['0px', '20px'],
  ]);
});

test('no line of a paragraph stands alone on its page, however far lines are apart', options, async t => {
  const { page } = await openViewer(t);
  const lines = Array(7).fill('a').join('</w:t><w:br/><w:t>');
  for (const apart of [240, 312, 360, 480]) {
    await show(page, await docx(p(lines, `<w:spacing w:line="${apart}" w:lineRule="auto"/>`).repeat(60)));
    const parts = await page
      .frameLocator('.dxr-sheets iframe')
      .locator('.dx-cut, .dx-rest')
      .evaluateAll(all =>
        all.map(part => Math.round(part.clientHeight / Number.parseFloat(getComputedStyle(part).lineHeight))),
      );
    assert.ok(parts.length && parts.every(count => count > 1), `${apart}: ${parts.join()}`);
  }
});

test('what is free below the last line of a page may reach into its margin', options, async t => {
  const spacing = (rule: string) =>
    `<w:spacing w:line="${rule === 'auto' ? 480 : 456}" w:lineRule="${rule}"/>`;
  const { page } = await openViewer(t);
  /** On the first page; each line has some 30.67 pixels, and 20 of them lack 10. */
  const lines = async (rule: string, text: string, count: number) => {
    const sheet = `<w:sectPr><w:pgSz w:w="12000" w:h="${3000 + 603 * 15}"/><w:pgMar w:top="1500" w:bottom="1500"/></w:sectPr>`;
    await show(page, await docx(p(text, spacing(rule)).repeat(count) + sheet));
    const sheets = page.frameLocator('.dxr-sheets iframe').locator('section');
    assert.equal((await sheets.first().boundingBox())!.height, 803);
    return (await sheets.first().textContent())!.length;
  };
  assert.equal(await lines('auto', 'a', 40), 20);
  const inOne = (count: number) => Array(count).fill('a').join('</w:t><w:br/><w:t>');
  assert.equal(await lines('auto', inOne(40), 1), 20);
  assert.equal(await lines('exact', 'a', 40), 19);
  assert.equal(await lines('exact', inOne(20), 1), 18, 'the last line goes on with the one before');
});

test('the headings of a long list stand on each of its pages, within their room', options, async t => {
  const row = (text: string, trPr = '') =>
    `<w:tr><w:trPr>${trPr}<w:trHeight w:val="600"/></w:trPr><w:tc>${p(text)}</w:tc></w:tr>`;
  const note = 'ghi chú '.repeat(150); // so that the text is laid out in several pieces
  const rows = Array.from({ length: 200 }, (_, i) => row(`${i}<!--${note}-->`)).join('');
  const page = await openFile(
    t,
    await docx(`<w:tbl>${row('Họ tên', '<w:tblHeader/>')}${rows}</w:tbl>
      <w:sectPr><w:pgSz w:w="12000" w:h="16000"/><w:pgMar w:top="1500" w:bottom="1500"/></w:sectPr>`),
  );
  await page.waitForFunction(() => document.querySelector('.fv-bar')!.textContent!.includes('/10'));
  const sheets = [];
  for (const frame of await page.locator('.dxr-sheets iframe').all())
    sheets.push(
      ...(await frame
        .contentFrame()
        .locator('section')
        .evaluateAll(all =>
          all.map(sheet => {
            const rows = [...sheet.querySelectorAll('tr')];
            const room = sheet.getBoundingClientRect().bottom - 100;
            return [
              rows[0]!.textContent,
              rows.length,
              rows.at(-1)!.getBoundingClientRect().bottom <= room + 1,
            ];
          }),
        )),
    );
  assert.deepEqual(sheets, Array(10).fill(['Họ tên', 21, true]));
});

test('neither a first heading nor the line below the motto moves anything', options, async t => {
  const heading = p('Chương 1', '<w:pageBreakBefore/><w:spacing w:before="480"/>');
  const line = `<w:r><w:pict><v:line xmlns:v="urn:v" style="position:absolute" from="150pt,16pt" to="300pt,16pt"><w10:wrap xmlns:w10="urn:w10" type="square"/></v:line></w:pict></w:r>`;
  const motto = p('Độc lập - Tự do - Hạnh phúc', '<w:jc w:val="center"/>').replace('</w:pPr>', `$&${line}`);
  const ended = '<w:p><w:r><w:br w:type="page"/></w:r></w:p>';
  const page = await openFile(t, await docx(heading + motto + ended + heading));
  const sheets = page.frameLocator('.dxr-sheets iframe').locator('section');
  assert.deepEqual(await sheets.allTextContents(), ['Chương 1Độc lập - Tự do - Hạnh phúc', 'Chương 1']);
  const [off, height] = await sheets.getByText('Độc lập').evaluate(text => {
    const [words, line] = [text.getBoundingClientRect(), text.closest('p')!.getBoundingClientRect()];
    return [words.left + words.right - line.left - line.right, words.height];
  });
  assert.ok(Math.abs(off!) < 2 && height! < 30, 'in the middle, in one line');
});

/** A text box that the text goes around; the positions are elements, the measures pixels. */
const textBox = (positions: string, layer: number, text: string, wrap = 'Square') =>
  `<w:r><w:drawing><wp:anchor xmlns:wp="urn:p" relativeHeight="${layer}">${positions}<wp:extent cx="2857500" cy="2857500"/><wp:wrap${wrap}/>
   <a:graphic xmlns:a="urn:a"><a:graphicData><wps:wsp xmlns:wps="urn:s"><wps:spPr><a:solidFill><a:srgbClr val="FFFFFF"/></a:solidFill></wps:spPr>
   <wps:txbx><w:txbxContent>${p(text)}</w:txbxContent></wps:txbx></wps:wsp></a:graphicData></a:graphic></wp:anchor></w:drawing></w:r>`;

test('what stands beside a text stays at its side and on its page', options, async t => {
  const positions = '<wp:positionH relativeFrom="rightMargin"/><wp:positionV relativeFrom="paragraph"/>';
  const box = textBox(positions, 1, 'ảnh');
  const page = await openFile(t, await docx(`${p('dòng').repeat(50)}<w:p>${box}</w:p>${p('sau')}`));
  const sheets = page.frameLocator('.dxr-sheets iframe').locator('section');
  assert.deepEqual(await sheets.allTextContents(), ['dòng'.repeat(50), 'ảnhsau']);
  const [photo, text] = await Promise.all(['ảnh', 'sau'].map(word => sheets.getByText(word).boundingBox()));
  assert.ok(photo!.x > text!.x + 100, 'at the right');
  // Nor do its words leave a box, however high it is.
  await show(page, await docx(`<w:p>${box.replaceAll('2857500', '9600000')}</w:p>${p('sau')}`));
  assert.deepEqual(await sheets.allTextContents(), ['ảnh', 'sau']);
});

test("the title on one of Word's own covers has its place, above the shapes", options, async t => {
  // A share of the page for newer programs, and the same as a length.
  const at = (px: number) =>
    ['H', 'V']
      .map(
        way =>
          `<mc:AlternateContent xmlns:mc="urn:mc"><mc:Choice><wp:position${way} relativeFrom="page"><pctPosOffset>45000</pctPosOffset></wp:position${way}></mc:Choice>
           <mc:Fallback><wp:position${way} relativeFrom="page"><wp:posOffset>${px * 9525}</wp:posOffset></wp:position${way}></mc:Fallback></mc:AlternateContent>`,
      )
      .join('');
  const cover = textBox(at(400), 2, 'Hồ sơ năng lực') + textBox(at(350), 1, '', 'None');
  const page = await openFile(
    t,
    await docx(`<w:p>${cover}</w:p><w:p><w:r><w:br w:type="page"/></w:r></w:p>${p('Một')}`),
  );
  const title = page.frameLocator('.dxr-sheets iframe').getByText('Hồ sơ năng lực');
  const found = await title.evaluate(title => {
    const { left, top } = title.closest('[class*="dx-placed"]')!.getBoundingClientRect();
    const sheet = title.closest('section')!.getBoundingClientRect();
    const words = title.getBoundingClientRect();
    const seen = title.ownerDocument.elementFromPoint(words.left + 5, words.top + 5);
    return [Math.round(left - sheet.left), Math.round(top - sheet.top), title.contains(seen)];
  });
  assert.deepEqual(found, [400, 400, true]);
});

test('a drawing behind the text stays there, whichever word for yes its program has', options, async t => {
  const { page } = await openViewer(t);
  const positions = '<wp:positionH relativeFrom="column"/><wp:positionV relativeFrom="paragraph"/>';
  for (const [yes, seen] of [
    ['1', 'chữ'],
    ['true', 'chữ'],
    ['false', ''],
  ] as const) {
    const box = textBox(positions, 1, '', 'None').replace('relativeHeight', `behindDoc="${yes}" $&`);
    await show(page, await docx(`<w:p>${box}</w:p>${p('chữ')}`));
    const found = await page
      .frameLocator('.dxr-sheets iframe')
      .getByText('chữ')
      .evaluate(text => {
        const { left, top } = text.getBoundingClientRect();
        return text.ownerDocument.elementFromPoint(left + 3, top + 3)!.textContent;
      });
    assert.equal(found, seen, yes);
  }
});

test('old Word texts are shown with their tables, and saved as a new file', options, async t => {
  const { page } = await openViewer(t);
  await page.evaluate(async () => {
    const blocks = [
      { t: 'p', text: 'Đề mục', h: 3 },
      { t: 'table', rows: [['a\nb', 'c']] },
    ];
    const sections = { headers: ['x'.repeat(20_000)], footers: [] };
    Object.assign(api, {
      readDocText: async () => ({ ok: true, mtimeMs: 1, paragraphs: [], truncated: false, blocks, sections }),
      createDocx: async (...given: unknown[]) => {
        Object.assign(globalThis, { given });
        return { ok: true, file: { name: 'mới.docx', path: 'n' } };
      },
    });
    await showFile('cũ.doc');
  });
  await page.locator('.fv-doc h4', { hasText: 'Đề mục' }).waitFor();
  await page.evaluate(() => handle.setEditing(true));
  const boxes = page.locator('.fv-dx-c');
  const tops = await boxes.evaluateAll(boxes => boxes.map(box => box.getBoundingClientRect().top));
  assert.equal(tops[1], tops[3], 'cells stand side by side');
  await page.locator('.fv-dx-t').nth(2).click();
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  const save = page.evaluate(() => handle.save());
  await page.locator('[data-answer="0"]').click();
  assert.equal(await save, true);
  const [path, items, extras] = await page.evaluate(() => (globalThis as any).given);
  assert.equal(path, 'cũ.doc');
  assert.deepEqual(items, [
    { text: 'Đề mục', h: 3 },
    { text: 'a', cell: [0, 0, 0] },
    { text: 'b!', cell: [0, 0, 0] },
    { text: 'c', cell: [0, 0, 1] },
  ]);
  assert.deepEqual(Object.keys(extras), ['header']);
  assert.equal(extras.header[0].length, 9999);
  await page.evaluate(() => handle.setEditing(false));
  assert.equal(await page.locator('.fv-doc td').first().textContent(), 'a\nb!');
});

test('one changed word changes one paragraph of the file', options, async t => {
  const before = await docx(p('Xin chào') + p('Tạm biệt') + p('Hết'));
  const page = await openFile(t, before);
  await page.evaluate(() => handle.setEditing(true));
  const [first, second] = [page.locator('.fv-dx-t').nth(0), page.locator('.fv-dx-t').nth(1)];
  await first.click();
  await page.keyboard.press('End');
  await page.keyboard.type(' cả nhà');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('nhé');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Mới');
  // An Enter in the middle of a text is taken back by the next key.
  const third = page.locator('.fv-dx-t').nth(2);
  await third.click();
  for (const key of ['Home', 'ArrowRight', 'Enter', 'Backspace']) await page.keyboard.press(key);
  assert.equal(await third.textContent(), 'Tạm biệt');
  await second.press('Home');
  assert.equal(await page.evaluate(() => handle.isDirty()), true);
  const save = page.evaluate(() => handle.save());
  await page.locator('[data-answer="0"]').click();
  assert.equal(await save, true);
  assert.equal(await page.evaluate(() => handle.isDirty()), false);

  const written = await page.evaluate(() => [...saved[0]!]);
  const { analysis, xml } = await openDocx(Uint8Array.from(written));
  const texts = analysis.paragraphs.map(para => flatText(para.parts));
  assert.deepEqual(texts, ['Xin chào cả nhà\nnhé', 'Mới', 'Tạm biệt', 'Hết']);
  assert.ok(xml!.includes(p('Tạm biệt') + p('Hết')));

  // What was saved is where the next edit begins.
  await page.locator('.fv-dx-t').nth(3).click();
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  assert.equal(await page.evaluate(() => handle.save()), true);
  const again = await openDocx(Uint8Array.from(await page.evaluate(() => [...saved[1]!])));
  assert.equal(again.analysis.paragraphs.length, 4);
});

test('a focused paragraph keeps its blanks without width', options, async t => {
  const page = await openFile(t, await docx(p('สวัสดี\u200bครับ') + p('')));
  await page.evaluate(() => handle.setEditing(true));
  await page.locator('.fv-dx-t').first().click();
  assert.equal(await page.evaluate(() => handle.isDirty()), false);
  await page.keyboard.press('End');
  await page.keyboard.type('1');
  assert.equal(await page.evaluate(() => handle.isDirty()), true);
  await page.keyboard.press('Backspace');
  await page.waitForFunction(() => !handle.isDirty()); // the frame hears of it with the next drawing
});

test('a document with tracked changes is shown, and says why it is not edited, once', options, async t => {
  const page = await openFile(t, await docx(`<w:p><w:ins><w:r><w:t>Thêm</w:t></w:r></w:ins></w:p>${p('a')}`));
  for (let i = 0; i < 2; i++) await page.evaluate(() => handle.setEditing(true));
  assert.equal(await page.locator('.fv-banners .fv-banner[data-kind="warn"]').count(), 1);
  assert.equal(await page.locator('.dxr-sheets iframe').count(), 1);
});

test('what no page can hold is shown all the same', options, async t => {
  const { page } = await openViewer(t);
  const beyond = p('a', '<w:spacing w:line="2000000000" w:lineRule="exact"/>').repeat(5);
  const breaks = `<w:p>${'<w:r><w:br w:type="page"/></w:r>'.repeat(50_000)}</w:p>`;
  for (const body of [beyond, breaks]) {
    await show(page, await docx(body));
    await page.locator('.dxr-sheets iframe').first().waitFor();
  }
});

test('a document that is closed before its first page is there is laid out no further', options, async t => {
  const page = await openFile(t, await docx(p('xin chào '.repeat(50)).repeat(2000)));
  await page.evaluate(() => {
    const { setTimeout } = globalThis;
    // Only that it is closed ends the wait for the page.
    globalThis.setTimeout = ((run: () => void, ms = 0) => (ms < 5000 ? setTimeout(run, ms) : 0)) as any;
    const viewer = document.querySelector('#viewer')!;
    handle.destroy();
    void showFile('Hợp đồng.docx');
    return new Promise<void>(closed => {
      new MutationObserver((_, observer) => {
        const page = viewer.querySelector('iframe');
        if (!page) return;
        page.closest('.fv-root')!.remove();
        observer.disconnect();
        globalThis.setTimeout = setTimeout;
        closed();
      }).observe(viewer, { childList: true, subtree: true });
    });
  });
  await page.waitForFunction(() => ![...document.body.children].some(area => area.shadowRoot));
});

test('hostile files end in a card, soon', options, async t => {
  const { page } = await openViewer(t);
  for (const [what, bytes] of [
    ['unclosed tags', await docx('<w:p>'.repeat(2_000_000))],
    ['many bodies', await docx(`${p('a')}<w:sectPr/></w:body><w:body>`.repeat(400))],
    [
      'paper as small as a letter',
      await docx(
        `${p('xin chào '.repeat(50)).repeat(500)}<w:sectPr><w:pgSz w:w="20" w:h="20"/><w:pgMar w:left="0" w:right="0"/></w:sectPr>`,
      ),
    ],
    ['a million paragraphs', await docx('<w:p/>'.repeat(1_400_000))],
    [
      'a long header on each of many pages',
      await docx(
        `${'<w:p><w:r><w:br w:type="page"/></w:r></w:p>'.repeat(1400)}${p('a')}<w:sectPr><w:headerReference xmlns:r="urn:r" w:type="default" r:id="h"/></w:sectPr>`,
        [['word/header1.xml', `<w:hdr ${W}>${p('a').repeat(1000)}</w:hdr>`]],
        [['h', 'header', 'header1.xml']],
      ),
    ],
    [
      'a large part',
      await docx(p('a'), [['word/styles.xml', ' '.repeat(6e7)]], [['s', 'styles', 'styles.xml']]),
    ],
  ] as const) {
    const ms = await show(page, bytes);
    await page.locator('.fv-card').waitFor();
    await page.evaluate(() => handle.destroy());
    assert.ok(ms < 30_000, `${what} took ${ms} ms`); // 2 s on a machine with nothing else to do
  }
});
