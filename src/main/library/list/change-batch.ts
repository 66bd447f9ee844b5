/** More changed paths at a time are found sooner by a new scan. */
const MAX_WATCH_BATCH = 300;

/** Changed paths, each with whether it is new there. */
export type Changes = ReadonlyMap<string, boolean>;

/** Collects what changes on disk for a moment, since programs do much at a time. */
export class ChangeBatch {
  #changes = new Map<string, boolean>();
  /** More has changed than can be told. */
  isEverything = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(
    readonly delayMs: number,
    /** Called once for all that was collected. */
    readonly due: () => void,
  ) {}

  get isEmpty(): boolean {
    return !this.isEverything && !this.#changes.size;
  }

  /** Without a path everything may have changed. */
  add(path?: string, isNew = false): void {
    if (!path) this.isEverything = true;
    else if (!this.isEverything) this.#changes.set(path, isNew || !!this.#changes.get(path));
    if (this.#changes.size > MAX_WATCH_BATCH) {
      this.isEverything = true;
      this.#changes.clear();
    }
    this.arm();
  }

  /** Later changes don't put it off, or a busy folder would never be heard. */
  arm(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.due();
    }, this.delayMs);
  }

  /** The collected paths, or null when everything may have changed. */
  get changes(): Changes | null {
    return this.isEverything ? null : this.#changes;
  }

  /** Answers the same, and the next ones begin anew. */
  take(): Changes | null {
    const { changes } = this;
    this.#changes = new Map();
    this.isEverything = false;
    return changes;
  }

  stop(): void {
    clearTimeout(this.#timer);
  }
}
