/**
 * How colleagues ask each other for shared documents: one connection of the file channel for one request. Question and
 * answer are frames like those of the chat channel, and the bytes of a file follow the answer to `GET`. Colleagues'
 * computers rely on every name and value here.
 */
import { MIB } from '../../shared/units.ts';

/** Bytes: the largest body of an answer. */
export const SHARE_RES_MAX = MIB;
export const SHARE_MAX_FILE = 200 * MIB;
export const SHARE_LIST_MAX = 500;
export const SHARE_LIST_DEFAULT = 200;
export const SHARE_MAX_SEGS = 16;
export const SHARE_MAX_PATH = 1024;
export const SHARE_MAX_SEG = 255;
export const SHARE_MAX_DIR_READ = 10_000;
/** Folders that one user publishes. */
export const MAX_SHARES = 10;
const SHARE_ID_RE = /^s_[0-9a-f]{8}$/;
export const DEVICE_ID_RE = /^[A-Za-z0-9-]{1,64}$/;

const SHARE_OPS = ['SHARES', 'LIST', 'STAT', 'GET'] as const;
export type ShareOp = (typeof SHARE_OPS)[number];
export const isShareOp = (op: unknown): op is ShareOp => SHARE_OPS.includes(op as ShareOp);

/** Everything why a request can be refused. "denied" never tells the reason. */
const SERVER_CODES = ['denied', 'pending', 'notFound', 'changed', 'busy', 'tooBig', 'badReq'] as const;
export type ShareCode = (typeof SERVER_CODES)[number];
export const isShareCode = (code: unknown): code is ShareCode => SERVER_CODES.includes(code as ShareCode);

export const isDeviceId = (id: unknown): id is string => typeof id === 'string' && DEVICE_ID_RE.test(id);
export const isShareId = (id: unknown): id is string => typeof id === 'string' && SHARE_ID_RE.test(id);
export const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0;

/** Where a page of a folder begins. */
export const isCursor = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{1,7}$/.test(value);

/** Size and time of a file as `STAT` told them, so that a download notices when the file has changed since. */
export interface ShareVersion {
  size: number;
  mtimeMs: number;
}

/** `path` holds the names on the way from the shared folder, joined by "/"; the folder itself is the empty text. */
export type ShareReq = { v: number; from: string } & (
  | { op: 'SHARES' }
  | { op: 'LIST'; share: string; path?: string; cursor?: string; limit?: number }
  | { op: 'STAT'; share: string; path: string }
  | { op: 'GET'; share: string; path: string; offset: number; expect: ShareVersion }
);

/** Lists tell when a file was saved to the nearest second. */
export const listedTime = (mtimeMs: number): number => Math.round(mtimeMs / 1_000) * 1_000;

/** One name in a folder: `s` is its size, `m` its listed time, `big` that it can't be fetched. */
export type ShareEntry = { n: string; t: 'd' } | { n: string; t: 'f'; s: number; m: number; big?: true };

export interface SharePage {
  entries: ShareEntry[];
  /** The cursor of the following page. */
  next?: string;
  /** The folder holds more than is ever looked at. */
  truncated?: true;
}

interface ShareFailure {
  ok: false;
  code: ShareCode;
  /** Only with "busy". */
  retryMs?: number;
}
export interface ShareAnswers {
  SHARES: { shares: { id: string; label: string; kind: 'folder' | 'templates' }[] };
  LIST: SharePage;
  STAT: ShareVersion & { sha256: string };
  /** So many bytes follow. */
  GET: { length: number };
}
export type ShareRes = ShareFailure | ({ ok: true } & ShareAnswers[ShareOp]);
