import { stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import type { FmResult, FmRoot } from '../../shared/bridge/library.ts';
import { type Fields, fields, list } from '../../shared/fields.ts';
import { answer, Refusal } from './answer.ts';
import type { FmDeps } from './deps.ts';
import { fileId, forbiddenRoot, norm, realNative } from './paths.ts';
import { createStateFile } from './state-file.ts';

interface CustomRoot {
  id: string;
  path: string;
}

/** The folders of the library: the standard ones, and those that the user has added in the system's own dialog. */
export function createRoots(
  deps: Pick<FmDeps, 'dataDir' | 'builtinRoots' | 'pickFolder'> & { changed: () => void },
) {
  const file = createStateFile(join(deps.dataDir, 'fm-roots.json'));

  async function getRoots(): Promise<FmRoot[]> {
    const { disabled, custom } = readState(await file.read());
    const root = (path: string, id: string, label: string, builtin: boolean): FmRoot => {
      return { id, path, label, builtin, enabled: !disabled.includes(id) };
    };
    return [
      ...deps.builtinRoots().map(({ id, path }) => root(path, id, `fm.root.${id}`, true)),
      ...custom.map(({ id, path }) => root(path, id, basename(path) || path, false)),
    ];
  }

  /** Rejects when the file can't be written; then nothing has changed. */
  async function change(work: (state: RootState) => RootState | undefined): Promise<void> {
    let isChanged = false;
    await file.change(state => {
      const next = work(readState(state));
      isChanged = !!next;
      return next && { version: 1, ...next };
    });
    if (isChanged) deps.changed();
  }

  return {
    getRoots,

    async addRoot(): Promise<FmResult<{ roots: FmRoot[] }>> {
      const chosen = await answer(async () => ({ path: await chooseFolder(deps.pickFolder) }));
      if (!chosen.ok) return chosen;
      const { path } = chosen;
      const isKnown = (await getRoots()).some(root => norm(root.path) === norm(path));
      if (path && !isKnown)
        await change(({ disabled, custom }) => {
          return { disabled, custom: [...custom, { id: `u_${fileId(path)}`, path }] };
        });
      return { ok: true, roots: await getRoots() };
    },

    /** The standard folders can be switched off, not removed. */
    async removeRoot(id: string): Promise<FmRoot[]> {
      await change(({ disabled, custom }) => {
        const others = custom.filter(root => root.id !== id);
        if (others.length === custom.length) return;
        return { disabled: disabled.filter(other => other !== id), custom: others };
      });
      return getRoots();
    },

    async setRootEnabled(id: string, enabled: boolean): Promise<FmRoot[]> {
      if ((await getRoots()).some(root => root.id === id))
        await change(({ disabled, custom }) => {
          const others = disabled.filter(other => other !== id);
          return { disabled: enabled ? others : [...others, id], custom };
        });
      return getRoots();
    },
  };
}

interface RootState {
  disabled: string[];
  custom: CustomRoot[];
}

function readState({ disabled, custom }: Fields): RootState {
  return {
    disabled: list(disabled).filter(id => typeof id === 'string'),
    custom: list(custom).filter((root): root is CustomRoot => {
      const { id, path } = fields(root);
      return typeof id === 'string' && typeof path === 'string';
    }),
  };
}

/** The real path of the folder that the user chose; empty when they didn't. */
async function chooseFolder(pickFolder: FmDeps['pickFolder']): Promise<string> {
  const picked = await pickFolder();
  if (!picked) return '';
  const real = await realNative(resolve(picked));
  if (!(await stat(real)).isDirectory()) throw new Refusal('invalid');
  if (forbiddenRoot(real)) throw new Refusal('denied');
  return real;
}
