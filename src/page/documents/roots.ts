/** The folders whose documents the library lists. After any change of them it is scanned again. */
import type { FmRoot } from '../../shared/bridge/library.ts';
import { API, quietly } from '../state.ts';
import { done } from './answers.ts';
import { library, libraryChanged } from './library.ts';
import { scan } from './scanning.ts';

function hold(roots: FmRoot[]) {
  library.roots = roots;
  libraryChanged();
}

export async function loadRoots() {
  const roots = await quietly(API.fm.getRoots());
  if (roots) hold(roots);
}

function changed(roots: FmRoot[]) {
  hold(roots);
  void scan({ force: true });
}

/** The back end asks which folder. */
export async function addRoot() {
  const answer = await done(API.fm.addRoot(), { denied: 'fm.err.root', invalid: 'share.err.invalid' });
  if (answer) changed(answer.roots);
}
export const removeRoot = async (id: string) => changed(await API.fm.removeRoot(id));
export const setRootEnabled = async (id: string, on: boolean) => changed(await API.fm.setRootEnabled(id, on));
