import { hash, randomBytes } from 'node:crypto';
import { mkdir, readdir, readFile, readlink, rm, stat, writeFile } from 'node:fs/promises';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { retryHeld } from '../disk/replace-file.ts';

const SECRET_LENGTH = 32;
const WRITTEN_WITHIN_MS = 1_000;
const PATIENCE_MS = 3_000;
const MOST_AT_ONCE = 500;

const secretIn = (folder: string) => join(folder, 'lock');

/** Without it, anybody on this computer could take the address first, and the program would never start. */
async function secretOf(folder: string): Promise<string> {
  const path = secretIn(folder);
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(path, randomBytes(SECRET_LENGTH / 2).toString('hex'), { flag: 'wx', mode: 0o600 });
  } catch {
    // It is there, or nothing can be written: then the address is the same without it.
  }
  // Of two first starts at once, one reads what the other is writing.
  for (const end = performance.now() + WRITTEN_WITHIN_MS; ; await pause(5)) {
    const secret = await readFile(path, 'utf8').catch(() => '');
    if (secret.length === SECRET_LENGTH || performance.now() > end) return secret;
  }
}

/** Both systems take these names back when the process ends, however it ends. */
function addressOf(folder: string, secret = ''): string {
  const isWindows = process.platform === 'win32'; // there one folder has many spellings
  const name = hash('sha256', (isWindows ? folder.toLowerCase() : folder) + secret);
  return isWindows ? `\\\\.\\pipe\\talvero-${name}` : `\0talvero-${name}`;
}

/** Null when somebody listens there already. */
function listenOn(address: string, greet: (socket: Socket) => unknown): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer(socket => greet(socket.on('error', () => {})));
    server.maxConnections = MOST_AT_ONCE;
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(null);
      else reject(error);
    });
    server.listen(address, () => resolve(server.unref()));
  });
}

/** What a start and the one that is there already say to each other. Only this user's programs can read the secret. */
const proofOf = (secret: string, word: 'again' | 'here') => hash('sha256', secret + word);

/** The first words of the other side; none when it keeps silent. */
const hear = (socket: Socket): Promise<string> =>
  new Promise(resolve => {
    const deadline = setTimeout(() => socket.destroy(), PATIENCE_MS);
    socket.once('data', words => resolve(String(words)));
    socket.once('close', () => {
      clearTimeout(deadline);
      resolve('');
    });
  });

/** Has the one that is there run its `again`. False when it doesn't know the secret. */
async function tellOther(address: string, secret: string): Promise<boolean> {
  const socket = connect(address).on('error', () => {}); // 'close' follows.
  socket.write(proofOf(secret, 'again'));
  const isKnown = (await hear(socket)) === proofOf(secret, 'here');
  socket.destroy();
  return isKnown;
}

/** Whether a process of this user listens there: Linux lets nobody look into others'. */
async function isOurs(address: string): Promise<boolean> {
  const sockets = await readFile('/proc/net/unix', 'utf8').catch(() => '');
  // Others may have taken names that begin alike.
  const lines = sockets.split('\n').filter(line => line.includes(address.slice(1)));
  const found = new Set(lines.map(line => `socket:[${line.split(/\s+/)[6]}]`));
  for (const id of await readdir('/proc').catch(() => [])) {
    const owner = await stat(`/proc/${id}`).catch(() => null);
    if (owner?.uid !== process.getuid!()) continue;
    const folder = `/proc/${id}/fd`;
    for (const file of await readdir(folder).catch(() => []))
      if (found.has(await readlink(join(folder, file)).catch(() => ''))) return true;
  }
  return false;
}

/**
 * One process at a time works on a user-data folder: the one that listens on the folder's address. Null when another
 * one does, which runs `again`.
 */
export async function lockFolder(folder: string, again: () => void): Promise<Server | null> {
  const secret = await secretOf(folder);
  const address = addressOf(folder, secret);
  const lock = await listenOn(address, async socket => {
    // Anybody on this computer can see the address, and would raise the window without end.
    if ((await hear(socket)) !== proofOf(secret, 'again')) return void socket.destroy();
    socket.end(proofOf(secret, 'here'));
    again();
  });
  if (!lock) {
    // Linux tells whose it is. One that is busy, or an older version, gives no answer.
    const isOwn = process.platform === 'linux' ? await isOurs(address) : null;
    const isAnswered = isOwn !== false && (await tellOther(address, secret));
    if (isOwn || isAnswered || !secret) return null;
    // Somebody has read it from the list of all addresses, and took it once this program had ended.
    await retryHeld(() => rm(secretIn(folder), { force: true }));
    return lockFolder(folder, again);
  }
  if (process.platform !== 'linux' || !secret) return lock;
  // An older version, which has no secret, may still run after an update, or be started again. Elsewhere the desktop's
  // lock is there for it.
  const former = addressOf(folder);
  const formerLock = await listenOn(former, socket => socket.destroy());
  lock.once('close', () => formerLock?.close());
  if (formerLock || !(await isOurs(former))) return lock;
  lock.close();
  await tellOther(former, secret);
  return null;
}
