/** Writes model files of a few hundred kilobytes that the real runtime loads, and whose answers are known. */
import { writeFileSync } from 'node:fs';

type Value = string | number | boolean | string[] | { floats: number[] } | { ints: number[] };
interface Tensor {
  name: string;
  /** The length of a row comes first. */
  shape: number[];
  at?: (index: number) => number;
}

const TYPES = { uint32: 4, int32: 5, float32: 6, bool: 7, string: 8, array: 9 };
const ALIGNMENT = 32;

function writeGguf(path: string, values: Record<string, Value>, tensors: Tensor[]) {
  const pieces: Buffer[] = [];
  const number = (size: number, write: (target: Buffer) => void) => {
    const target = Buffer.alloc(size);
    write(target);
    pieces.push(target);
  };
  const uint32 = (value: number) => number(4, target => target.writeUInt32LE(value));
  const int32 = (value: number) => number(4, target => target.writeInt32LE(value));
  const float32 = (value: number) => number(4, target => target.writeFloatLE(value));
  const uint64 = (value: number) => number(8, target => target.writeBigUInt64LE(BigInt(value)));
  const text = (value: string) => {
    const bytes = Buffer.from(value);
    uint64(bytes.length);
    pieces.push(bytes);
  };
  const list = <T>(type: number, items: T[], write: (item: T) => void) => {
    uint32(TYPES.array);
    uint32(type);
    uint64(items.length);
    items.forEach(write);
  };

  pieces.push(Buffer.from('GGUF'));
  uint32(3);
  uint64(tensors.length);
  uint64(Object.keys(values).length);
  for (const [key, value] of Object.entries(values)) {
    text(key);
    if (typeof value === 'string') {
      uint32(TYPES.string);
      text(value);
    } else if (typeof value === 'boolean') {
      uint32(TYPES.bool);
      pieces.push(Buffer.from([Number(value)]));
    } else if (typeof value === 'number') {
      uint32(Number.isInteger(value) ? TYPES.uint32 : TYPES.float32);
      if (Number.isInteger(value)) uint32(value);
      else float32(value);
    } else if (Array.isArray(value)) list(TYPES.string, value, text);
    else if ('floats' in value) list(TYPES.float32, value.floats, float32);
    else list(TYPES.int32, value.ints, int32);
  }

  const sizeOf = ({ shape }: Tensor) => shape.reduce((product, length) => product * length, 1);
  const aligned = (length: number) => Math.ceil(length / ALIGNMENT) * ALIGNMENT;
  let offset = 0;
  for (const tensor of tensors) {
    text(tensor.name);
    uint32(tensor.shape.length);
    tensor.shape.forEach(uint64);
    uint32(0); // 32-bit floats
    uint64(offset);
    offset += aligned(sizeOf(tensor) * 4);
  }
  const head = Buffer.concat(pieces);
  const body = tensors.map(tensor => {
    const data = Buffer.alloc(aligned(sizeOf(tensor) * 4));
    const { at } = tensor;
    if (at) for (let index = 0; index < sizeOf(tensor); index++) data.writeFloatLE(at(index), index * 4);
    return data;
  });
  writeFileSync(path, Buffer.concat([head, Buffer.alloc(aligned(head.length) - head.length), ...body]));
}

const one = () => 1;
const CHAT_TEMPLATE =
  "{% for message in messages %}{{'<|im_start|>' + message['role'] + '\\n' + message['content'] + '<|im_end|>' + '\\n'}}{% endfor %}{% if add_generation_prompt %}{{ '<|im_start|>assistant\\n' }}{% endif %}";

