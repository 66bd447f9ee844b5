import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SpeechModel } from '../../src/main/assistant/speech/orvik-stt.ts';

/** A field of a protocol buffer: numbers and texts as they are, messages as the bytes of their fields. */
function field(number: number, value: number | string | Buffer): Buffer {
  if (typeof value === 'number') return Buffer.concat([varint(number << 3), varint(value)]);
  const bytes = Buffer.from(value as string);
  return Buffer.concat([varint((number << 3) | 2), varint(bytes.length), bytes]);
}
function varint(value: number): Buffer {
  const bytes: number[] = [];
  for (; value > 127; value = Math.floor(value / 128)) bytes.push((value % 128) | 128);
  return Buffer.from([...bytes, value]);
}
const message = (...fields: Buffer[]) => Buffer.concat(fields);

const FLOAT = 1;
const INT64 = 7;
type Shape = (number | string)[];

const value = (name: string, type: number, shape: Shape) => {
  const dims = shape.map(size => field(1, typeof size === 'number' ? field(1, size) : field(2, size)));
  return message(field(1, name), field(2, field(1, message(field(1, type), field(2, message(...dims))))));
};
const node = (
  type: string,
  inputs: string[],
  outputs: string[],
  numbers: Record<string, number | number[]> = {},
) =>
  message(
    ...inputs.map(input => field(1, input)),
    ...outputs.map(output => field(2, output)),
    field(4, type),
    ...Object.entries(numbers).map(([name, given]) =>
      field(
        5,
        typeof given === 'number'
          ? message(field(1, name), field(3, given), field(20, 2))
          : message(field(1, name), ...given.map(one => field(8, one)), field(20, 7)),
      ),
    ),
  );
const constant = (name: string, shape: number[], numbers: number[]) =>
  message(
    ...shape.map(size => field(1, size)),
    field(2, FLOAT),
    field(8, name),
    field(9, Buffer.from(new Float32Array(numbers).buffer)),
  );

interface Graph {
  inputs: [string, number, Shape][];
  outputs: [string, number, Shape][];
  constants?: [string, number[], number[]][];
  nodes: Parameters<typeof node>[];
  about?: Record<string, string>;
}
/** A network in the form that speech runtimes read. */
const onnx = ({ inputs, outputs, constants = [], nodes, about = {} }: Graph) =>
  message(
    field(1, 8),
    field(8, field(2, 13)),
    field(
      7,
      message(
        ...nodes.map(given => field(1, node(...given))),
        field(2, 'graph'),
        ...constants.map(given => field(5, constant(...given))),
        ...inputs.map(given => field(11, value(...given))),
        ...outputs.map(given => field(12, value(...given))),
      ),
    ),
    ...Object.entries(about).map(([key, text]) => field(14, message(field(1, key), field(2, text)))),
  );

/** Speech is whatever is loud. */
const detector = onnx({
  inputs: [
    ['input', FLOAT, [1, 'n']],
    ['state', FLOAT, [2, 1, 128]],
    ['sr', INT64, []],
  ],
  outputs: [
    ['output', FLOAT, [1, 1]],
    ['stateN', FLOAT, [2, 1, 128]],
  ],
  constants: [['threshold', [1], [0.05]]],
  nodes: [
    ['Abs', ['input'], ['loudness']],
    ['ReduceMean', ['loudness'], ['mean'], { axes: [1], keepdims: 1 }],
    ['Greater', ['mean', 'threshold'], ['isLoud']],
    ['Cast', ['isLoud'], ['output'], { to: FLOAT }],
    ['Identity', ['state'], ['stateN']],
  ],
});
/** Every piece of speech is one word: after a token, all others are less likely than none. */
const encoder = onnx({
  inputs: [
    ['x', FLOAT, ['N', 'T', 80]],
    ['x_lens', INT64, ['N']],
  ],
  outputs: [
    ['encoder_out', FLOAT, ['N', 'T', 1]],
    ['encoder_out_lens', INT64, ['N']],
  ],
  nodes: [
    ['ReduceMean', ['x'], ['encoder_out'], { axes: [2], keepdims: 1 }],
    ['Identity', ['x_lens'], ['encoder_out_lens']],
  ],
  about: { model_type: 'zipformer2' },
});
const decoder = onnx({
  inputs: [['y', INT64, ['N', 2]]],
  outputs: [['decoder_out', FLOAT, ['N', 1]]],
  nodes: [
    ['Cast', ['y'], ['tokens'], { to: FLOAT }],
    ['ReduceMax', ['tokens'], ['decoder_out'], { axes: [1], keepdims: 1 }],
  ],
  about: { vocab_size: '3', context_size: '2' },
});
const joiner = onnx({
  inputs: [
    ['encoder_out', FLOAT, ['N', 1]],
    ['decoder_out', FLOAT, ['N', 1]],
  ],
  outputs: [['logit', FLOAT, ['N', 3]]],
  constants: [
    ['weight', [1, 3], [0, -2, 0]],
    ['bias', [3], [0, 1, -9]],
  ],
  nodes: [
    ['MatMul', ['decoder_out', 'weight'], ['product']],
    ['Add', ['product', 'bias'], ['logit']],
  ],
});

/** A speech model of a few hundred bytes, which the real runtime takes: it hears "CHÀO" in every loud passage. */
export function makeSpeechModel(folder: string): SpeechModel {
  const files = Object.entries({
    'encoder.int8.onnx': encoder,
    'decoder.onnx': decoder,
    'joiner.int8.onnx': joiner,
    'tokens.txt': Buffer.from('<blk> 0\n▁CHÀO 1\n<unk> 2\n'),
    'silero_vad.onnx': detector,
  });
  mkdirSync(folder, { recursive: true });
  for (const [name, content] of files) writeFileSync(join(folder, name), content);
  return {
    dir: 'orvik-stt',
    baseUrl: '',
    files: files.map(([name, content]) => ({
      name,
      size: content.length,
      sha256: createHash('sha256').update(content).digest('hex'),
    })),
  };
}
