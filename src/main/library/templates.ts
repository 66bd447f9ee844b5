/** The templates folder: ordinary documents of the user's, from which the page makes new ones. */
import { lstat, mkdir, opendir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { FmFile, FmResult, FmRoot, FmTemplate } from '../../shared/bridge/library.ts';
import { BAD_NAME, splitExtension } from '../../shared/file-name.ts';
import { isZip } from '../../shared/office/zip.ts';
import { MIB } from '../../shared/units.ts';
import { replaceFile } from '../disk/replace-file.ts';
import { answer, Refusal } from './answer.ts';
import type { FmDeps } from './deps.ts';
import { folderOf } from './file-operations.ts';
import { createFirstFree, type NewFiles } from './new-files.ts';
import { readChecked } from './open.ts';
import { extOf, isGoodName, isHiddenName, realNative } from './paths.ts';
import { createStateFile } from './state-file.ts';

/** Each type with the part that makes a package one of it. */
const TPL_EXTS = new Map([
  ['docx', 'word/document.xml'],
  ['xlsx', 'xl/workbook.xml'],
]);
const MAX_TPL = 30 * MIB;
const MAX_SEED = 16_384;
const MAX_TPL_LIST = 200;
const MAX_ID = 255;
const MAX_STEM = 200;

const isTplName = (name: string) => !isHiddenName(name) && TPL_EXTS.has(extOf(name));

export function createTemplates(
  deps: Pick<
    FmDeps,
    'dataDir' | 'builtinRoots' | 'locale' | 'templateDefaults' | 'templateDirName' | 'showItem'
  > & {
    getRoots: () => Promise<FmRoot[]>;
    newFiles: NewFiles;
  },
) {
  const stateFile = createStateFile(join(deps.dataDir, 'fm-tpl.json'));

  /** Looked at once in each run. */
  let isRenewed = false;

  function language(): string {
    try {
      return deps.locale?.() || 'en';
    } catch {
      return 'en';
    }
  }
  function defaultFolder(): string {
    const documents = deps.builtinRoots().find(({ id }) => id === 'documents');
    const name = deps.templateDirName?.(language()) ?? 'Document templates';
    return join(documents?.path ?? deps.dataDir, 'Talvero', name);
  }

  /** The folder, which the first use makes and fills. From then on it is the user's, whatever they do with it. */
  async function tplEnsure(): Promise<string> {
    const stored = await stateFile.read();
    const known = typeof stored.dir === 'string' && stored.dir ? stored.dir : undefined;
    const folder = known ?? defaultFolder();
    await mkdir(folder, { recursive: true });
    const dir = await realNative(folder);
    if (stored.seeded !== true) await seed(dir);
    else if (!isRenewed) {
      isRenewed = true;
      await renew(dir).catch(() => {}); // it's gone, or the next start tries again
    }
    if (stored.seeded !== true || dir !== known)
      await stateFile.change(() => ({ version: 1, dir, seeded: true })).catch(() => {}); // the next call decides anew
    return dir;
  }

  /** Templates of the user's own get no company. Seeds alone are what an interrupted start has left. */
  async function seed(dir: string): Promise<void> {
    const seeds = await deps.templateDefaults(language());
    const own = new Set(seeds.map(({ name }) => name));
    const entries = await readdir(dir, { withFileTypes: true });
    if (entries.some(entry => !entry.isDirectory() && isTplName(entry.name) && !own.has(entry.name))) return;
    for (const { name, data } of seeds) await createFirstFree([join(dir, name)], data);
  }

  /** Nobody who has left a template as it was wants to keep its faults. */
  async function renew(dir: string): Promise<void> {
    for (const { name, data, replaces } of await deps.templateDefaults(language())) {
      if (!replaces) continue;
      const path = join(dir, name);
      const { bytes } = await readChecked({ real: path }, MAX_SEED);
      if (replaces(bytes)) await replaceFile(path, [Buffer.from(data)]);
    }
  }

  return {
    tplList: (): Promise<FmResult<{ dir: string; templates: FmTemplate[] }>> =>
      answer(async () => {
        const dir = await tplEnsure();
        const templates: FmTemplate[] = [];
        for await (const entry of await opendir(dir)) {
          if (!isTplName(entry.name)) continue;
          const stats = await lstat(join(dir, entry.name)).catch(() => null);
          if (!stats?.isFile() || stats.size > MAX_TPL) continue;
          const { base: name } = splitExtension(entry.name);
          const { size, mtimeMs } = stats;
          templates.push({ id: entry.name, name, ext: extOf(entry.name), size, mtimeMs });
          if (templates.length >= MAX_TPL_LIST) break;
        }
        return { dir, templates: templates.sort((a, b) => a.name.localeCompare(b.name)) };
      }),

    tplRead: (id: unknown): Promise<FmResult<{ data: Uint8Array; name: string; ext: string }>> =>
      answer(async () => {
        const isId = typeof id === 'string' && id.length <= MAX_ID && !BAD_NAME.test(id) && isTplName(id);
        if (!isId) throw new Refusal('denied');
        const { bytes } = await readChecked({ real: join(await tplEnsure(), id) }, MAX_TPL);
        return { data: bytes, name: splitExtension(id).base, ext: extOf(id) };
      }),

    async tplReveal(): Promise<boolean> {
      try {
        deps.showItem(await tplEnsure());
        return true;
      } catch {
        return false;
      }
    },

    /** Saves what the page has made of a template as a new document in a root. */
    tplCreate: (
      rootId: unknown,
      name: unknown,
      data: unknown,
      ext: unknown,
    ): Promise<FmResult<{ file: FmFile }>> =>
      answer(async () => {
        if (typeof rootId !== 'string' || typeof name !== 'string' || typeof ext !== 'string')
          throw new Refusal('invalid');
        const mainPart = TPL_EXTS.get(ext);
        if (!mainPart || !(data instanceof Uint8Array)) throw new Refusal('invalid');
        if (data.length > MAX_TPL) throw new Refusal('tooBig');
        const bytes = Buffer.from(data.buffer, data.byteOffset, data.length);
        if (bytes.length < 30 || !isZip(bytes) || !bytes.includes(mainPart)) throw new Refusal('invalid');
        const stem = checkStem(name, ext);
        const folder = await folderOf(await deps.getRoots(), rootId);
        return { file: await deps.newFiles.create(folder, rootId, { stem, ext, content: bytes }) };
      }),
  };
}

/** The wanted name without the extension, which is always the template's. */
function checkStem(name: string, ext: string): string {
  let stem = name.normalize('NFC').trim();
  if (stem.toLowerCase().endsWith(`.${ext}`)) stem = stem.slice(0, -ext.length - 1);
  stem = stem.replace(/[. ]+$/, '').trim();
  if (!isGoodName(stem, MAX_STEM)) throw new Refusal('invalid');
  return stem;
}
