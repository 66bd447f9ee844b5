/** Makes a change, and answers the one that takes it back. */
export type Step = () => Step;

/** What is typed in one go is undone in one go. */
const TOGETHER_MS = 1000;

const inOrder =
  (steps: readonly Step[]): Step =>
  () =>
    inOrder(steps.map(step => step()).reverse());

/** Changes of several texts that can be undone and done again, each where it was made. */
export function createSteps() {
  const done: Step[] = [];
  let undone: Step[] = [];
  let typing: { place: unknown; at: number } | null = null;
  function add(step: Step) {
    done.push(step);
    undone = [];
  }
  function move(from: Step[], to: Step[]) {
    typing = null;
    const step = from.pop();
    if (step) to.push(step());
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
  };
}
