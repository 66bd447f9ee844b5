/*
 * Follows Word documents from XML to editable paragraphs, through edits and back into a saved
 * package, and compares the resulting XML to the letter. Small builders write bodies as strings,
 * and the tables of cases turn into one test per row. Reading goes straight through the analysis;
 * edits run on its result, and what they write is analyzed once more to see that it reads as
 * promised. The last tests wrap such bodies in a zip package, where encoding, settings, styles and
 * validation count too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildPackage, openZip, pack } from '../zip.ts';
import { analyzeDocument, type DocxAnalysis } from './analysis.ts';
import { type EditedText, headOf, joined, retyped, storedText, tailOf } from './edited-text.ts';
import { openDocx, saveDocx, settingsReason } from './package.ts';
import { cleanTyped, flatText, runContent } from './paragraph.ts';
import { applyEdits, type EditItem } from './splice.ts';

/**
 * The analysis finds the prefix by this exact address, so names with `w:` mean nothing to it
 * without this declaration.
 */
const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
/**
 * Nothing stands between the body's tags but what is given; `edit` relies on that to find where
 * the body begins.
 */
const doc = (body: string) => `<?xml version="1.0"?><w:document ${W}><w:body>${body}</w:body></w:document>`;
const p = (content: string) => `<w:p>${content}</w:p>`;
/**
 * Without properties there is no `w:rPr` at all, not an empty one, because results are compared as
 * strings.
 */
const r = (text: string, rPr = '') => `<w:r>${rPr && `<w:rPr>${rPr}</w:rPr>`}<w:t>${text}</w:t></w:r>`;
const fldChar = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
/**
 * The last paragraph directly in a container can't be deleted. With this one behind them, those
 * before it show what they allow by themselves.
 */
const END = p(r('end'));

/** What is to be known of each paragraph but the last, which only keeps the others deletable. */
async function read(body: string) {
  // The analysis answers a reason instead of throwing when a document is only to be shown, so this
  // is checked before its paragraphs are looked at.
  const { readOnly, paragraphs } = await analyzeDocument(doc(body + END));
  assert.equal(readOnly, null);
  // Parts become short forms: plain text a string, a link's text an array of one, anything
  // uneditable its kind and text, as in `image:box`. The permissions follow the lock, if there is
  // one, and those not given drop out, so a locked paragraph may read `xml insert`.
  return paragraphs.slice(0, -1).map(para => ({
    parts: para.parts.map(part =>
      part.type === 'text' ? (part.link ? [part.text] : part.text) : `${part.kind}:${part.text}`,
    ),
    may: [
      para.locked ?? '',
      para.deletable && 'delete',
      para.canSplit && 'split',
      para.canInsertAfter && 'insert',
    ]
      .filter(Boolean)
      .join(' '),
  }));
}

