/** Puts documents into the system's bin. */
import { lstat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { FmRefusal, FmResult } from '../../shared/bridge/library.ts';
import { createTurns } from '../../shared/turns.ts';
import { codeOf, isGone } from '../disk/errors.ts';
import { askFar } from '../disk/far-folder.ts';
import { answer, Refusal } from './answer.ts';
import type { FmDeps } from './deps.ts';
import type { Gate } from './gate.ts';
import type { Duplicates } from './list/duplicates.ts';
import type { List } from './list/list.ts';
import type { Marks } from './marks.ts';
import { fileId, metaKey, norm, realNative } from './paths.ts';

const MAX_TRASH = 5_000;

type Failed = { path: string; error: FmRefusal; message?: string };

export function createTrash({
  check,
  list,
  duplicateGroups,
  dropMetaKeys,
  trashItem,
}: {
  check: Gate;
  list: Pick<List, 'remove' | 'tellOwn'>;
  duplicateGroups: Duplicates['duplicateGroups'];
  dropMetaKeys: Marks['dropMetaKeys'];
  trashItem: FmDeps['trashItem'];
}) {
  /** Beside each other, two requests would each take the other one's document for the copy that stays. */
  const inTurn = createTurns(1);

  async function trashAll(paths: string[]): Promise<{ done: string[]; failed: Failed[] }> {
    const kept = await lastCopies(paths, duplicateGroups());
    const done: string[] = [];
    const failed: Failed[] = [];
    const moved: string[] = [];
    for (const path of paths) {
      const answered = await answer(async () => {
        if (kept.has(path)) throw new Refusal('denied', { message: 'lastCopy' });
        const { real } = await check(path);
        await trashItem(real).catch((error: unknown) => {
          throw codeOf(error) ? error : new Refusal('noBin'); // Windows only says that it failed
        });
        return { real };
      });
      if (answered.ok) {
        done.push(path);
        moved.push(answered.real);
        list.remove(fileId(answered.real));
      } else failed.push({ path, error: answered.error, message: answered.message });
    }
    await dropMetaKeys(moved.map(metaKey));
    list.tellOwn([], moved.map(fileId));
    return { done, failed };
  }

  /** Answers success however many failed: each failure stands beside its path. */
  return (paths: unknown): Promise<FmResult<{ done: string[]; failed: Failed[] }>> =>
    answer(async () => {
      const isValid = Array.isArray(paths) && paths.length <= MAX_TRASH;
      if (!isValid || paths.some(path => typeof path !== 'string')) throw new Refusal('invalid');
      return inTurn(() => trashAll(paths));
    });
}

/**
 * Of a document found several times one copy always stays: where all that are still there are to go, the first of them
 * is kept. Answers those among the given paths.
 */
async function lastCopies(paths: string[], groups: readonly string[][]): Promise<Set<string>> {
  const kept = new Set<string>();
  if (!groups.length) return kept;
  const requested = new Map<string, string>();
  for (const path of paths) {
    const real = await askFar(path, () => realNative(path)).catch(() => resolve(path));
    requested.set(norm(real), path);
  }
  for (const group of groups) {
    if (!group.some(path => requested.has(path))) continue;
    const there: string[] = [];
    for (const path of group) if (await exists(path)) there.push(path);
    if (there[0] && there.every(path => requested.has(path))) kept.add(requested.get(there[0])!);
  }
  return kept;
}

const exists = (path: string): Promise<boolean> =>
  askFar(path, () => lstat(path)).then(
    () => true,
    error => !isGone(error),
  );
