import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

/** One process at a time does this work on the computer. Closing the answer, or the process's end, lets the next begin. */
export async function takeTurn(work) {
  const name = `talvero-${createHash('sha256').update(work).digest('hex')}`;
  const turn = createServer();
  for (;;) {
    // Both systems take such a name back when the process ends, however it ends.
    turn.listen(process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`);
    try {
      await once(turn, 'listening');
      return turn;
    } catch (error) {
      if (error.code !== 'EADDRINUSE') throw error;
      await wait(100);
    }
  }
}
