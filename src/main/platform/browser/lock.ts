import { createHash } from 'node:crypto';
import { linkSync, renameSync, rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Bytes: the system refuses longer socket addresses. */
const ADDRESS_MAX = 100;

function addressOf(folder: string): string {
  const name = `talvero-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  const path = join(folder, 'lock');
  return Buffer.byteLength(path) < ADDRESS_MAX ? path : join(tmpdir(), name);
}

/**
 * One process at a time works on a user-data folder: the one that listens on the folder's socket. Null when another
 * one does; that one is told by the connection, and runs `again`.
 */
export async function lockFolder(folder: string, again: () => void): Promise<Server | null> {
  const address = addressOf(folder);
  for (;;) {
    const server = await listen(address, again);
    if (server) return server;
    if (await isAlive(address)) return null;
    // Left by a crash. It is moved before it is deleted, because another start may have replaced it just now.
    const aside = `${address}.${process.pid}`;
    try {
      renameSync(address, aside);
      if (await isAlive(aside)) linkSync(aside, address);
    } catch {
      // The other start was quicker, and the next round finds it.
    }
    rmSync(aside, { force: true });
  }
}

function listen(address: string, again: () => void): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer(socket => {
      socket.on('error', () => {});
      socket.end();
      again();
    });
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(null);
      else reject(error);
    });
    server.listen(address, () => {
      server.unref();
      resolve(server);
    });
  });
}

function isAlive(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address);
    socket.once('connect', () => {
      socket.end();
      resolve(true);
    });
    socket.once('error', () => resolve(false));
  });
}