const ALL = 'delete split insert';
const link = (content: string) => `<w:hyperlink r:id="r1">${content}</w:hyperlink>`;
// Each row has a name, a body, the parts and the permissions. A section's end or a bookmark leaves
// only `insert`, since deleting or splitting would lose or misplace it. Three parts around a link
// may be deleted but not split, which takes exactly one part; the emptied link is one part and
// gets everything. A content control forbids even inserting behind its paragraph, while unreadable
// XML locks only the paragraph itself.
for (const [what, body, parts, may] of [
  ['plain runs', p(`${r('a')}<!-- c --><w:proofErr/>${r('b &amp; c', '<w:b/>')}`), ['ab & c'], ALL],
  ['an empty paragraph', '<w:p w:rsidR="1" />', [''], ALL],
  [
    'tabs and breaks',
    p('<w:r><w:tab/><w:br w:type="textWrapping"/><w:cr/><w:lastRenderedPageBreak/></w:r>'),
    ['\t\n\n'],
    ALL,
  ],
  ['a page break', p(`${r('a')}<w:r><w:br w:type="page"/></w:r>`), ['a', 'other:\n'], 'insert'],
  ['a picture', p('<w:r><w:drawing><w:t>box</w:t></w:drawing></w:r>'), ['image:box'], 'insert'],
  [
    'a text box in two forms',
    p(
      `<w:r><mc:AlternateContent><mc:Choice>${p(r('a')) + p(r('box'))}</mc:Choice><mc:Fallback>${r('box')}</mc:Fallback></mc:AlternateContent></w:r>`,
    ),
    ['image:a box'],
    'insert',
  ],
  ['a link', p(r('a') + link(r('b')) + r('c')), ['a', ['b'], 'c'], 'delete insert'],
  ['an emptied link', p(link('')), [['']], ALL],
  ['a link with a picture', p(link(`${r('b')}<w:r><w:sym w:char="F0B7"/></w:r>`)), ['link:b'], 'insert'],
  ['a bookmark', p(`${r('a')}<w:bookmarkStart w:id="1"/>${r('b')}`), ['ab'], 'insert'],
  ['a mark before the text', p(`<w:bookmarkEnd/>${r('a')}`), ['a'], 'insert'],
  ['a misspelt word', p(`<w:proofErr/>${r('a')}<w:proofErr/>${r('b')}`), ['ab'], ALL],
  ['a section break', p(`<w:pPr><w:sectPr/></w:pPr>${r('a')}`), ['a'], 'insert'],
  [
    'a field within',
    p(r('a') + fldChar('begin') + r('b') + fldChar('end') + r('c')),
    ['a', 'field:b', 'c'],
    'insert',
  ],
  ['an unreadable reference', p(`${r('a')}<w:r><w:t>&nbsp;</w:t></w:r>`), ['a'], 'xml insert'],
  ['a content control', `<w:sdt><w:sdtContent>${p(r('a'))}</w:sdtContent></w:sdt>`, ['a'], 'sdt'],
  ['a literal section', p('<![CDATA[x]]>'), ['other:'], 'insert'],
] as [string, string, unknown[], string][])
  test(`reads ${what}`, async () => assert.deepEqual(await read(body), [{ parts, may }]));

// Fields are counted on across paragraphs, even past what can't be read. The first begins at depth
// 0 and is locked as `xml`, but ends at depth 1, so nothing may be inserted after it. The second
// begins at depth 1 and is locked as `field`; the third is back at 0 and free.
test('a field over several paragraphs locks them, also when it begins behind something unreadable', async () => {
  const found = await read(
    p(`<w:r><w:t>&x;</w:t></w:r>${fldChar('begin')}`) + p(r('b') + fldChar('end')) + p(r('c')),
  );
  assert.deepEqual(
    found.map(({ may }) => may),
    ['xml', 'field', ALL],
  );
});

// In each container the last paragraph loses `deletable`. Here each paragraph is the last of its
// own: one in either cell, one in the body.
test('the last paragraph of a cell stays, and cells are containers of their own', async () => {
  const cell = (text: string) => `<w:tc>${p(r(text))}</w:tc>`;
  const { paragraphs } = await analyzeDocument(
    doc(`<w:tbl><w:tr>${cell('a')}${cell('b')}</w:tr></w:tbl>${END}`),
  );
  assert.deepEqual(
    paragraphs.map(para => [para.cells.length > 0, para.deletable]),
    [
      [true, false],
      [true, false],
      [false, false],
    ],
  );
  // The body and both cells each get a number: 1, 2 and 3.
  assert.equal(new Set(paragraphs.map(para => para.container)).size, 3);
});

// Changes are searched for in the raw text, so even one inside a comment counts, while a table
// grid's and those of drawings don't. The other rows declare the prefix twice, use a foreign
// namespace, have no body, or exceed the limit by one; exactly 20,000 paragraphs still pass.
for (const [reason, text] of [
  ['track', doc(`${END}<!-- <w:ins > -->`)],
  [null, doc(`${END}<!-- <w:tblGridChange > <a:moveTo> -->`)],
  ['unsupported', doc(`<w:p ${W}/>`)],
  ['unsupported', doc(END).replaceAll('http://schemas.openxmlformats.org/wordprocessingml/2006', 'urn:x')],
  ['unsupported', `<w:document ${W}/>`],
  ['tooMany', doc('<w:p/>'.repeat(20_001))],
  [null, doc('<w:p/>'.repeat(20_000))],
] as const)
  test(`${text.slice(150, 190)}… is ${reason ?? 'editable'}`, async () =>
    assert.equal((await analyzeDocument(text)).readOnly, reason));

