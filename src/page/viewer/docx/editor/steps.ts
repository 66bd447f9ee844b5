/** Makes a change, and answers the one that takes it back; null when it can't be made any more, and nothing has changed. */
export type Step = () => Step | null;

/** What is typed in one go is undone in one go. */
const TOGETHER_MS = 1000;

/** Only the first one may be impossible. */
const inOrder =
  (steps: readonly Step[]): Step =>
  () => {
    const back: Step[] = [];
    for (const step of steps) {
      const undo = step();
      if (!undo) return null;
      back.unshift(undo);
    }
    return inOrder(back);
  };

/** Changes of several texts that can be undone and done again, each where it was made. */
export function createSteps() {
  let done: Step[] = [];
  let undone: Step[] = [];
  let typing: { place: unknown; at: number } | null = null;
  function add(step: Step | null) {
    if (!step) return;
    done.push(step);
    undone = [];
  }
  function move(from: Step[], to: Step[]) {
    typing = null;
    const back = from.pop()?.();
    if (back) to.push(back);
    else from.length = 0; // whatever came before it builds on it
  }
  return {
    make(...steps: Step[]) {
      typing = null;
      add(inOrder(steps)());
    },
    /** The browser has made a change already; `back` undoes it. */
    typed(place: unknown, back: Step) {
      const at = performance.now();
      const goesOn = typing && typing.place === place && at - typing.at < TOGETHER_MS;
      if (!goesOn) add(back);
      typing = { place, at };
    },
    undo: () => move(done, undone),
    redo: () => move(undone, done),
    clear() {
      done = [];
      undone = [];
      typing = null;
    },
  };
}
