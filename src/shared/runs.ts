/** The items in order, so many at a time. They may be made one by one. */
export function* runsOf<T>(items: Iterable<T>, length: number): Generator<T[]> {
  let run: T[] = [];
  for (const item of items) {
    run.push(item);
    if (run.length < length) continue;
    yield run;
    run = [];
  }
  if (run.length) yield run;
}