// The second text is faulty only behind the closed root, so it is refused only because the walk
// reads on to the end of the text.
test('malformed text is refused to its very end', async () => {
  for (const text of ['', `${doc(END)}<a>`, doc('<w:tbl></w:p>')])
    await assert.rejects(analyzeDocument(text), { code: 'xml' });
});

/** A file with this body, and its paragraphs as the editor begins with them. */
async function begin(body: string) {
  const source = doc(body);
  const analysis = await analyzeDocument(source);
  // One text for each paragraph, in the same order, so the index here is also the `src` of an
  // edit.
  const texts = analysis.paragraphs.map(para => storedText(flatText(para.parts), para, 0));
  return { source, analysis, texts };
}
/** The body after the edits; a text stands for a paragraph with this one text. */
async function edit(
  file: string | Awaited<ReturnType<typeof begin>>,
  ...items: (string | string[] | EditItem)[]
) {
  // Takes a body, or what `begin` answered when the test has already changed one of its texts.
  const { source, analysis } = typeof file === 'string' ? await begin(file) : file;
  let src = 0;
  // Strings and arrays are numbered in order. A full item stands as it is and moves the count
  // behind its own `src`; new paragraphs have none and leave it alone. After `{ src: 0, deleted:
  // true }` and two new ones, `'end'` therefore gets 1.
  const edits = items.map((item): EditItem => {
    if (typeof item === 'object' && !Array.isArray(item)) {
      if (item.src !== null) src = item.src + 1;
      return item;
    }
    return { src: src++, texts: [item].flat() };
  });
  // The edits also tell which texts they should lead to. Reading the new XML again must give just
  // these, so every call checks this besides its own expectation.
  const { xml, expected } = applyEdits(source, analysis, edits);
  const again = await analyzeDocument(xml);
  assert.deepEqual(
    again.paragraphs.map(para => flatText(para.parts)),
    expected,
  );
  // In an empty document the closing tag stands right where the body begins, so its position there
  // is the length of all that comes before the body.
  return xml.slice(doc('').indexOf('</w:body>'), xml.indexOf('</w:body>'));
}

/** A run whose text begins or ends with a blank. */
const spaced = (text: string, rPr?: string) => r(text, rPr).replace('<w:t>', '<w:t xml:space="preserve">');
const B = '<w:b/>';
const mark = '<w:bookmarkStart w:id="1"/>';
// Each row edits a single paragraph. In the third, `abcde` and `abXde` differ only in `c`, so X
// takes the bold of its run. The two faces share their first UTF-16 unit and differ in the second;
// comparing unit by unit would keep half a character.
for (const [what, before, text, after] of [
  [
    'what is typed between runs looks like what stood there',
    r('ab ', B) + r('c'),
    'ab x c',
    spaced('ab ', B) + r('x c'),
  ],
  ['text at the end looks like the last run', r('a') + r('b', B), 'abc', r('a') + r('bc', B)],
  [
    'a replaced stretch keeps its look',
    r('a') + r('bcd', B) + r('e'),
    'abXde',
    r('a') + r('bXd', B) + r('e'),
  ],
  ['a marker at an insertion stays before it', r('a') + mark + r('b'), 'axb', r('a') + mark + r('xb')],
  ['a marker inside goes to the end', r('ab') + mark + r('cd'), 'aXYd', r('aXY') + mark + r('d')],
  ['markers outlive the text', r('ab') + mark + r('cd'), '', mark],
  ['no character is cut in two', r('😀'), '😁', r('😁')],
  ['spaces at the ends are kept', r('a'), ' a<', spaced(' a&lt;')],
] as const)
  test(what, async () => assert.equal(await edit(p(before), text), p(after)));

// The single quotes, the line break and the two blanks in a tag are there on purpose: they survive
// only when the source is copied, not when it is built again from what was read.
test('only what was edited is written anew', async () => {
  const table = `<w:tbl>\n <w:tr><w:tc><w:p w:x='1'><w:r><w:t>cell</w:t></w:r></w:p></w:tc></w:tr></w:tbl>`;
  const kept = `<w:p  ><w:r><w:drawing/></w:r>${r('one')}${link(r('two'))}</w:p>`;
  // The picture gets no entry: texts are listed for the text parts only, here the run and the
  // link.
  assert.equal(await edit(table + kept, 'cell', ['one', 'two']), table + kept);
  assert.equal(await edit(table + kept, 'cell', ['one', 'TWO']), table + kept.replace('two', 'TWO'));
});

