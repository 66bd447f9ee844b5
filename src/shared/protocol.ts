/** Wire constants shared by everything that talks on the network. Peers rely on every value here. */

import { MIB } from './units.ts';

export const PROTO_V = 1;
export const DISCOVERY_PORT = 45454;
export const CHAT_PORT = 45455;
export const FILE_PORT = 45456;

/** Capability bit of an announcement: the device answers share requests on its file channel. */
export const CAP_SHARE = 1;

/** Bytes: the largest body of a request frame on the file channel. */
export const SHARE_REQ_MAX = 4096;
/** Bytes: the largest body of a share response frame. */
export const SHARE_RES_MAX = MIB;
export const SHARE_MAX_FILE = 200 * MIB;
export const SHARE_LIST_MAX = 500;
export const SHARE_LIST_DEFAULT = 200;
export const SHARE_MAX_SEGS = 16;
export const SHARE_MAX_PATH = 1024;
export const SHARE_MAX_SEG = 255;
export const SHARE_MAX_DIR_READ = 10_000;
export const SHARE_ID_RE = /^s_[0-9a-f]{8}$/;
export const DEVICE_ID_RE = /^[A-Za-z0-9-]{1,64}$/;
