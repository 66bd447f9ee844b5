import type { FmFile } from '../../../shared/bridge/library.ts';
import { fold, foldCommon, foldName } from '../../../shared/fold.ts';
import { keptAt } from '../../../shared/maps.ts';
import { folderName } from '../facts.ts';
import { library, pathKey } from '../library.ts';
import { chatsOf } from '../origin.ts';

/** What is made of a folder's path serves every document in it. */
function byFolder(
  make: (text: string) => string,
  ofFolder: (file: FmFile) => string = ({ dir }) => make(dir),
): (file: FmFile) => string {
  const folders = new Map<string, string>();
  return file => {
    const { path, dir } = file;
    return keptAt(folders, dir, () => ofFolder(file)) + make(path.slice(dir.length));
  };
}
const keyOf = byFolder(pathKey);
/**
 * The user's own name is in the path of most: only the names of the library's folders are searched, and what is below.
 * "Documents" and "Downloads" are in nearly every one of these, too, while "Tài liệu" is found by each of its words.
 */
const textOf = byFolder(foldName, ({ dir, rootId }) => {
  const root = library.roots.find(({ id }) => id === rootId)?.path ?? '';
  const isBelow = pathKey(dir).startsWith(pathKey(root));
  const names = isBelow ? dir.slice(root.length - folderName(root).length) : dir;
  const common = library.roots.filter(({ builtin }) => builtin).map(({ path }) => fold(folderName(path)));
  return fold(names).replace(/[^\\/]+/g, name =>
    common.includes(name) && !name.includes(' ') ? foldCommon(name) : name,
  );
});

/** A document in the list, with what is made of it once and only when it's needed. */
export class Entry {
  #key?: string;
  #text?: string;

  constructor(
    public file: FmFile,
    /** Its place among all documents, for those that are equal. */
    readonly at: number,
  ) {}

  /** Under which its marks are kept. */
  get key(): string {
    this.#key ??= keyOf(this.file);
    return this.#key;
  }

  /** What a search looks at. The path ends with the name. */
  get text(): string {
    if (this.#text === undefined) {
      const { source } = this.file;
      const names = source ? [source.peerName, ...chatsOf(source).map(({ chatName }) => chatName)] : [];
      this.#text = textOf(this.file) + fold(` ${names.join(' ')}`);
    }
    return this.#text;
  }
}
