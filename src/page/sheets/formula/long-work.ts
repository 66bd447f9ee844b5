/** Thrown by work that isn't done yet. Ask again, and it goes on. */
export const NOT_YET = Symbol('not yet');

/** What takes too long to be found out at once. Its work gives the thread back at every `yield`. */
export class LongWork<T> {
  private result?: { is: T };
  constructor(private readonly work: Iterator<void, T>) {}

  /** Goes on with the work, and throws `NOT_YET` unless that was the end of it. */
  get value(): T {
    if (!this.result) {
      const { done, value } = this.work.next();
      if (!done) throw NOT_YET;
      this.result = { is: value as T };
    }
    return this.result.is;
  }
}
