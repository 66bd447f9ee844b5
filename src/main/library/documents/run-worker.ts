import { spawn } from 'node:child_process';
import type { FileHandle } from 'node:fs/promises';
import type { DocBlock, DocSections } from '../../../shared/bridge/library.ts';
import { createTurns } from '../../../shared/turns.ts';
import { ownEnvironment } from '../../programs.ts';

/** The text of an old Word file, or the new document made of an old one by its extension. */
export type WorkerTask = 'text' | 'doc' | 'xls' | 'ods';
/** Text comes in portions; the last line says what else there is. */
export type TextLine =
  { blocks: DocBlock[] } | { paragraphs: string[] } | { truncated: boolean; sections?: DocSections };

const LIMITS: Record<WorkerTask, { seconds: number; megabytes: number }> = {
  text: { seconds: 30, megabytes: 512 },
  doc: { seconds: 40, megabytes: 768 },
  xls: { seconds: 90, megabytes: 2048 },
  ods: { seconds: 90, megabytes: 2048 },
};
const MAX_AT_ONCE = 2;
const MAX_MESSAGE = 300;

/** Hands documents to `worker.ts`, each to a process of its own. `program` is where that was built. */
export function createWorkers(program: string) {
  const inTurn = createTurns(MAX_AT_ONCE);
  /** Rejects when the document can't be read; the error says why. */
  return (task: WorkerTask, file: FileHandle, take: (piece: Buffer) => void): Promise<void> =>
    inTurn(() => runWorker(program, task, file, take));
}
export type RunWorker = ReturnType<typeof createWorkers>;

function runWorker(program: string, task: WorkerTask, file: FileHandle, take: (piece: Buffer) => void) {
  const { seconds, megabytes } = LIMITS[task];
  const child = spawn(process.execPath, [`--max-old-space-size=${megabytes}`, program, task], {
    env: ownEnvironment(),
    timeout: seconds * 1000,
    killSignal: 'SIGKILL',
    windowsHide: true,
    stdio: [file.fd, 'pipe', 'pipe'],
  });
  let message = '';
  const output = child.stdout!;
  output.on('data', piece => {
    take(piece);
    // Otherwise all that has come meanwhile would be taken at once, and hold up the event loop.
    output.pause();
    setImmediate(() => output.resume());
  });
  child.stderr!.on('data', piece => {
    if (message.length < MAX_MESSAGE) message += piece;
  });
  return new Promise<void>((resolve, reject) => {
    child.on('error', reject);
    child.on('close', code => {
      if (code === 0) resolve();
      else if (code === 1 && message) reject(new Error(message.slice(0, MAX_MESSAGE)));
      else reject(new Error('reading the document took too much time or memory'));
    });
  });
}
