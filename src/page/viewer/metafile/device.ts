/** What the records of a metafile draw on, and draw with. */

interface Pen {
  color: string;
  width: number;
  dash?: number[];
}
interface Font {
  family: string;
  /** Of a letter; below zero as Windows has it, or above for the whole line. */
  height: number;
  style: string;
  /** Tenths of a degree, against the clock. */
  turn: number;
  charset: number;
}
/** Null is one that draws nothing; other kinds only take their number. */
export type Tool = { pen: Pen | null } | { brush: string | null } | { font: Font } | 'other';
type Point = readonly [x: number, y: number];

const START = {
  pen: { color: '#000', width: 0 } as Pen | null,
  brush: '#fff' as string | null,
  font: { family: 'Arial', height: -12, style: '', turn: 0, charset: 0 } as Font,
  color: '#000',
  align: 0,
  rule: 'evenodd' as CanvasFillRule,
  at: [0, 0] as Point,
  /** Whether this area of the drawing's own numbers fills that area of the device; else both count alike. */
  isScaled: false,
  origin: [0, 0] as Point,
  extent: [1, 1] as Point,
  viewOrigin: [0, 0] as Point,
  viewExtent: [1, 1] as Point,
  world: new DOMMatrix(),
};

export const colorOf = (value: number) => `rgb(${value & 255} ${(value >> 8) & 255} ${(value >> 16) & 255})`;

/** How a picture joins what is there; a mask and then the picture give one with a see-through edge. */
const JOIN = new Map<number, GlobalCompositeOperation>([
  [0xcc0020, 'source-over'],
  [0x8800c6, 'multiply'],
  [0xee0086, 'lighter'],
  [0x660046, 'difference'],
]);
const PATTERN = 0xf00021;
const [BLACK, WHITE] = [0x42, 0xff0062];

export class Device {
  state = { ...START };
  hasDrawn = false;
  private readonly saved: (typeof START)[] = [];
  private readonly tools: (Tool | undefined)[] = [];
  private isPath = false;

  constructor(
    private readonly canvas: OffscreenCanvasRenderingContext2D,
    /** From the device's numbers to those of the canvas. */
    private readonly base: DOMMatrix,
  ) {
    canvas.fillStyle = '#fff';
    canvas.fillRect(0, 0, canvas.canvas.width, canvas.canvas.height);
  }

  private matrix(): DOMMatrix {
    const { isScaled, origin, extent, viewOrigin, viewExtent, world } = this.state;
    return this.base
      .translate(...viewOrigin)
      .scale(isScaled ? viewExtent[0] / (extent[0] || 1) : 1, isScaled ? viewExtent[1] / (extent[1] || 1) : 1)
      .translate(-origin[0], -origin[1])
      .multiply(world);
  }

  save() {
    this.saved.push({ ...this.state });
    this.canvas.save();
  }
  /** So many steps back, or to the step of this number. */
  restore(which: number) {
    for (let steps = which < 0 ? -which : this.saved.length + 1 - which; steps > 0; steps--) {
      const before = this.saved.pop();
      if (!before) return;
      this.state = before;
      this.canvas.restore();
    }
  }

  setTool(tool: Tool, number = this.tools.findIndex(known => !known)) {
    this.tools[number < 0 ? this.tools.length : Math.min(number, 65_535)] = tool;
  }
  dropTool(number: number) {
    this.tools[number] = undefined;
  }
  select(number: number) {
    this.use(this.tools[number]);
  }
  use(tool: Tool | undefined) {
    if (tool && tool !== 'other') Object.assign(this.state, tool);
  }

  /** Adds to the open path, or draws at once. */
  shape(draw: (canvas: OffscreenCanvasRenderingContext2D) => void, isFilled = false) {
    const { canvas } = this;
    if (!this.isPath) canvas.beginPath();
    canvas.setTransform(this.matrix());
    draw(canvas);
    canvas.resetTransform();
    if (!this.isPath) this.paint(isFilled, true);
  }
  beginPath() {
    this.canvas.beginPath();
    this.isPath = true;
  }
  endPath() {
    this.isPath = false;
  }
  paint(isFilled: boolean, isStroked: boolean) {
    const { canvas } = this;
    const { brush, pen, rule } = this.state;
    this.hasDrawn = true;
    if (isFilled && brush) {
      canvas.fillStyle = brush;
      canvas.fill(rule);
    }
    if (!isStroked || !pen) return;
    const { a, b } = this.matrix();
    canvas.strokeStyle = pen.color;
    canvas.lineWidth = Math.max(1, pen.width * Math.hypot(a, b));
    canvas.setLineDash((pen.dash ?? []).map(part => part * canvas.lineWidth));
    canvas.stroke();
  }
  clip() {
    this.canvas.clip(this.state.rule);
  }
  clipTo(left: number, top: number, right: number, bottom: number) {
    const { canvas } = this;
    canvas.beginPath();
    canvas.setTransform(this.matrix());
    canvas.rect(left, top, right - left, bottom - top);
    canvas.resetTransform();
    canvas.clip();
  }
  closeFigure() {
    this.canvas.closePath();
  }

