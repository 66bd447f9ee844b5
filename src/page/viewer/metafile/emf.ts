/** Enhanced metafiles: what Word keeps of embedded objects, and what other programs put on the clipboard. */
import { readBitmap } from './bitmap.ts';
import { colorOf, Device, type Tool } from './device.ts';
import { DASHES, Fields, fontStyle, play, pointOf } from './records.ts';

/** Tools that no record makes. */
const STOCK: Tool[] = [
  ...['#fff', '#c0c0c0', '#808080', '#404040', '#000', null].map(brush => ({ brush })),
  ...['#fff', '#000'].map(color => ({ pen: { color, width: 0 } })),
  { pen: null },
];
const NO_PEN = 5;
const NO_BRUSH = 1;
/**
 * A text record with this bit holds glyph numbers of a font instead of characters, so it is left
 * out.
 */
const GLYPHS = 0x10;

/**
 * In an array that ends before byte 43 the missing bytes are undefined, and the answer is false.
 */
export const isEmf = (bytes: Uint8Array) =>
  bytes[40] === 0x20 && bytes[41] === 0x45 && bytes[42] === 0x4d && bytes[43] === 0x46;

export async function drawEmf(canvas: OffscreenCanvasRenderingContext2D, bytes: Uint8Array): Promise<Device> {
  const head = new Fields(bytes, 24);
  const frame = head.list(4, head.i32);
  head.at = 72;
  const [wide, high, mmWide, mmHigh] = head.list(4, head.i32) as [number, number, number, number];
  // The frame is in hundredths of a millimetre. The device's size in pixels and in millimetres
  // turns it into pixels: 20,000 on a device of 200 pixels and 200 mm gives 20,000 × 200 / (100 ×
  // 200) = 200.
  const [left, top, right, bottom] = frame.map(
    (side, i) => (side * (i % 2 ? high : wide)) / (100 * (i % 2 ? mmHigh : mmWide)),
  ) as [number, number, number, number];
  const { width, height } = canvas.canvas;
  const device = new Device(
    canvas,
    new DOMMatrix().scale(width / (right - left), height / (bottom - top)).translate(-left, -top),
  );
  await play(recordsOf(bytes), (type, fields) => draw(device, type, fields));
  return device;
}

function* recordsOf(bytes: Uint8Array): Generator<[type: number, fields: Fields]> {
  for (let at = 0; at + 8 <= bytes.length; ) {
    const record = new Fields(bytes, at);
    const [type, size] = [record.u32(), record.u32()];
    // Type and size alone take 8 bytes, and a size of 0 would keep the loop at the same place for
    // ever.
    if (size < 8 || type === 14) return;
    // Offsets in a record count from its first byte, so type and size stay in the array and only
    // the reader starts behind them.
    yield [type, new Fields(bytes.subarray(at, at + size), 8)];
    at += size;
  }
}

/**
 * Being `async`, it turns a `RangeError` from a damaged record into a rejected promise, which
 * `play` swallows before the next record. Each read moves `fields.at`, so the order of the reads
 * has to be that of the stored fields.
 */
