import { createHash } from 'node:crypto';
import { connect, createServer, type Server } from 'node:net';

/** Both systems take these names back when the process ends, however it ends. */
function addressOf(folder: string): string {
  const isWindows = process.platform === 'win32'; // there one folder has many spellings
  const name = createHash('sha256')
    .update(isWindows ? folder.toLowerCase() : folder)
    .digest('hex');
  return isWindows ? `\\\\.\\pipe\\talvero-${name}` : `\0talvero-${name}`;
}

/**
 * One process at a time works on a user-data folder: the one that listens on the folder's address. Null when another
 * one does; the connection tells that one, and it runs `again`.
 */
export function lockFolder(folder: string, again: () => void): Promise<Server | null> {
  const address = addressOf(folder);
  return new Promise((resolve, reject) => {
    const server = createServer(socket => {
      socket.on('error', () => {}).end();
      again();
    });
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EADDRINUSE') return reject(error);
      // The other one may end in this moment; starting once more is then up to the user.
      connect(address, () => resolve(null)).once('error', () => resolve(null));
    });
    server.listen(address, () => resolve(server.unref()));
  });
}