  /** Where closed ones lie in each other, the inner one is a hole. */
  polygons(all: readonly (readonly Point[])[], isClosed: boolean) {
    this.shape(canvas => {
      for (const points of all) {
        for (const [i, point] of points.entries())
          if (i) canvas.lineTo(...point);
          else canvas.moveTo(...point);
        if (isClosed) canvas.closePath();
      }
    }, isClosed);
  }
  lines(points: readonly Point[], isClosed = false) {
    this.polygons([points], isClosed);
  }
  moveTo(point: Point) {
    this.state.at = point;
    if (this.isPath) this.shape(canvas => canvas.moveTo(...point));
  }
  lineTo(...points: Point[]) {
    if (this.isPath) this.shape(canvas => points.forEach(point => void canvas.lineTo(...point)));
    else this.lines([this.state.at, ...points]);
    this.state.at = points.at(-1) ?? this.state.at;
  }
  /** Three points for each piece, behind the first one. */
  curves([first, ...points]: readonly Point[]) {
    if (!first) return;
    this.shape(canvas => {
      if (!this.isPath || first !== this.state.at) canvas.moveTo(...first);
      for (let i = 0; i + 2 < points.length; i += 3)
        canvas.bezierCurveTo(...points[i]!, ...points[i + 1]!, ...points[i + 2]!);
    });
    this.state.at = points.at(-1) ?? first;
  }
  box(left: number, top: number, right: number, bottom: number, isRound = false) {
    const [width, height] = [right - left, bottom - top];
    this.shape(canvas => {
      if (isRound)
        canvas.ellipse(
          left + width / 2,
          top + height / 2,
          Math.abs(width / 2),
          Math.abs(height / 2),
          0,
          0,
          2 * Math.PI,
        );
      else canvas.rect(left, top, width, height);
    }, true);
  }

  /** A bitmap, which is done with then, or without one the brush alone. */
  fillArea(
    area: [x: number, y: number, width: number, height: number],
    rop: number,
    image?: ImageBitmap | null,
    part?: typeof area,
  ) {
    const { canvas } = this;
    const join = image && JOIN.get(rop);
    const color = rop === BLACK ? '#000' : rop === WHITE ? '#fff' : rop === PATTERN ? this.state.brush : null;
    if (!join && !color) return image?.close();
    this.hasDrawn = true;
    canvas.save();
    canvas.setTransform(this.matrix());
    if (join) {
      canvas.globalCompositeOperation = join;
      canvas.drawImage(image, ...(part ?? [0, 0, image.width, image.height]), ...area);
    } else {
      canvas.fillStyle = color!;
      canvas.fillRect(...area);
    }
    canvas.restore();
    image?.close();
  }

  /** `width` is how much room it has; fonts of other computers are wider. */
  text(text: string, point: Point, width?: number) {
    const { canvas } = this;
    const { font, color, align } = this.state;
    const matrix = this.matrix();
    const { x, y } = matrix.transformPoint({ x: point[0], y: point[1] });
    const size = Math.abs(font.height || 12) * Math.hypot(matrix.c, matrix.d) * (font.height > 0 ? 0.87 : 1);
    this.hasDrawn = true;
    canvas.save();
    canvas.translate(x, y);
    canvas.rotate((-font.turn / 1800) * Math.PI);
    canvas.font = `${font.style} ${size}px "${font.family}", Arial, sans-serif`;
    canvas.fillStyle = color;
    canvas.textAlign = (align & 6) === 6 ? 'center' : align & 2 ? 'right' : 'left';
    canvas.textBaseline = (align & 24) === 24 ? 'alphabetic' : align & 8 ? 'bottom' : 'top';
    canvas.fillText(text, 0, 0, width && width * Math.hypot(matrix.a, matrix.b));
    canvas.restore();
  }
}
