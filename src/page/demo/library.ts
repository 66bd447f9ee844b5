/** The demo's document library. It lasts as long as the page, and reads nothing of the computer. */
import type { FmFailure, FmFile, FmMeta, FmRefusal, FmResult } from '../../shared/bridge/library.ts';
import { formatOf } from '../../shared/file-formats.ts';
import { BAD_NAME, splitExtension } from '../../shared/file-name.ts';
import { DAY_MS, MIB } from '../../shared/units.ts';
import { t } from '../ui/texts.ts';
import type { Answers, Emit } from './answers.ts';
import { createConverter } from './library-converter.ts';
import {
  fileIn,
  markKey,
  ROOTS,
  sampleFiles,
  sampleMarks,
  sampleRecent,
  sampleTemplates,
  sampleVersions,
  TEMPLATES_FOLDER,
} from './library-sample.ts';

const content = () => import('./library-content.ts');

const refused = (error: FmRefusal): FmFailure => ({ ok: false, error });
/** Only a real computer has this; the user hears so. */
const notHere = (): FmFailure => ({ ok: false, error: 'failed', message: t('app.notInDemo') });

const CACHED = 400;
const MOST_TAGS = 10;
const LONGEST_TAG = 30;

export function libraryAnswers(
  emit: Emit,
): Omit<Answers['fm'], 'recv' | 'share' | 'remote' | 'index' | 'ai'> {
  const opened = Date.now();
  const roots = structuredClone(ROOTS);
  /** By their paths. A record is replaced, never changed. */
  const files = new Map(sampleFiles(opened).map(file => [file.path, file]));
  const sample = [...files.values()];
  let recent = sampleRecent(sample, opened);
  const meta = sampleMarks(sample);
  const templates = sampleTemplates(opened);
  /** What was made or written here, by the ids of the files. */
  const made = new Map<string, Uint8Array>();
  const written = new Map<string, string>();
  let nextId = 1;
  const newId = () => `made-${nextId++}`;

  const listed = () => {
    const enabled = new Set(roots.filter(root => root.enabled).map(({ id }) => id));
    return [...files.values()].filter(({ rootId }) => enabled.has(rootId));
  };

  /** A new document under the first free name. */
  function create(rootId: string, dir: string, name: string, bytes: Uint8Array): FmFile {
    const root = roots.find(({ id }) => id === rootId)!;
    const { base, extension } = splitExtension(name);
    let path = `${dir}\\${name}`;
    for (let n = 2; files.has(path); n++) path = `${dir}\\${base} (${n})${extension}`;
    const file = fileIn(root, path.slice(root.path.length + 1), {
      id: newId(),
      size: bytes.length,
      mtimeMs: Date.now(),
    });
    files.set(path, file);
    made.set(file.id, bytes);
    return file;
  }
  const createBeside = (path: string, suffix: string, ext: string, bytes: Uint8Array) => {
    const source = files.get(path);
    return (
      source &&
      create(source.rootId, source.dir, `${splitExtension(source.name).base}${suffix}.${ext}`, bytes)
    );
  };

  function write(path: string, text: string): FmResult<{ mtimeMs: number }> {
    const file = files.get(path);
    if (!file) return refused('notFound');
    const mtimeMs = Date.now();
    written.set(file.id, text);
    files.set(path, { ...file, mtimeMs });
    return { ok: true, mtimeMs };
  }

  const marked = () => ({ ok: true as const, meta });
  function setTags(path: string, tags: readonly string[]) {
    const known = new Map<string, string>();
    for (const tag of tags) {
      const text = tag.trim().slice(0, LONGEST_TAG);
      if (text && !known.has(text.toLowerCase())) known.set(text.toLowerCase(), text);
    }
    meta.tags[markKey(path)] = [...known.values()].slice(0, MOST_TAGS);
    if (!known.size) delete meta.tags[markKey(path)];
  }
  const inCollection = (id: string, change: (collection: FmMeta['collections'][number]) => void) => {
    const collection = meta.collections.find(collection => collection.id === id);
    if (!collection) return refused('notFound');
    change(collection);
    return marked();
  };

  return {
    getRoots: () => roots,
    findAbsentRoots: () => [],
    addRoot: notHere,
    removeRoot: () => roots,
    setRootEnabled(id, enabled) {
      for (const root of roots) if (root.id === id) root.enabled = enabled;
      return roots;
    },
    scan: () => ({ files: listed(), scannedAt: opened, truncated: false }),
    getCached() {
      const first = new Set([...files.keys()].slice(0, CACHED));
      const cached = listed().filter(({ path }) => first.has(path));
      return { files: cached, scannedAt: opened - DAY_MS, truncated: false, cached: true };
    },
    findDuplicates() {
      const groups = [
        [3, 43],
        [8, 88, 128],
      ].map(group => group.map(i => sample[i]!));
      return { groups, reclaimable: 4.2 * MIB };
    },

    async readText(path) {
      const file = files.get(path);
      if (!file) return refused('notFound');
      return { ok: true, text: written.get(file.id) ?? (await content()).TEXT, mtimeMs: file.mtimeMs };
    },
    async readBinary(path) {
      const file = files.get(path);
      if (!file) return refused('notFound');
      const data = made.get(file.id) ?? (await (await content()).sampleOf(file.ext));
      return data ? { ok: true, data, mtimeMs: file.mtimeMs } : notHere();
    },
    writeText: write,
    writeBinary: notHere,
    async readDocText(path) {
      const file = files.get(path);
      return file ? { ok: true, ...(await content()).OLD_WORD, mtimeMs: file.mtimeMs } : refused('notFound');
    },
    async createDocx(path, items) {
      const texts = items.map(item => (typeof item === 'string' ? item : item.text));
      const file = createBeside(path, ' (demo)', 'docx', await (await content()).buildDocx(texts));
      return file ? { ok: true, file } : refused('notFound');
    },

    trash(paths) {
      for (const path of paths) files.delete(path);
      return { ok: true, done: paths, failed: [] };
    },
    rename(path, name) {
      const file = files.get(path);
      if (!file) return refused('notFound');
      const renamed = { ...file, name, path: `${file.dir}\\${name}` };
      if (files.has(renamed.path)) return refused('exists');
      files.delete(path);
      files.set(renamed.path, renamed);
      return { ok: true, file: renamed };
    },
    open: notHere,
    reveal: notHere,
    stat(path) {
      const file = files.get(path);
      return file ? { ok: true, size: file.size, mtimeMs: file.mtimeMs } : refused('notFound');
    },
    isReadOnly: () => false,
    locate: path => files.get(path) ?? null,
    originalOf: () => null,

    listVersions(path) {
      const file = files.get(path);
      if (!file) return refused('notFound');
      const { size, mtimeMs } = file;
      return { ok: true, versions: sampleVersions(file, opened), current: { size, mtimeMs } };
    },
    async readVersion(path, id) {
      const file = files.get(path);
      const version = file && sampleVersions(file, opened).find(version => version.id === id);
      if (!version) return refused('notFound');
      if (formatOf(file.ext)?.written !== 'text') return notHere();
      const { ts, size } = version;
      return { ok: true, kind: 'text', text: (await content()).OLD_TEXT, ts, size };
    },
    restoreVersion: async path => write(path, (await content()).OLD_TEXT),

    getRecent: () => recent,
    touchRecent(path, kind) {
      recent = [{ path, ts: Date.now(), kind }, ...recent.filter(entry => entry.path !== path)];
      return { ok: true, recent };
    },
    getMeta: () => meta,
    setStar(paths, on) {
      const keys = [paths].flat().map(markKey);
      meta.stars = meta.stars.filter(key => !keys.includes(key));
      if (on) meta.stars.push(...keys);
      return marked();
    },
    addTags(paths, tags) {
      for (const path of paths) setTags(path, [...(meta.tags[markKey(path)] ?? []), ...tags]);
      return marked();
    },
    setTags(path, tags) {
      setTags(path, tags);
      return marked();
    },
    collCreate(text) {
      const name = text.trim();
      if (!name) return refused('invalid');
      if (meta.collections.some(known => known.name.toLowerCase() === name.toLowerCase()))
        return refused('exists');
      const id = newId();
      meta.collections.push({ id, name, paths: [] });
      return { ...marked(), id };
    },
    collRename: (id, name) =>
      inCollection(id, collection => {
        collection.name = name.trim();
      }),
    collRemove(id) {
      meta.collections = meta.collections.filter(collection => collection.id !== id);
      return marked();
    },
    collAdd: (id, paths) =>
      inCollection(id, collection => {
        collection.paths = [...new Set([...collection.paths, ...paths.map(markKey)])];
      }),
    collDrop: (id, paths) =>
      inCollection(id, collection => {
        const dropped = new Set(paths.map(markKey));
        collection.paths = collection.paths.filter(key => !dropped.has(key));
      }),

    tplList: () => ({ ok: true, dir: TEMPLATES_FOLDER, templates }),
    async tplRead(id) {
      const template = templates.find(template => template.id === id);
      if (!template) return refused('denied');
      const { name, ext } = template;
      return { ok: true, data: await (await content()).buildTemplate(id), name, ext };
    },
    tplReveal: () => true,
    tplCreate(rootId, name, data, ext) {
      const root = roots.find(({ id, enabled }) => id === rootId && enabled);
      if (!root) return refused('denied');
      const stem = name.trim().replace(new RegExp(`\\.${ext}$`, 'i'), '');
      if (!stem || BAD_NAME.test(stem)) return refused('invalid');
      return { ok: true, file: create(root.id, root.path, `${stem}.${ext}`, data) };
    },

    convert: createConverter({
      onProgress: emit.fm.convert.onProgress,
      mtimeMs: opened,
      async content(target) {
        const { buildDocx, readPayroll, CONVERTED } = await content();
        return target === 'xlsx' ? readPayroll('xlsx') : buildDocx(CONVERTED);
      },
      create: (path, target, bytes) => createBeside(path, ' (đã chuyển)', target, bytes),
    }),
  };
}