async function draw(device: Device, type: number, fields: Fields) {
  const { state } = device;
  const { i32, u32, i16, f32 } = fields;
  // Types 85 to 91 are 2 to 8 with points of 16 bits: 86 - 83 = 3, a closed polygon.
  const isShort = type >= 85 && type <= 91;
  const point = () => pointOf(isShort ? i16 : i32);
  const points = () => {
    fields.skip(16);
    return fields.list(u32(), point);
  };
  switch (isShort ? type - 83 : type) {
    case 2:
      return device.curves(points());
    case 3:
      return device.lines(points(), true);
    case 4:
      return device.lines(points());
    case 5:
      // Hands over the very array in `state.at`: `curves` compares by identity, and in an open
      // path it then goes on without a `moveTo`, which would begin a new figure.
      return device.curves([state.at, ...points()]);
    case 6:
      return device.lineTo(...points());
    case 7:
    case 8: {
      fields.skip(16);
      const count = u32();
      fields.skip(4);
      return device.polygons(
        fields.list(count, u32).map(length => fields.list(length, point)),
        type === 8 || type === 91,
      );
    }
  }
  switch (type) {
    case 9:
      state.extent = point();
      break;
    case 10:
      state.origin = point();
      break;
    case 11:
      state.viewExtent = point();
      break;
    case 12:
      state.viewOrigin = point();
      break;
    case 17:
      state.isScaled = u32() > 6;
      break;
    case 19:
      state.rule = u32() === 2 ? 'nonzero' : 'evenodd';
      break;
    case 22:
      state.align = u32();
      break;
    case 24:
      state.color = colorOf(u32());
      break;
    case 27:
      device.moveTo(point());
      break;
    case 30:
      device.clipTo(...(fields.list(4, i32) as [number, number, number, number]));
      break;
    case 33:
      device.save();
      break;
    case 34:
      device.restore(i32());
      break;
    case 35:
      state.world = new DOMMatrix(fields.list(6, f32));
      break;
    case 36: {
      const change = new DOMMatrix(fields.list(6, f32));
      const how = u32();
      // Mode 1 resets the world, 2 applies the change before it and 3 after it. Mode 4 asks for
      // index 3, where the list has nothing, so the change itself becomes the world.
      state.world =
        [new DOMMatrix(), state.world.multiply(change), change.multiply(state.world)][how - 1] ?? change;
      break;
    }
    case 37: {
      const number = u32();
      // The highest bit marks a stock tool: 0x80000008 is `STOCK[8]`, no pen. A number beyond the
      // list gives undefined, which `use` ignores.
      if (number < 0x80000000) device.select(number);
      else device.use(STOCK[number - 0x80000000]);
      break;
    }
    case 38: {
      const [number, style, width] = [u32(), u32(), i32()];
      fields.skip(4);
      device.setTool(penOf(style, width, u32()), number);
      break;
    }
    case 39: {
      const [number, style] = [u32(), u32()];
      device.setTool({ brush: style === NO_BRUSH ? null : colorOf(u32()) }, number);
      break;
    }
    case 40:
      device.dropTool(u32());
      break;
    case 42:
    case 43:
    case 44:
      device.box(...(fields.list(4, i32) as [number, number, number, number]), type === 42);
      break;
    case 54:
      device.lineTo(point());
      break;
    case 59:
      device.beginPath();
      break;
    case 60:
      device.endPath();
      break;
    case 61:
      device.closeFigure();
      break;
    case 62:
    case 63:
    case 64:
      device.paint(type < 64, type > 62);
      break;
    case 67:
      device.clip();
      break;
    case 76:
    case 77:
    case 114: {
      fields.skip(16);
      const area = fields.list(4, i32) as [number, number, number, number];
      const rop = type === 114 ? 0xcc0020 : u32();
      if (type === 114) fields.skip(4);
      const from = point();
      fields.skip(32);
      const image = await bitmapOf(fields, type === 114);
      // Type 76 copies without stretching and stores no source size, so that of the target serves.
      // The others have it behind the four numbers that `bitmapOf` reads, hence this order.
      const size = type === 76 ? ([area[2], area[3]] as const) : point();
      device.fillArea(area, rop, image, image ? [...from, ...size] : undefined);
      break;
    }
    case 81: {
      fields.skip(16);
      const to = point();
      const [x, y, width, height] = fields.list(4, i32) as [number, number, number, number];
      // Without a bitmap this record draws nothing, unlike the three types above, which may still
      // fill the area with the brush.
      const image = await bitmapOf(fields);
      fields.skip(4);
      const rop = u32();
      // Counted from the lowest row.
      if (image)
        device.fillArea([...to, ...point()], rop, image, [x, image.height - y - height, width, height]);
      break;
    }
    case 82: {
      const [number, height] = [u32(), i32()];
      fields.skip(4);
      const turn = i32();
      fields.skip(4);
      const weight = i32();
      const [isItalic, , , charset] = fields.list(4, fields.u8);
      fields.skip(4);
      const family = letters(fields, 32).replace(/\0.*$/s, '');
      device.setTool(
        { font: { family, height, style: fontStyle(weight, isItalic!), turn, charset: charset! } },
        number,
      );
      break;
    }
    case 84: {
      fields.skip(28);
      const [place, count, from, options] = [point(), u32(), u32(), u32()];
      fields.skip(16);
      const widths = u32();
      if (options & GLYPHS || !count) break;
      fields.at = from;
      const text = letters(fields, count);
      fields.at = widths;
      // The sum of the advances is the room for the whole text: three letters of 10 give 30.
      // Without the list, the text keeps its natural width.
      const width = widths ? fields.list(count, u32).reduce((sum, one) => sum + one, 0) : undefined;
      device.text(text, place, width);
      break;
    }
    case 95: {
      const number = u32();
      fields.skip(16);
      const [style, width] = [u32(), u32()];
      fields.skip(4);
      device.setTool(penOf(style, width, u32()), number);
      break;
    }
  }
}

/**
 * The low four bits of a style choose the dashes; higher ones are dropped, so 0x10001 is kind 1. A
 * kind without an entry in `DASHES` gets a solid line.
 */
export const penOf = (style: number, width: number, color: number): Tool => {
  const kind = style & 15;
  return { pen: kind === NO_PEN ? null : { color: colorOf(color), width, dash: DASHES[kind] } };
};
/**
 * Every character becomes an argument of its own, and engines limit how many a call can take.
 */
const letters = (fields: Fields, count: number) =>
  String.fromCharCode(...fields.list(Math.min(count, 8000), fields.u16));

/** Where its two parts lie in the record is said in four numbers. */
async function bitmapOf(fields: Fields, hasAlpha = false) {
  // `subarray` cuts a part that reaches past the record, so `readBitmap` gets fewer bytes instead
  // of an error here.
  const [info, infoSize, bits, size] = fields.list(4, fields.u32) as [number, number, number, number];
  const part = (from: number, length: number) => fields.bytes.subarray(from, from + length);
  return infoSize ? readBitmap(part(info, infoSize), part(bits, size), hasAlpha) : null;
}
