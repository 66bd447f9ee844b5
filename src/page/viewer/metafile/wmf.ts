/** The metafiles of old: pictures in documents that have been handed on since the nineties. */
import { oldVietnameseFont } from '../../../shared/office/old-vietnamese.ts';
import { readBitmap } from './bitmap.ts';
import { colorOf, Device } from './device.ts';
import { penOf } from './emf.ts';
import { Fields, fontStyle, play, pointOf } from './records.ts';

const PLACEABLE = 0x9ac6cdd7;
const ENCODINGS: { [charset: number]: string } = {
  128: 'shift_jis',
  129: 'euc-kr',
  134: 'gbk',
  136: 'big5',
  161: 'windows-1253',
  162: 'windows-1254',
  163: 'windows-1258',
  177: 'windows-1255',
  178: 'windows-1256',
  186: 'windows-1257',
  204: 'windows-1251',
  222: 'windows-874',
  238: 'windows-1250',
};

export const isWmf = (bytes: Uint8Array) =>
  new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true) === PLACEABLE ||
  (bytes[0] === 1 && bytes[1] === 0 && bytes[2] === 9 && bytes[3] === 0);

export async function drawWmf(canvas: OffscreenCanvasRenderingContext2D, bytes: Uint8Array): Promise<Device> {
  const head = new Fields(bytes);
  const isPlaceable = head.u32() === PLACEABLE;
  const device = new Device(canvas, new DOMMatrix());
  device.state.isScaled = true;
  device.state.viewExtent = [canvas.canvas.width, canvas.canvas.height];
  if (isPlaceable) {
    head.skip(2);
    const [left, top, right, bottom] = head.list(4, head.i16) as [number, number, number, number];
    device.state.origin = [left, top];
    device.state.extent = [right - left, bottom - top];
  }
  await play(recordsOf(bytes, isPlaceable ? 40 : 18), (type, fields) => draw(device, type, fields));
  return device;
}

function* recordsOf(bytes: Uint8Array, start: number): Generator<[type: number, fields: Fields]> {
  for (let at = start; at + 6 <= bytes.length; ) {
    const record = new Fields(bytes, at);
    const [size, type] = [2 * record.u32(), record.u16()];
    if (size < 6 || !type) return;
    yield [type, new Fields(bytes.subarray(at, at + size), 6)];
    at += size;
  }
}

async function draw(device: Device, type: number, fields: Fields) {
  const { state } = device;
  const { i16, u16, u32 } = fields;
  const point = () => pointOf(i16);
  /** The last number comes first. */
  const back = <T extends number[]>(count: number) => fields.list(count, i16).reverse() as T;
  type Two = [number, number];
  type Four = [number, number, number, number];
  switch (type) {
    case 0x1e:
      device.save();
      break;
    case 0x127:
      device.restore(i16());
      break;
    case 0x106:
      state.rule = u16() === 2 ? 'nonzero' : 'evenodd';
      break;
    case 0x12e:
      state.align = u16();
      break;
    case 0x209:
      state.color = colorOf(u32());
      break;
    case 0x20b:
      state.origin = back<Two>(2);
      break;
    case 0x20c:
      state.extent = back<Two>(2);
      break;
    case 0x213:
      device.lineTo(back<Two>(2));
      break;
    case 0x214:
      device.moveTo(back<Two>(2));
      break;
    case 0x416:
      device.clipTo(...back<Four>(4));
      break;
    case 0x324:
    case 0x325:
      device.lines(fields.list(u16(), point), type === 0x324);
      break;
    case 0x538:
      device.polygons(
        fields.list(u16(), u16).map(length => fields.list(length, point)),
        true,
      );
      break;
    case 0x41b:
    case 0x418:
      device.box(...back<Four>(4), type === 0x418);
      break;
    case 0x61c:
      fields.skip(4);
      device.box(...back<Four>(4));
      break;
    case 0x12d:
      device.select(u16());
      break;
    case 0x1f0:
      device.dropTool(u16());
      break;
    case 0x2fa: {
      const [style, width] = [u16(), i16()];
      fields.skip(2);
      device.setTool(penOf(style, width, u32()));
      break;
    }
    case 0x2fc:
      device.setTool({ brush: u16() === 1 ? null : colorOf(u32()) });
      break;
    case 0x2fb: {
      const [height, , turn, , weight] = fields.list(5, i16) as number[];
      const [isItalic, , , charset] = fields.list(4, fields.u8);
      fields.skip(4);
      const family = textOf(fields.bytes.subarray(fields.at), 0).replace(/\0.*$/s, '');
      device.setTool({
        font: {
          family,
          height: height!,
          style: fontStyle(weight!, isItalic!),
          turn: turn!,
          charset: charset!,
        },
      });
      break;
    }
    // These take a number as well.
    case 0xf7:
    case 0x142:
    case 0x1f9:
    case 0x6ff:
      device.setTool('other');
      break;
    case 0x521: {
      const count = u16();
      const from = fields.skip(count + (count % 2));
      writeText(device, fields.bytes.subarray(from, from + count), back<Two>(2));
      break;
    }
    case 0xa32: {
      const [place, count, options] = [back<Two>(2), u16(), u16()];
      if (options & 6) fields.skip(8);
      const from = fields.skip(count + (count % 2));
      const hasWidths = fields.bytes.length >= fields.at + 2 * count;
      const width = hasWidths ? fields.list(count, i16).reduce((sum, one) => sum + one, 0) : undefined;
      writeText(device, fields.bytes.subarray(from, from + count), place, width);
      break;
    }
    case 0x61d: {
      const rop = u32();
      const [x, y, width, height] = back<Four>(4);
      device.fillArea([x, y, width, height], rop);
      break;
    }
    case 0x940:
    case 0xb41:
    case 0xf43: {
      const rop = u32();
      if (type === 0xf43) fields.skip(2);
      const size = type === 0x940 ? null : back<Two>(2);
      const from = back<Two>(2);
      if (fields.bytes.length < 40) fields.skip(2); // no bitmap follows
      const [x, y, width, height] = back<Four>(4);
      const image = await packedBitmap(fields.bytes.subarray(fields.at));
      const [w, h] = size ?? [width, height];
      device.fillArea([x, y, width, height], rop, image, image ? [...from, w, h] : undefined);
      break;
    }
  }
}

const textOf = (bytes: Uint8Array, charset: number) =>
  new TextDecoder(ENCODINGS[charset] ?? 'windows-1252').decode(bytes);

function writeText(device: Device, bytes: Uint8Array, place: [number, number], width?: number) {
  const { family, charset } = device.state.font;
  const old = oldVietnameseFont(family);
  device.text(old ? old.decode(textOf(bytes, 0)) : textOf(bytes, charset), place, width);
}

/** The colours and the bits follow their description. */
async function packedBitmap(bytes: Uint8Array) {
  if (bytes.length < 40) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const [head, depth, packing, used] = [
    view.getUint32(0, true),
    view.getUint16(14, true),
    view.getUint32(16, true),
    view.getUint32(32, true),
  ];
  const colors = used || (depth <= 8 ? 1 << depth : packing === 3 ? 3 : 0);
  const end = head + 4 * colors;
  return readBitmap(bytes.subarray(0, end), bytes.subarray(end));
}
