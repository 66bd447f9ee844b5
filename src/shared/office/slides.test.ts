import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildZip, type PackagePart, relationships } from './package-parts.ts';
import { readSlides } from './slides.ts';

const slide = (body: string) =>
  `<p:sld xmlns:p="urn:p" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><p:spTree>${body}</p:spTree></p:sld>`;
const shape = (text: string, type = 'body') =>
  `<p:sp><p:nvPr><p:ph type="${type}"/></p:nvPr><p:txBody><a:p><a:pPr/><a:r><a:t>${text}</a:t></a:r></a:p></p:txBody></p:sp>`;

async function read(parts: PackagePart[]) {
  const failures: string[] = [];
  const slides: string[][] = [];
  for await (const texts of readSlides(await buildZip(parts), what => void failures.push(what)))
    slides.push(texts.map(({ text, isTitle }) => (isTitle ? `# ${text}` : text)));
  return { slides, failures };
}

test('slides come in the order of the presentation, with their titles', async () => {
  const { slides } = await read([
    relationships('_rels/.rels', [['r1', 'officeDocument', 'ppt/presentation.xml']]),
    ['ppt/presentation.xml', '<p xmlns:r="urn:r"><sldId id="256" r:id="b"/><sldId id="257" r:id="a"/></p>'],
    relationships('ppt/_rels/presentation.xml.rels', [
      ['a', 'slide', 'slides/slide1.xml'],
      ['b', 'slide', 'slides/slide3.xml'],
    ]),
    ['ppt/slides/slide1.xml', slide(`${shape(' ')}<p:p>not drawn</p:p>`)],
    ['ppt/slides/slide3.xml', slide(shape('Kế hoạch', 'ctrTitle') + shape('a</a:t><a:br/><a:tab/><a:t>b'))],
  ]);
  assert.deepEqual(slides, [['# Kế hoạch', 'a\n\tb'], []]);
});

test('text in the fonts from before Unicode is read as it looks', async () => {
  const font = (name: string) => `</a:t></a:r><a:r><a:rPr><a:latin typeface="${name}"/></a:rPr><a:t>`;
  const text = `é ${font('.VnTime')}n\u00adíc ${font('VNI-Times')}SÖÏ${font('Arial')} é`;
  assert.deepEqual((await read([['ppt/slides/slide1.xml', slide(shape(text))]])).slides, [['é nước SỰ é']]);
});

test('without an order they follow their numbers, and a damaged one is empty', async () => {
  const { slides, failures } = await read([
    ['ppt/slides/slide10.xml', slide(shape('ten'))],
    ['ppt/slides/slide2.xml', '<p:sld>'],
    ['ppt/slides/slide1.xml', slide(shape('one'))],
  ]);
  assert.deepEqual(slides, [['one'], [], ['ten']]);
  assert.deepEqual(failures, ['slide ppt/slides/slide2.xml']);
});
