/** The document library: the office documents in the user's own folders. On the page it is the group `fm`. */
import type { FileCategory } from '../file-formats.ts';
import { op, stream } from './entry.ts';

export interface FmRoot {
  id: string;
  path: string;
  /** A text key for a built-in root, else the folder's name. */
  label: string;
  builtin: boolean;
  enabled: boolean;
}

/** The chat that a document came from or went to. */
export interface FmSource {
  peerId: string;
  peerName: string;
  chatId: string;
  chatName: string;
  ts: number;
  /** When the file was fetched or put there, which may be long after its message. */
  fetchedTs?: number;
  direction: 'in' | 'out';
  msgId: string;
  /** The user's own copy of what the chat has brought. */
  isKept?: true;
  /** Its message was taken back since. */
  isRecalled?: true;
  /** The other chats that an own file went to, or all that a received one was passed on to, also if only back. */
  others?: Pick<FmSource, 'chatId' | 'chatName' | 'msgId'>[];
}

export interface FmFile {
  id: string;
  path: string;
  name: string;
  ext: string;
  size: number;
  mtimeMs: number;
  cat: FileCategory;
  rootId: string;
  dir: string;
  source?: FmSource;
}

export interface FmScan {
  files: FmFile[];
  scannedAt: number;
  /** There were more documents than the list takes. */
  truncated: boolean;
  cached?: true;
}

/** A document, or a folder with all in it, has another path. */
export interface FmMove {
  from: string;
  to: string;
}

export interface FmChange {
  upserted: FmFile[];
  removed: string[];
  /** As far as it is sure which of the removed is which of the upserted now. */
  moved?: readonly FmMove[];
  /** Too much has changed to tell: ask for the list again. */
  full?: true;
  reason: 'watch' | 'rescan' | 'sources';
}

export interface FmDuplicates {
  groups: FmFile[][];
  reclaimable: number;
  /** Those on other computers weren't looked for. */
  isPartial?: true;
}

export interface FmVersion {
  id: string;
  ts: number;
  size: number;
  legacy?: true;
}

export interface FmRecent {
  path: string;
  ts: number;
  kind: 'open' | 'edit';
}

export interface FmCollection {
  id: string;
  name: string;
  paths: string[];
}
/** So many documents are starred or tagged with one call, and put into a collection or taken out of it with one. */
export const MARKED_AT_ONCE = 5_000;
export const COLLECTED_AT_ONCE = 500;
export const MAX_TAG_LENGTH = 30;
export interface FmMeta {
  stars: string[];
  tags: Record<string, string[]>;
  collections: FmCollection[];
}

export interface FmTemplate {
  id: string;
  name: string;
  ext: string;
  size: number;
  mtimeMs: number;
}

/** More paragraphs of an old Word file are neither read nor written. */
export const MAX_PARAS = 100_000;
/** Lines of a header or footer, and characters in each. */
export const MAX_EXTRA_LINES = 200;
export const MAX_EXTRA_LENGTH = 9_999;

/** One paragraph of an edited document: plain, a heading, or inside the cell [table, row, column]. */
export type DocItem =
  | string
  | { text: string; h?: 1 | 2 | 3 }
  | { text: string; cell: [table: number, row: number, column: number] };
export interface DocExtras {
  header?: string[];
  footer?: string[];
}

export type DocBlock = { t: 'p'; text: string; h?: 1 | 2 | 3 } | { t: 'table'; rows: string[][] };
export type DocSections = Record<
  'headers' | 'footers' | 'footnotes' | 'endnotes' | 'comments' | 'textboxes',
  string[]
>;
/** The text of an old Word file; the structure is missing when only plain text could be read. */
export interface DocText {
  paragraphs: string[];
  blocks?: DocBlock[];
  sections?: DocSections;
  truncated: boolean;
}

