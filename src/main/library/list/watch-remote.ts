import { SECOND_MS } from '../../../shared/units.ts';
import { startPart } from '../../programs.ts';
import { type RootWatch, UNWATCHED, type Watching } from './watch.ts';
import type { WatchNews } from './watch-worker.ts';

/** So long a server may take to wake up. */
const PATIENCE_MS = 5 * SECOND_MS;

/**
 * Watches a root on another computer. The system may hold up whoever begins or ends that for as long as a server doesn't
 * answer, so a process of its own does it, which nobody waits for. `program` is where `watch-worker.ts` was built.
 */
export function watchRemote(
  program: string,
  root: string,
  { onChange, onFailure }: Watching,
): Promise<RootWatch> {
  const worker = startPart(program, [root]);
  worker.unref();
  worker.channel!.unref();
  return new Promise(resolve => {
    let isReady = false;
    const patience = setTimeout(fail, PATIENCE_MS);
    function stop() {
      clearTimeout(patience);
      worker.off('exit', fail);
      worker.kill('SIGKILL');
    }
    function fail() {
      stop();
      if (isReady) onFailure();
      else resolve(UNWATCHED);
    }
    worker.on('exit', fail).on('error', fail);
    worker.on('message', news => {
      const change = news as WatchNews;
      if (!change.isReady) return onChange(change.path, change.isNew);
      isReady = true;
      clearTimeout(patience);
      resolve({ enter() {}, stop });
    });
  });
}