test('new paragraphs look like the one they follow, also when that one goes', async () => {
  // This paragraph has no run to copy a look from, so new text takes the italics of its paragraph
  // mark.
  const props = '<w:pPr><w:pStyle w:val="Heading1"/><w:rPr><w:i/></w:rPr></w:pPr>';
  const head = `<w:p w:rsidR="1">${props}</w:p>`;
  // The anchor is deleted, yet still lends its properties, though not its attribute. The carriage
  // return and line feed become one break, and the empty paragraph gets no run.
  assert.equal(
    await edit(
      head + END,
      { src: 0, deleted: true },
      { src: null, ref: 0, text: 'a\tb\r\nc' },
      { src: null, ref: 0, text: '' },
      'end',
    ),
    `<w:p>${props}<w:r><w:rPr><w:i/></w:rPr><w:t>a</w:t><w:tab/><w:t>b</w:t><w:br/><w:t>c</w:t></w:r></w:p><w:p>${props}</w:p>${END}`,
  );
  // A self-closing paragraph has to be opened to hold a run, and keeps its attributes.
  assert.equal(await edit('<w:p w:x="1" />', 'a'), `<w:p w:x="1">${r('a')}</w:p>`);
  // But nothing looks like a link that is none.
  const address = p(link(r('a', '<w:u/>')));
  // Runs within links are passed over as templates, so without another run the new text gets
  // neither underline nor link.
  assert.equal(
    await edit(address + END, 'a', { src: null, ref: 0, text: 'b' }, 'end'),
    address + p(r('b')) + END,
  );
});

// A section ends with the paragraph that holds its properties. They have to move from the anchor
// to the last paragraph added, or the new ones would fall into the next section.
test('what is added at the end of a section stays in it', async () => {
  const props = (section = '') => `<w:pPr><w:jc/>${section}</w:pPr>`;
  const section = props('<w:sectPr><w:pgSz/></w:sectPr>');
  const added = ['b', 'c'].map((text): EditItem => ({ src: null, ref: 0, text }));
  assert.equal(
    await edit(p(section + r('a')) + END, 'A', ...added, 'end'),
    p(props() + r('A')) + p(props() + r('b')) + p(section + r('c')) + END,
  );
});

/** What is between stars is bold, between dots small and raised. */
const LOOKS = [
  ['*', B],
  ['•', '<w:vertAlign w:val="superscript"/>'],
];
/**
 * The `s` flag lets a look reach over a line break. Every run is written with its spaces kept,
 * whether it needs that or not; `looksOf` drops the tags anyway.
 */
const marked = (text: string) =>
  Array.from(text.matchAll(/([*•])(.+?)\1|[^*•]+/gs), ([all, look, inner = all]) =>
    spaced(inner, LOOKS.find(([sign]) => sign === look)?.[1]).replace('\n', '</w:t><w:br/><w:t>'),
  ).join('');
/**
 * The way back from `marked`. Neighbouring bold runs would come out as `*a**b*`, so an expected
 * `*ab*` also demands a single run. What stands outside of runs, such as bookmarks, isn't shown.
 */
const looksOf = (xml: string) =>
  Array.from(xml.matchAll(/<w:r>(?:<w:rPr>(.*?)<\/w:rPr>)?(.*?)<\/w:r>/g), ([, look, content]) => {
    const sign = LOOKS.find(([, rPr]) => rPr === look)?.[0] ?? '';
    // Breaks have to become line ends before the tags are dropped, or they would vanish with them.
    return `${sign}${content!.replace('<w:br/>', '\n').replace(/<.*?>/g, '')}${sign}`;
  }).join('');
/** Changes words one after the other, key by key, as somebody does who selects them or stands at their end. */
function type(text: EditedText, ...words: [old: string, now: string][]): EditedText {
  let edited = text;
  for (const [old, now] of words) {
    // When the new word goes on from the old one, nothing is deleted and typing starts at its end:
    // from `m2` to `m2 (hai mặt)` only the rest is typed. Otherwise the old word is removed first,
    // as a selection is.
    const same = now.startsWith(old) ? old.length : 0;
    const at = edited.text.indexOf(old) + same;
    // A word that isn't found gives -1, which leaves `at` one below `same`. An empty word is found
    // at 0.
    assert.ok(at >= same, old);
    edited = retyped(edited, edited.text.slice(0, at) + edited.text.slice(at + old.length - same), at);
    // The caret is given behind each key. `i` serves as an offset in the text, so the keys must be
    // single UTF-16 units, as they are in all these words.
    for (const [i, key] of [...now.slice(same)].entries())
      edited = retyped(edited, edited.text.slice(0, at + i) + key + edited.text.slice(at + i), at + i + 1);
  }
  return edited;
}

