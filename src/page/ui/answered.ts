interface Failed {
  ok: false;
  error: 'failed';
  message?: string;
  code?: undefined;
  retryMs?: undefined;
}

/** For operations that answer why they refuse: a call that fails altogether is a refusal like any other. */
export const answered = <A>(asked: Promise<A>): Promise<A | Failed> =>
  asked.catch((error: Error): Failed => ({ ok: false, error: 'failed', message: error.message }));
