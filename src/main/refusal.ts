/** Ends what was asked for with a code that the page has words for. */
export class CodedError<Code extends string> extends Error {
  constructor(
    readonly code: Code,
    message: string = code,
  ) {
    super(message);
  }
}

type Answer<T, F> = ({ ok: true } & T) | F;

/** Makes the function that answers calls in one area: whatever is thrown becomes an answer, so no call fails. */
export const answering =
  <F>(refused: (error: unknown) => F) =>
  async <T extends object>(work: () => T | Promise<T>): Promise<Answer<T, F>> => {
    try {
      return { ok: true, ...(await work()) };
    } catch (error) {
      return refused(error);
    }
  };
