import type { FmFile } from '../../../shared/bridge/library.ts';
import { pathKey } from '../library.ts';

/** Letters without their marks, so that "bao cao" finds "Báo cáo". */
export const fold = (text: string): string =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]+/g, '')
    .replaceAll('đ', 'd');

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
    this.#key ??= pathKey(this.file.path);
    return this.#key;
  }

  /** What a search looks at. The path ends with the name. */
  get text(): string {
    const { path, source } = this.file;
    this.#text ??= fold(source ? `${path} ${source.peerName} ${source.chatName}` : path);
    return this.#text;
  }
}
