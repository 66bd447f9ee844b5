import { LIM } from './limits.ts';
import { makeCtl } from './pace.ts';
import type { Pkg } from './package.ts';

const IMG_MIME = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['jpe', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['bmp', 'image/bmp'],
  ['webp', 'image/webp'],
  ['svg', 'image/svg+xml'],
  ['ico', 'image/x-icon'],
]);

/**
 * A picture of the package as an address that holds it; null when it can't be shown or would be too much. Windows
 * metafiles have no size in pixels of their own, so they are drawn for the one that is given.
 */
export async function pictureSource(
  pkg: Pkg,
  path: string,
  { width, height }: { width: number; height: number },
): Promise<string | null> {
  const ending = path.split('.').at(-1)!.toLowerCase();
  const type = IMG_MIME.get(ending);
  const isMetafile = ending === 'emf' || ending === 'wmf';
  const entry = pkg.zip.entry(path);
  if (!entry || !(type || isMetafile) || pkg.mediaUsed + entry.size > LIM.mediaTotal) return null;
  // An empty frame shows where a damaged picture is, or one that is too large.
  const bytes = await pkg.zip.bytes(entry, LIM.media).catch(() => null);
  if (!bytes) return null;
  pkg.mediaUsed += bytes.length;
  if (type) return `data:${type};base64,${await base64(bytes)}`;
  const drawn = await pictureOf(bytes, width, height).catch(() => null);
  return drawn && `data:${drawn.type};base64,${await base64(new Uint8Array(await drawn.arrayBuffer()))}`;
}

/** Few workbooks have one, so what draws it is only loaded then. */
async function pictureOf(metafile: Uint8Array, width: number, height: number): Promise<Blob | null> {
  const { drawMetafile } = await import('../../viewer/metafile/metafile.ts');
  return drawMetafile(metafile, width, height);
}

/** Divisible by three, so that the pieces join without padding. */
const SLICE = 24_576;

async function base64(bytes: Uint8Array): Promise<string> {
  const tick = makeCtl();
  let text = '';
  for (let at = 0; at < bytes.length; at += SLICE) {
    text += btoa(String.fromCharCode(...bytes.subarray(at, at + SLICE)));
    await tick();
  }
  return text;
}
