/**
 * Documents that colleagues let each other read: on the page `fm.share` holds what this computer publishes, `fm.remote`
 * what others do. Colleagues' files are named by their place in a share; a path comes only with what was downloaded.
 */
import { op, type Result, stream } from './entry.ts';
import type { DocText, FmFile, FmResult } from './library.ts';

export interface SharedFolder {
  id: string;
  label: string;
  path: string;
  enabled: boolean;
  kind: 'folder' | 'templates';
}

/** Who may look at the shares: everybody that this computer knows, or only these. */
export interface ShareAccess {
  mode: 'known' | 'devices' | 'groups';
  devices: string[];
  groups: string[];
}

export interface ShareApproval {
  deviceId: string;
  state: 'allow' | 'deny';
  ts: number;
  name: string;
  /** Of the certificate known now; empty when none is. */
  fpShort: string;
  /** It was given to another certificate than the one known now, so the colleague is asked about again. */
  stale: boolean;
}

export interface ShareConfigView {
  enabled: boolean;
  /** A colleague's first visit needs the user's consent. */
  approve: boolean;
  revision: number;
  limits: { mbps: number };
  acl: ShareAccess;
  shares: SharedFolder[];
  approvals: ShareApproval[];
}

export interface ShareStats {
  /** Null for a folder that can't be reached now. */
  files: Record<string, { count: number; truncated: boolean } | null>;
  today: { devices: number; downloads: number };
  active: number;
  gets: number;
}

export interface ShareLogEntry {
  ts: number;
  dir: 'served' | 'fetched';
  /** Null for somebody who couldn't prove who they are. */
  deviceId: string | null;
  ip?: string;
  name?: string;
  op: string;
  result: string;
  share?: string;
  path?: string;
  bytes?: number;
  /** How many alike events this entry stands for. */
  count?: number;
}

export interface ShareRequest {
  deviceId: string;
  name: string;
  fpShort: string;
}

type Changed = Result<{ config: ShareConfigView }>;

/** Characters; a longer name of a shared folder is refused. */
export const MAX_LABEL = 200;

export const share = {
  get: op<() => ShareConfigView>(),
  setEnabled: op<(on: boolean) => Changed>(),
  /** The back end asks for the folder. */
  addFolder:
    op<
      (options: {
        kind: SharedFolder['kind'];
        label?: string;
      }) => Result<{ share: SharedFolder; config: ShareConfigView }>
    >(),
  removeFolder: op<(id: string) => Changed>(),
  setFolder: op<(id: string, patch: { enabled?: boolean; label?: string }) => Changed>(),
  setAcl: op<(access: ShareAccess) => Changed>(),
  setApprove: op<(on: boolean) => Changed>(),
  /** To allow a device takes the code that the user has seen: consent holds for no other certificate. */
  decide: op<(deviceId: string, decision: 'allow' | 'deny' | 'reset', code?: string) => Changed>(),
  setLimits: op<(limits: { mbps: number }) => Changed>(),
  readLog: op<(options?: { before?: number; limit?: number; op?: string }) => ShareLogEntry[]>(),
  clearLog: op<() => boolean>(),
  stats: op<() => ShareStats>(),
  getPending: op<() => (ShareRequest & { ts: number })[]>(),
  revoke: op<(deviceId?: string | null) => Result<{ closed: number }>>(),
  onRequest: stream<ShareRequest>(),
  onActivity: stream<ShareLogEntry>(),
};

export interface RemotePeer {
  deviceId: string;
  name: string;
  fpShort: string;
}

export type RemoteShare = Pick<SharedFolder, 'id' | 'label' | 'kind'>;

export interface RemoteEntry {
  name: string;
  kind: 'dir' | 'file';
  ext?: string;
  size?: number;
  mtimeMs?: number;
  /** Larger than what can be fetched. */
  big?: boolean;
}

export interface RemoteJob {
  jobId: string;
  kind: 'download' | 'preview';
  peerId: string;
  name: string;
  state: 'queued' | 'downloading' | 'verifying' | 'done' | 'failed' | 'cancelled';
  received: number;
  total: number;
  error?: string;
  /** What a finished download has become; null when the library doesn't show the folder that it lies in. */
  file?: FmFile | null;
  /** Beside it: when the colleague had saved what came. */
  mtimeMs?: number;
}

/** `retryMs` says when asking again makes sense. */
export type RemoteResult<T = unknown> = ({ ok: true } & T) | { ok: false; error: string; retryMs?: number };

export const remote = {
  peers: op<() => RemotePeer[]>(),
  shares: op<(peerId: string) => RemoteResult<{ shares: RemoteShare[]; hidden: number }>>(),
  /** The empty folder is the share itself; `next` is the cursor of the following page. */
  list: op<
    (
      peerId: string,
      shareId: string,
      folder?: string | null,
      cursor?: string | null,
    ) => RemoteResult<{ entries: RemoteEntry[]; hidden: number; next?: string; truncated?: boolean }>
  >(),
  stat: op<
    (
      peerId: string,
      shareId: string,
      path: string,
    ) => RemoteResult<{ size: number; mtimeMs: number; sha256: string }>
  >(),
  /** A copy to look at, named by its token until it is closed. */
  preview:
    op<
      (
        peerId: string,
        shareId: string,
        path: string,
      ) => RemoteResult<{
        token: string;
        jobId: string;
        name: string;
        ext: string;
        size: number;
        /** What has come may be newer than the list that it was chosen from. */
        mtimeMs: number;
      }>
    >(),
  readText: op<(token: string) => FmResult<{ text: string; mtimeMs: number }>>(),
  readBinary: op<(token: string) => FmResult<{ data: Uint8Array; mtimeMs: number }>>(),
  readDocText: op<(token: string) => FmResult<DocText & { mtimeMs: number }>>(),
  closePreview: op<(token: string) => boolean>(),
  download:
    op<(peerId: string, shareId: string, path: string) => RemoteResult<{ jobId: string; existing?: true }>>(),
  cancel: op<(jobId: string) => boolean>(),
  jobs: op<() => RemoteJob[]>(),
  onProgress: stream<RemoteJob>(),
};