export type ConvTarget = 'docx' | 'xlsx' | 'pptx';
export type ConvEngineId = 'libreoffice' | 'msoffice';
export interface ConvEngine {
  id: ConvEngineId;
  label: string;
  path: string;
  version?: string;
  targets: ConvTarget[];
}
export interface ConvEngineReport {
  ok: true;
  engines: ConvEngine[];
  byTarget: Record<ConvTarget, ConvEngineId | null>;
  /** What can be converted without an engine, at the cost of its looks. */
  basic: string[];
}
export interface ConvProgress {
  jobId: string;
  phase: 'queued' | 'copy' | 'convert' | 'done' | 'error' | 'cancelled';
  engine: ConvEngineId;
  elapsedMs: number;
}

/** Why something wasn't done with a document. The page has words for each. */
export type FmRefusal =
  'denied' | 'notFound' | 'busy' | 'noBin' | 'failed' | 'invalid' | 'tooBig' | 'exists' | 'conflict';
/** Why a document wasn't converted; these have words, too. */
export type ConvFault =
  | ('cancelled' | 'timeout' | 'appBusy' | 'protected' | 'noOutput' | 'engineFailed')
  | ('invalid' | 'unsupported' | 'notFound' | 'tooBig' | 'noEngine' | 'notCached');

/** `message` holds the system's own words, `code` the finer reason of a conversion. */
export interface FmFailure {
  ok: false;
  error: FmRefusal;
  message?: string;
  code?: ConvFault;
}
export type FmResult<T = unknown> = ({ ok: true } & T) | FmFailure;

type Stamp = { mtimeMs: number };

/** A copy that was made of a chat's file; `file` where the library lists it. */
export interface FmKept {
  name: string;
  folder: string;
  file: FmFile | null;
}