// Each row has the look before, the words changed in turn, and the look after. `cuma ` ends with a
// blank and is a word of its own, so it stays plain before the bold number; `Rp` touches the
// number and becomes bold with it. In the last row the bold run was emptied first, and the number
// typed in its place gets its look back.
for (const [before, words, after] of [
  // What nobody touched stays as it is, however much is corrected around it.
  [
    'Harga kopi *5.000* per kilo',
    [
      ['kopi', 'teh hijau'],
      ['kilo', 'dus'],
    ],
    'Harga teh hijau *5.000* per dus',
  ],
  [
    'Nama: *Rudi*, kamar *12*, lantai 3',
    [
      ['3', '5'],
      ['Rudi', 'Budi'],
    ],
    'Nama: *Budi*, kamar *12*, lantai 5',
  ],
  [
    'kopi *5.000* per kilo',
    [
      ['kopi', 'teh hijau'],
      ['5.000', '6.000'],
      ['per', 'tiap'],
    ],
    'teh hijau *6.000* tiap kilo',
  ],
  [
    'ราคา*๕๐๐๐*บาทต่อกิโล',
    [
      ['ราคา', 'ค่า'],
      ['กิโล', 'ลัง'],
    ],
    'ค่า*๕๐๐๐*บาทต่อลัง',
  ],
  [
    'סך *5.000* לקילו',
    [
      ['סך', 'מחיר'],
      ['קילו', 'ארגז'],
    ],
    'מחיר *5.000* לארגז',
  ],
  // What is typed goes on with what stands before it.
  ['kopi *5.000* per kilo', [['5.000', '5.000,50']], 'kopi *5.000,50* per kilo'],
  ['kopi *5.000* per kilo', [['5.000', '5.000 rupiah']], 'kopi *5.000 rupiah* per kilo'],
  ['*PT Nusantara*\nJl. Melati', [['Nusantara', 'Nusantara Tbk']], '*PT Nusantara Tbk*\nJl. Melati'],
  ['100 m•2• đất', [['m2', 'm2 (hai mặt)']], '100 m•2• (hai mặt) đất'],
  // A word of its own is no heavier than it must be, and a word's beginning looks like the word.
  ['*Tên: *An', [['Tên: ', 'Tên: Lê ']], '*Tên: *Lê An'],
  ['harga *5.000*', [['harga ', 'harga cuma ']], 'harga cuma *5.000*'],
  ['harga *5.000*', [['harga ', 'harga Rp']], 'harga *Rp5.000*'],
  // Whoever writes a line anew gets it in one look.
  ['*Nama:* Rudi', [['Nama: Rudi', 'Alamat kami']], '*Alamat kami*'],
  [
    'kopi *5.000* per kilo',
    [
      [' 5.000', ''],
      ['kopi', 'kopi 6.000'],
    ],
    'kopi *6.000* per kilo',
  ],
] as [string, [string, string][], string][])
  test(`${before} becomes ${after}`, async () => {
    const file = await begin(p(marked(before)));
    // All the changes are made to the text first and reach the XML in one edit.
    const text = type(file.texts[0]!, ...words);
    assert.equal(looksOf(await edit(file, { src: 0, texts: [text] })), after);
  });

test('an input method may keep the caret before what it writes', async () => {
  const file = await begin(p(marked('A*B* C')));
  // `x y` is inserted behind `AB`, but the caret is still at 2, before it, where typing would
  // leave it at 5. The new text must be bold like the B all the same.
  const text = retyped(file.texts[0]!, 'ABx y C', 2);
  assert.equal(looksOf(await edit(file, { src: 0, texts: [text] })), 'A*Bx y* C');
});

