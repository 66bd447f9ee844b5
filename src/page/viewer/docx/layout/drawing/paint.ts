/*
 * Builds nested elements for a drawing whose shapes have been read already. Each shape gets a
 * frame at its place, and into it go, in this order, its picture or chart, its outline as SVG, and
 * its text. What a picture id leads to and how paragraphs are made is left to the two callbacks.
 * The result is returned without being put into the page.
 */
import { Html } from '../../../../ui/html.ts';
import { append } from '../../../../ui/render.ts';
import { t } from '../../../../ui/texts.ts';
import type { Drawing, Picture, Shape, TextBox } from './shape.ts';

const SVG = 'http://www.w3.org/2000/svg';
const px = (value: number) => `${Math.round(value * 100) / 100}px`;

/**
 * A drawing as elements of `page`, which shows and loads nothing. `pictures` answers the address of a picture or the
 * markup of a chart, and `textBox` fills in the paragraphs of a text box.
 */
export function paint(
  page: Document,
  { width, height, shapes }: Drawing,
  pictures: (id: string) => string | Html | undefined,
  textBox: (frame: HTMLElement, box: TextBox) => void,
): HTMLElement {
  const span = (parent: HTMLElement | null, style: string) => {
    const element = page.createElement('span');
    element.setAttribute('style', style);
    parent?.append(element);
    return element;
  };
  // The shapes are placed against this `position:relative`, and `makeRoom` recognises by it the
  // drawings that it still has to deal with.
  const drawing = span(
    null,
    `display:inline-block;position:relative;vertical-align:bottom;text-indent:0;width:${px(width)};height:${px(height)}`,
  );
  for (const shape of shapes) {
    // CSS applies the last transform first, so a shape is mirrored and then turned. The other
    // order would turn mirrored shapes the wrong way.
    const turned =
      (shape.rotate ? `rotate(${shape.rotate}deg) ` : '') +
      (shape.flipX || shape.flipY ? `scale(${shape.flipX ? -1 : 1},${shape.flipY ? -1 : 1})` : '');
    const place = `position:absolute;left:${px(shape.x)};top:${px(shape.y)};width:${px(shape.width)};height:${px(shape.height)}`;
    const frame = span(drawing, turned ? `${place};transform:${turned}` : place);
    const content = shape.picture && pictures(shape.picture.id);
    // Markup is a chart and other text an address. Nothing, or the empty text that `drawChart`
    // gives for a kind it can't draw, leads to the note.
    if (content instanceof Html) append(frame, content);
    else if (content) addPicture(frame, shape.picture!, content);
    else if (shape.picture) frame.append(missing(page, shape.picture));
    // Comes after the picture, so that an outline lies on top of it.
    if (shape.path && (shape.fill || shape.line)) frame.append(outline(page, shape));
    if (!shape.text) continue;
    // Letters stay readable in a mirrored shape.
    const text = shape.flipX || shape.flipY ? span(drawing, place) : frame;
    // For a mirrored shape the text has a frame of its own at the same place without the
    // transform; otherwise it turns along with the shape.
    textBox(textFrame(text, shape.text), shape.text);
  }
  return drawing;
}

function addPicture(frame: HTMLElement, { alt, crop = [0, 0, 0, 0] }: Picture, address: string) {
  const image = frame.ownerDocument.createElement('img');
  const [left, top, right, bottom] = crop;
  // The shares of the picture that remain. With a quarter cut off left and right, half is left:
  // the image becomes 200% wide and moves by -50%, and the frame hides the rest. If nothing would
  // remain, the whole picture is shown.
  const [across, down] = [1 - left - right, 1 - top - bottom];
  const cut = left || top || right || bottom;
  if (cut) frame.style.overflow = 'hidden';
  image.setAttribute(
    'style',
    cut && across > 0 && down > 0
      ? `position:absolute;max-width:none;width:${100 / across}%;height:${100 / down}%;left:${(-100 * left) / across}%;top:${(-100 * top) / down}%`
      : 'position:absolute;left:0;top:0;width:100%;height:100%',
  );
  image.alt = alt ?? '';
  image.src = address;
  frame.append(image);
}

/** Says where something stands that can't be drawn here, such as a chart. */
function missing(page: Document, { alt }: Picture): HTMLElement {
  const note = page.createElement('span');
  note.setAttribute(
    'style',
    'position:absolute;inset:0;display:flex;align-items:center;justify-content:center;overflow:hidden;border:1px dashed #b9c6c0;color:#53625c;font:12px sans-serif;text-align:center',
  );
  note.textContent = alt || t('fm.edit.atom.image');
  return note;
}

function outline(page: Document, { width, height, path, fill, line }: Shape): Element {
  const svg = page.createElementNS(SVG, 'svg');
  svg.setAttribute('style', 'position:absolute;left:0;top:0;overflow:visible');
  // A level line has a height of 0, and an `svg` without any size wouldn't be drawn. What goes
  // beyond it stays visible through `overflow`.
  svg.setAttribute('width', String(Math.max(1, width)));
  svg.setAttribute('height', String(Math.max(1, height)));
  const shape = page.createElementNS(SVG, 'path');
  shape.setAttribute('d', path!);
  shape.setAttribute(
    'style',
    `fill:${fill ?? 'none'};stroke:${line?.color ?? 'none'};stroke-width:${px(line?.width ?? 0)}`,
  );
  // Dashes grow with the line: one of 2 pixels gets dashes of 8 and gaps of 6.
  if (line?.dashed) shape.setAttribute('stroke-dasharray', `${line.width * 4} ${line.width * 3}`);
  svg.append(shape);
  return svg;
}

const ALIGN = { top: 'start', middle: 'center', bottom: 'end' };
/** A text box has nothing of the letters around it, though it stands among them. */
const PLAIN =
  'font-style:normal;font-weight:normal;font-variant:normal;letter-spacing:normal;text-transform:none';

function textFrame(frame: HTMLElement, { insets, align, color }: TextBox): HTMLElement {
  const element = frame.ownerDocument.createElement('div');
  // The insets begin at the left, CSS padding at the top, hence the order 1, 2, 3, 0. Without a
  // colour from the style the text is black, whatever surrounds the drawing.
  element.setAttribute(
    'style',
    `position:absolute;inset:0;box-sizing:border-box;display:flow-root;align-content:${ALIGN[align]};padding:${[1, 2, 3, 0].map(side => px(insets[side]!)).join(' ')};color:${color ?? 'black'};${PLAIN}`,
  );
  frame.append(element);
  return element;
}