export const library = {
  getRoots: op<() => FmRoot[]>(),
  /** The ids of those that can't be reached now. What has come back is scanned. */
  findAbsentRoots: op<() => string[]>(),
  /** The back end asks for the folder. */
  addRoot: op<() => FmResult<{ roots: FmRoot[] }>>(),
  removeRoot: op<(id: string) => FmRoot[]>(),
  setRootEnabled: op<(id: string, enabled: boolean) => FmRoot[]>(),
  scan: op<(options?: { force?: boolean }) => FmScan>(),
  getCached: op<() => FmScan | null>(),
  /** On other computers they are only looked for once somebody wants to have them `everywhere`. */
  findDuplicates: op<(options?: { everywhere?: boolean }) => FmDuplicates>(),
  onProgress: stream<{ count: number }>(),
  onChanged: stream<FmChange>(),

  readText: op<(path: string) => FmResult<{ text: string } & Stamp>>(),
  readBinary: op<(path: string) => FmResult<{ data: Uint8Array } & Stamp>>(),
  /** Writes are refused when the file is no longer the one that was read. With null, when there is one at all. */
  writeText: op<(path: string, text: string, expectedMtimeMs: number | null) => FmResult<Stamp>>(),
  writeBinary: op<(path: string, data: Uint8Array, expectedMtimeMs: number | null) => FmResult<Stamp>>(),
  readDocText: op<(path: string) => FmResult<DocText & Stamp>>(),
  createDocx: op<(path: string, items: DocItem[], extras?: DocExtras) => FmResult<{ file: FmFile }>>(),

  trash:
    op<
      (
        paths: string[],
      ) => FmResult<{ done: string[]; failed: { path: string; error: FmRefusal; message?: string }[] }>
    >(),
  rename: op<(path: string, newName: string) => FmResult<{ file: FmFile }>>(),
  open: op<(path: string) => FmResult>(),
  reveal: op<(path: string) => FmResult>(),
  stat: op<(path: string) => FmResult<{ size: number } & Stamp>>(),
  /** Whether nothing could be saved there, as in a folder that others only let read. */
  isReadOnly: op<(path: string) => boolean>(),
  locate: op<(path: string) => FmFile | null>(),
  /**
   * The document that a sent copy was made from, be it by way of other copies; null where nobody knows which. One that lies
   * outside the library has no root, and can only be sent, or opened by another program.
   */
  originalOf: op<(path: string) => FmFile | 'gone' | null>(),

  listVersions:
    op<(path: string) => FmResult<{ versions: FmVersion[]; current: { size: number } & Stamp }>>(),
  readVersion:
    op<
      (
        path: string,
        id: string,
      ) => FmResult<
        { ts: number; size: number } & ({ kind: 'text'; text: string } | { kind: 'binary'; data: Uint8Array })
      >
    >(),
  restoreVersion: op<(path: string, id: string, expectedMtimeMs: number) => FmResult<Stamp>>(),

  getRecent: op<() => FmRecent[]>(),
  touchRecent: op<(path: string, kind: FmRecent['kind']) => FmResult<{ recent: FmRecent[] }>>(),
  getMeta: op<() => FmMeta>(),
  /** Many documents are marked in one go; `refused` tells why some of them were not. */
  setStar: op<(path: string | string[], on: boolean) => FmResult<{ meta: FmMeta; refused?: FmRefusal }>>(),
  addTags: op<(paths: string[], tags: string[]) => FmResult<{ meta: FmMeta; refused?: FmRefusal }>>(),
  setTags: op<(path: string, tags: string[]) => FmResult<{ meta: FmMeta }>>(),
  collCreate: op<(name: string) => FmResult<{ id: string; meta: FmMeta }>>(),
  collRename: op<(id: string, name: string) => FmResult<{ meta: FmMeta }>>(),
  collRemove: op<(id: string) => FmResult<{ meta: FmMeta }>>(),
  collAdd: op<(id: string, paths: string[]) => FmResult<{ meta: FmMeta; refused?: FmRefusal }>>(),
  collDrop: op<(id: string, paths: string[]) => FmResult<{ meta: FmMeta }>>(),

  tplList: op<() => FmResult<{ dir: string; templates: FmTemplate[] }>>(),
  tplRead: op<(id: string) => FmResult<{ data: Uint8Array; name: string; ext: string }>>(),
  tplReveal: op<() => boolean>(),
  tplCreate:
    op<(rootId: string, name: string, data: Uint8Array, ext: string) => FmResult<{ file: FmFile }>>(),

  convert: {
    engines: op<(refresh?: boolean) => ConvEngineReport>(),
    preview:
      op<
        (
          path: string,
          jobId?: string,
          options?: { cacheOnly?: boolean },
        ) => FmResult<{ token: string; ext: ConvTarget; engine: ConvEngineId; cached: boolean }>
      >(),
    read: op<(token: string) => FmResult<{ data: Uint8Array; ext: ConvTarget } & Stamp>>(),
    close: op<(token: string) => boolean>(),
    save: op<
      (
        path: string,
        jobId: string,
        options?: { allowBasic?: boolean },
      ) => FmResult<{ file: FmFile; engine: ConvEngineId | 'basic'; lossy: boolean }>
    >(),
    cancel: op<(jobId: string) => boolean>(),
    onProgress: stream<ConvProgress>(),
  },

  /** Files of chat messages, named by the message and never by a path. */
  recv: {
    readText: op<(messageId: string) => FmResult<{ text: string } & Stamp>>(),
    readBinary: op<(messageId: string) => FmResult<{ data: Uint8Array } & Stamp>>(),
    readDocText: op<(messageId: string) => FmResult<DocText & Stamp>>(),
    stat: op<(messageId: string) => FmResult<{ size: number } & Stamp>>(),
    /** When somebody has worked on the file since it was sent, or on a copy that the user keeps; null for what is as it was. */
    editedTs: op<(messageId: string, copy?: string) => number | null>(),
    locate: op<(messageId: string) => FmFile | null>(),
    /** What could be copied; refused when that is nothing. */
    saveToRoot: op<(messageIds: string[], rootId: string) => FmResult<{ kept: FmKept[] }>>(),
    /** The same, but the back end asks for the folder; null when the user chose none. */
    saveToFolder: op<(messageIds: string[]) => FmResult<{ kept: FmKept[] }> | null>(),
  },
};