// The first letter and the last digit both change, so one stretch from the first difference to the
// last would cover the whole paragraph, comment included. The two corrections have to stay apart
// for the range to keep its place around `12`.
test('a comment stays around its words when those beside it are corrected', async () => {
  const range = (edge: string) => `<w:commentRange${edge} w:id="1"/>`;
  const body = (before: string, behind: string) =>
    p(spaced(before) + range('Start') + r('12', B) + range('End') + spaced(behind));
  const file = await begin(body('kamar ', ' lantai 3'));
  const text = type(file.texts[0]!, ['kamar', 'ruang'], ['3', '5']);
  assert.equal(await edit(file, { src: 0, texts: [text] }), body('ruang ', ' lantai 5'));
  // The file was saved without its last words, and these come back.
  const shorter = body('kamar ', '');
  // The text comes from the longer file. What is missing in the shorter one must go in behind the
  // end of the range, not into it.
  assert.equal(await edit(shorter, { src: 0, texts: [file.texts[0]!] }), body('kamar ', ' lantai 3'));
});

test('text keeps its look in another paragraph', async () => {
  // The looks change at 3 and 7 with the bold `Bên` and ` A: ` as one run, at 14 where the italic
  // `An` begins, and the text ends at 16. The cuts below use these offsets; 11 is counted from the
  // first cut, 4 for ` A: ` and 7 for `Công ty`. The tail from 16 is empty, yet what is typed
  // there is still italic.
  const body = p(marked('*Bên A: *Công ty') + r('An', '<w:i/>')) + p(r('Bình', B)) + END;
  const file = await begin(body);
  const [text, next] = file.texts as [EditedText, EditedText];
  const moved = (text: EditedText): EditItem => ({ src: null, ref: 0, text });
  // Enter, also with what is typed there afterwards; Backspace takes another paragraph along.
  assert.equal(
    await edit(
      file,
      { src: 0, texts: [type(headOf(text, 3), ['Bên', 'Bên nhận'])] },
      moved(type(headOf(tailOf(text, 3), 11), ['Công ty', 'Công-ty'])),
      moved(joined(tailOf(text, 14), next)),
      moved(type(tailOf(text, 16), ['', 'Mới'])),
      { src: 1, deleted: true },
      'end',
    ),
    p(r('Bên nhận', B)) +
      p(spaced(' A: ', B) + r('Công-ty')) +
      p(r('An', '<w:i/>') + r('Bình', B)) +
      p(r('Mới', '<w:i/>')) +
      END,
  );
});

test('a list that would lose or damage something is refused', async () => {
  const body = `<w:sdt><w:sdtContent>${p(r('a'))}</w:sdtContent></w:sdt>${p(r('b'))}${END}`;
  // Paragraph 0 is locked in a content control, 1 is free and 2 is the last of the body. A list
  // must name every paragraph once and in order, so one left out is an error and not a deletion. A
  // new paragraph must refer to the one it follows: behind `b`, a `ref` of 0 is refused.
  for (const [message, ...items] of [
    ['order', 'a', 'b', { src: 1 }],
    ['missing paragraphs', 'a', 'b'],
    ['locked paragraph 0', 'x', 'b', 'end'],
    ['parts mismatch 1', 'a', ['b', 'c'], 'end'],
    ['cannot delete paragraph 2', 'a', 'b', { src: 2, deleted: true }],
    ['new paragraph without anchor', { src: null, ref: 0, text: '' }],
    ['cannot insert after 0', 'a', { src: null, ref: 0, text: '' }],
    ['bad ref', 'a', 'b', { src: null, ref: 0, text: '' }],
  ] as [string, ...(string | string[] | EditItem)[]][])
    await assert.rejects(edit(body, ...items), { message });
});

test('typed text is cleaned and written as run content', () => {
  // Both kinds of line end become a single `\n`. The null character, the object placeholder and
  // halves of surrogate pairs go, also when two such halves stand in a row.
  assert.equal(cleanTyped('a\r\n\u0000b\ufffc\udc00\udc00\vc'), 'a\nb\nc');
  assert.equal(cleanTyped(undefined), '');
  // Blanks inside a text need the attribute as well when two stand side by side, even if one of
  // them is a no-break space.
  assert.equal(runContent('a\u00a0 b', 'x:'), '<x:t xml:space="preserve">a\u00a0 b</x:t>');
});

