/** One change of a text: what stood at a place, and what stands there since. */
interface Change {
  at: number;
  removed: string;
  inserted: string;
}

const TOGETHER_MS = 1000;

/** Whatever is typed, corrected or deleted in one go is undone in one go. */
function joined(last: Change, next: Change): Change | null {
  const into = next.at - last.at;
  const end = into + next.removed.length;
  if (into >= 0 && end <= last.inserted.length) {
    const inserted = last.inserted.slice(0, into) + next.inserted + last.inserted.slice(end);
    return { ...last, inserted };
  }
  const isBackwards = end === 0 && !last.inserted && !next.inserted;
  return isBackwards ? { ...next, removed: next.removed + last.removed } : null;
}

/** What can be undone and done again. `apply` changes the text without telling this. */
export function createHistory(apply: (change: Change) => void) {
  const done: Change[] = [];
  let undone: Change[] = [];
  let lastTime = -Infinity;

  function step(from: Change[], to: Change[]) {
    const change = from.pop();
    if (!change) return;
    const back = { at: change.at, removed: change.inserted, inserted: change.removed };
    to.push(back);
    apply(back);
    lastTime = -Infinity;
  }
  return {
    add(change: Change) {
      const now = performance.now();
      const last = now - lastTime < TOGETHER_MS ? done.at(-1) : undefined;
      const both = last && joined(last, change);
      if (both) done[done.length - 1] = both;
      else done.push(change);
      undone = [];
      lastTime = now;
    },
    undo: () => step(done, undone),
    redo: () => step(undone, done),
  };
}
