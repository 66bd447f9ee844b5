/** Wire constants shared by everything that talks on the network. Peers rely on every value here. */

export const PROTO_V = 1;
export const DISCOVERY_PORT = 45454;
export const CHAT_PORT = 45455;
export const FILE_PORT = 45456;

/** Capability bit of an announcement: the device answers share requests on its file channel. */
export const CAP_SHARE = 1;

/** Bytes: the largest body of a request frame on the file channel. */
export const SHARE_REQ_MAX = 4096;