// Protection counts only when it is enforced and forbids something. Elements are found with or
// without a prefix; a switch without a value is on, and `FALSE` turns it off in capitals too.
for (const [settings, reason] of [
  ['<w:documentProtection w:enforcement="1" w:edit="readOnly"/>', 'protected'],
  ['<w:documentProtection w:enforcement="1" w:edit="none"/>', null],
  ['<w:documentProtection w:edit="readOnly"/>', null],
  ['<writeProtection/>', 'protected'],
  ['<w:trackRevisions w:val="FALSE"/>', null],
  ['<w:trackRevisions/>', 'track'],
] as const)
  test(`${settings} means ${reason ?? 'nothing'}`, () => assert.equal(settingsReason(settings), reason));

const RELS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
/**
 * The third argument names the relation that leads to the second part, so the same entry can serve
 * as settings or as styles.
 */
async function packed(main: string | Uint8Array, settings = '<w:settings/>', type = 'settings') {
  const rels = (type: string, target: string) =>
    `<Relationships><Relationship Id="r" Type="${RELS}/${type}" Target="${target}"/></Relationships>`;
  // The first target is absolute and in other capitals than its entry, the second relative to the
  // main part, and that part isn't called `document.xml`. It can only be found by following the
  // relations.
  return buildPackage([
    await pack({ name: '_rels/.rels' }, rels('officeDocument', '/WORD/main.xml')),
    await pack({ name: 'word/_rels/main.xml.rels' }, rels(type, './settings.xml')),
    await pack({ name: 'word/settings.xml' }, settings),
    await pack({ name: 'word/media/' }, ''),
    await pack({ name: 'word/main.xml' }, main),
  ]);
}

test('one changed word changes one entry, and what is answered is the file as it is now', async () => {
  const before = await packed(`\ufeff${doc(p(r('Xin chào')) + END)}`);
  // An item without texts leaves its paragraph as it is. The byte order mark in front must come
  // through the edit.
  const { bytes, opened } = await saveDocx(before, [{ src: 0, texts: ['Xin chào cả nhà'] }, { src: 1 }]);
  assert.equal(opened.docPath, 'word/main.xml');
  assert.equal(opened.xml, `\ufeff${doc(p(r('Xin chào cả nhà')) + END)}`);
  const [old, now] = [openZip(before), openZip(bytes)];
  // The packed bytes are compared, not the unpacked ones: untouched entries must be carried over
  // without being compressed anew.
  for (const [i, entry] of old.entries.entries())
    assert.equal(Buffer.compare(entry.packed, now.entries[i]!.packed) === 0, entry.name !== 'word/main.xml');
  // The bytes answered must be a file that can be opened and edited again; this would throw
  // otherwise.
  await saveDocx(bytes, [{ src: 0 }, { src: 1, texts: ['once more'] }]);
});

