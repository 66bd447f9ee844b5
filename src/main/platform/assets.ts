import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { extname, join, normalize, sep } from 'node:path';
import type { Readable } from 'node:stream';
import { isMediaPart, type MediaFile, type WindowOptions } from './types.ts';

/** An answer of the page's own address, the same on every host. */
export interface Answer {
  status: number;
  headers: Record<string, string>;
  body: Buffer | string | Readable;
}

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.wav': 'audio/wav',
  '.wasm': 'application/wasm',
};

const PAGE_POLICY = [
  "default-src 'none'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data: blob:",
  "media-src 'self' data: blob:",
  "connect-src 'self' data: blob:",
  "worker-src 'self' blob:",
  "frame-src 'self' blob: data:",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'self'",
].join('; ');
/** A file that a colleague sent may be a web page or a drawing with scripts; opened by itself it may do nothing. */
const MEDIA_POLICY = "default-src 'none'; style-src 'unsafe-inline'; sandbox";

const COMMON = {
  'X-Content-Type-Options': 'nosniff',
  'Referrer-Policy': 'no-referrer',
  'Cross-Origin-Resource-Policy': 'same-origin',
  'Cache-Control': 'no-cache',
};

export const refusal = (status: number): Answer => ({ status, headers: COMMON, body: '' });

/** Something of the page itself; the name tells its type. */
export function asset(name: string, body: Buffer | string): Answer {
  const type = TYPES[extname(name)] ?? 'application/octet-stream';
  const policy = extname(name) === '.html' && { 'Content-Security-Policy': PAGE_POLICY };
  return { status: 200, headers: { ...COMMON, 'Content-Type': type, ...policy }, body };
}

/** A file of the page's folder, by the path of its address. */
export async function readAsset(root: string, path: string): Promise<Answer> {
  try {
    const file = normalize(join(root, decodeURIComponent(path === '/' ? '/index.html' : path)));
    if (file.startsWith(normalize(root + sep)) && !file.includes('\0'))
      return asset(file, await readFile(file));
  } catch {
    // A malformed address names no file either.
  }
  return refusal(404);
}

/** The user's own file behind a path such as "thumb/m-17", with the part that the page asks for. */
export async function readMedia(
  media: WindowOptions['media'],
  path: string,
  range: string | null | undefined,
): Promise<Answer> {
  const [part, id, more] = path.split('/');
  if (!isMediaPart(part) || !id || more !== undefined) return refusal(404);
  try {
    const file = await media(decodeURIComponent(id), part);
    return file ? await stream(file, range) : refusal(404);
  } catch {
    return refusal(404); // the user moved or deleted the file
  }
}

async function stream(file: MediaFile, range: string | null | undefined): Promise<Answer> {
  const found = await stat(file.path);
  if (!found.isFile()) return refusal(404);
  const { size } = found;
  const headers = {
    ...COMMON,
    'Content-Type': file.type,
    'Content-Security-Policy': MEDIA_POLICY,
    'Accept-Ranges': 'bytes',
  };
  const asked = /^bytes=(\d*)-(\d*)$/.exec(range ?? '');
  if (!asked || asked[0] === 'bytes=-')
    return {
      status: 200,
      headers: { ...headers, 'Content-Length': `${size}` },
      body: createReadStream(file.path),
    };

  const [, from, to] = asked;
  const start = from ? Number(from) : Math.max(0, size - Number(to)); // "-500" asks for the last 500 bytes
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  if (start > end)
    return { status: 416, headers: { ...headers, 'Content-Range': `bytes */${size}` }, body: '' };
  return {
    status: 206,
    headers: {
      ...headers,
      'Content-Range': `bytes ${start}-${end}/${size}`,
      'Content-Length': `${end - start + 1}`,
    },
    body: createReadStream(file.path, { start, end }),
  };
}