/** A writing model that answers everything with `answer`, whose characters must all differ. */
export function writeTalker(path: string, answer: string) {
  const bytes = Array.from(
    { length: 256 },
    (_, byte) => `<0x${byte.toString(16).toUpperCase().padStart(2, '0')}>`,
  );
  const letters = [...answer].map(letter => (letter === ' ' ? '▁' : letter));
  const special = ['<unk>', '<s>', '</s>', '<|im_start|>', '<|im_end|>'];
  const tokens = [...special, ...bytes, ...letters];
  const first = special.length + bytes.length;
  const end = special.indexOf('<|im_end|>');
  const size = Math.ceil(tokens.length / 32) * 32;
  // Each token stands alone in its own dimension, so what follows it can be looked up.
  const next = (token: number) => (token < first ? first : token < tokens.length - 1 ? token + 1 : end);
  const followers = new Map<number, Set<number>>();
  tokens.forEach((_, token) => {
    const follower = next(token);
    followers.set(follower, (followers.get(follower) ?? new Set()).add(token));
  });
  const norm = (name: string): Tensor => ({ name, shape: [size], at: one });
  const square = (name: string): Tensor => ({ name, shape: [size, size] });
  writeGguf(
    path,
    {
      'general.architecture': 'llama',
      'general.name': 'talker',
      'llama.context_length': 8192,
      'llama.embedding_length': size,
      'llama.block_count': 1,
      'llama.feed_forward_length': size,
      'llama.attention.head_count': 1,
      'llama.attention.head_count_kv': 1,
      'llama.attention.layer_norm_rms_epsilon': 0.00001,
      'llama.rope.dimension_count': size,
      'tokenizer.ggml.model': 'llama',
      'tokenizer.ggml.tokens': tokens,
      'tokenizer.ggml.scores': { floats: tokens.map(() => 0) },
      'tokenizer.ggml.token_type': {
        ints: tokens.map((_, token) =>
          token === 0 ? 2 : token < special.length ? 3 : token < first ? 6 : 1,
        ),
      },
      'tokenizer.ggml.bos_token_id': 1,
      'tokenizer.ggml.eos_token_id': end,
      'tokenizer.ggml.unknown_token_id': 0,
      'tokenizer.ggml.add_bos_token': true,
      'tokenizer.chat_template': CHAT_TEMPLATE,
    },
    [
      {
        name: 'token_embd.weight',
        shape: [size, tokens.length],
        at: index => Number(index % size === Math.floor(index / size)),
      },
      norm('output_norm.weight'),
      {
        name: 'output.weight',
        shape: [size, tokens.length],
        at: index => Number(followers.get(Math.floor(index / size))?.has(index % size) ?? false),
      },
      norm('blk.0.attn_norm.weight'),
      ...['attn_q', 'attn_k', 'attn_v', 'attn_output', 'ffn_gate', 'ffn_up', 'ffn_down'].map(name =>
        square(`blk.0.${name}.weight`),
      ),
      norm('blk.0.ffn_norm.weight'),
    ],
  );
}

/** Of the letters that `writeEmbedder` knows; a text's vector tells how much of it each one makes up. */
const LETTERS = [...'abcdefghijklmnopqrstuvwxyz'];

/** A model for searching by meaning, of the kind that has to see a whole text at once. */
export function writeEmbedder(path: string) {
  const special = ['[PAD]', '[UNK]', '[CLS]', '[SEP]'];
  const tokens = [...special, ...LETTERS.map(letter => `▁${letter}`)];
  const size = 32;
  const ones = (name: string): Tensor => ({ name, shape: [size], at: () => 1 });
  const zeros = (name: string, ...shape: number[]): Tensor => ({
    name,
    shape: shape.length ? shape : [size],
  });
  const layer = (name: string) => `blk.0.${name}`;
  writeGguf(
    path,
    {
      'general.architecture': 'bert',
      'bert.context_length': 2048,
      'bert.embedding_length': size,
      'bert.block_count': 1,
      'bert.feed_forward_length': size,
      'bert.attention.head_count': 1,
      'bert.attention.layer_norm_epsilon': 0.00001,
      'bert.attention.causal': false,
      'bert.pooling_type': 1,
      'tokenizer.ggml.model': 'bert',
      'tokenizer.ggml.token_type_count': 2,
      'tokenizer.ggml.tokens': tokens,
      'tokenizer.ggml.scores': { floats: tokens.map(() => 0) },
      'tokenizer.ggml.token_type': { ints: tokens.map((_, token) => (token < special.length ? 3 : 1)) },
      'tokenizer.ggml.padding_token_id': 0,
      'tokenizer.ggml.unknown_token_id': 1,
      'tokenizer.ggml.cls_token_id': 2,
      'tokenizer.ggml.bos_token_id': 2,
      'tokenizer.ggml.seperator_token_id': 3,
      'tokenizer.ggml.eos_token_id': 3,
    },
    [
      {
        name: 'token_embd.weight',
        shape: [size, tokens.length],
        at: index => Number(index % size === Math.floor(index / size) - special.length),
      },
      zeros('token_types.weight', size, 2),
      zeros('position_embd.weight', size, 2048),
      ones('token_embd_norm.weight'),
      zeros('token_embd_norm.bias'),
      ...['attn_q', 'attn_k', 'attn_v', 'attn_output', 'ffn_up', 'ffn_down'].flatMap(name => [
        zeros(layer(`${name}.weight`), size, size),
        zeros(layer(`${name}.bias`)),
      ]),
      ...['attn_output_norm', 'layer_output_norm'].flatMap(name => [
        ones(layer(`${name}.weight`)),
        zeros(layer(`${name}.bias`)),
      ]),
    ],
  );
}