test('text in fonts from before Unicode is edited in today’s letters', async () => {
  // The default style uses the old font and style `a` doesn't, so the same `é` is read as `ộ` in
  // `héi` but stays `é` in the second paragraph.
  const styles = `<w:styles><w:style w:type="paragraph" w:default="1"><w:rPr><w:rFonts w:ascii=".VnTime"/></w:rPr></w:style><w:style w:styleId="a"><w:rPr><w:rFonts w:ascii="Arial"/></w:rPr></w:style></w:styles>`;
  // The soft hyphen is an element between two texts, yet it counts as a letter here: `n`, the
  // hyphen and `íc` together read `nước`.
  const society = r('Céng hoµ x· héi n').replace('</w:r>', '<w:softHyphen/><w:t>íc</w:t></w:r>');
  const old = p(society + r(' 2026'));
  const styled = p(`<w:pPr><w:pStyle w:val="a"/></w:pPr>${r('é')}`);
  const before = await packed(doc(old + styled + END), styles, 'styles');
  const { analysis } = await openDocx(before);
  assert.deepEqual(
    analysis.paragraphs.map(({ parts }) => parts.map(({ type, text }) => `${type} ${text}`)),
    [['text Cộng hoà xã hội nước 2026'], ['text é'], ['text end']],
  );
  const edits: EditItem[] = [
    { src: 0, texts: ['Cộng hoà xã hội nước ta'] },
    { src: null, ref: 0, text: 'à' },
    { src: 1 },
    { src: 2 },
  ];
  const { opened } = await saveDocx(before, edits);
  const today = '<w:rFonts w:ascii="Times New Roman" w:hAnsi="Times New Roman" w:cs="Times New Roman"/>';
  // In an edited paragraph the unchanged words are rewritten too, as the new font would show their
  // old letters wrongly. Its runs stay apart: ` ta` replaces ` 2026` in the second.
  const after = p(r('Cộng hoà xã hội nước', today) + spaced(' ta', today)) + p(r('à', today));
  assert.equal(opened.xml, doc(after + styled + END));
  const inFont = (font: string, text: string) => r(text, `<w:rFonts w:ascii="${font}"/>`);
  // Each row has a font, the texts of the runs, and the types of the parts they become. What can't
  // be turned back with certainty is shown as an atom, which can't be edited, while the readable
  // text before it stays open to edits.
  for (const [font, pieces, types] of [
    // A letter whose mark stands in the next piece can't be written anew.
    ['VNI-Times', ['Vi', 'eät Nam, naê', 'êm'], ['text', 'atom']],
    ['VNI-Times', ['áp dụng từ hôm nay'], ['text']],
    // Nor can those among which somebody has typed others since.
    ['VNI-Times', ['Haø Nội'], ['atom']],
    ['.VnTime', ['Ngµy ', 'Hµ Nội, ngµy'], ['text', 'atom']],
  ] as const) {
    const { analysis } = await openDocx(
      await packed(doc(p(pieces.map(text => inFont(font, text)).join('')) + END)),
    );
    assert.deepEqual(
      analysis.paragraphs[0]!.parts.map(({ type }) => type),
      types,
      pieces.join('|'),
    );
  }
  // What isn't edited stays as it is stored.
  const untouched = [0, 1, 2].map(src => ({ src }));
  assert.equal((await saveDocx(before, untouched)).opened.xml, doc(old + styled + END));
});

test('what is checked knows the prefixes that a table has declared for its paragraphs', async () => {
  // This looks like a declaration but is only text, so it must not end up among those collected
  // for the root.
  const text = '<w:r><w:t> xmlns:xml=""</w:t></w:r>';
  const cell = `<w:tbl xmlns:a="urn:a"><w:tr><w:tc><w:p a:id="1">${text}</w:p></w:tc></w:tr></w:tbl>`;
  let checked = '';
  const validateXml = (xml: string) => {
    checked = xml;
  };
  await saveDocx(await packed(doc(cell + END)), [{ src: 0, texts: ['b'] }, { src: 1 }], { validateXml });
  // The edited paragraph is checked in a small document of its own. The table isn't part of it, so
  // the root has to carry `xmlns:a`, or `a:id` would have no meaning there.
  assert.match(checked, /<w:document xmlns:w="[^"]+" xmlns:a="urn:a"><w:p a:id="1">/);
});

test('nothing is saved when the new text is refused or the document may not be edited', async () => {
  const refuse = () => {
    throw new Error('no');
  };
  // The check runs even when no text has changed, and its error reaches the caller as it is.
  await assert.rejects(saveDocx(await packed(doc(END)), [{ src: 0 }], { validateXml: refuse }), {
    message: 'no',
  });
  // The main part holds no tracked change; the settings alone are enough to refuse saving.
  const tracked = await packed(doc(END), '<w:settings><w:trackRevisions/></w:settings>');
  await assert.rejects(saveDocx(tracked, [{ src: 0 }]), { message: 'read-only: track' });
});

test('a main part that is not UTF-8 or malformed is view-only; a missing one is refused', async () => {
  // In turn: another encoding, another one merely declared though the bytes are plain ASCII, a
  // byte 0xFF that UTF-8 never contains, and a root that isn't closed. The analysis alone would
  // throw at malformed text; opening the file turns this into a reason not to edit.
  const utf16 = Buffer.from(`\ufeff${doc(END)}`, 'utf16le');
  const declared = doc(END).replace('?>', ' encoding="windows-1258"?>');
  const broken = Buffer.from(doc(END).replace('end', '\xff'), 'latin1');
  for (const main of [utf16, declared, broken, '<w:document>']) {
    const { analysis }: { analysis: DocxAnalysis } = await openDocx(await packed(main));
    assert.equal(analysis.readOnly, 'unsupported');
  }
  await assert.rejects(openDocx(buildPackage([])), { message: 'document.xml missing' });
});
