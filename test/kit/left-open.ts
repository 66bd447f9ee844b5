import { after } from 'node:test';

/** A busy machine takes its time to end a browser, too. */
const PATIENCE_MS = 60_000;

// Built into every test file. A socket or timer that a test left open, as a failed one often does, would keep the file
// running until the time limit of the whole run.
after(() => {
  const waiting = setTimeout(() => {
    console.error(`Left open after the last test: ${process.getActiveResourcesInfo().join(', ')}`);
    process.exit(1);
  }, PATIENCE_MS);
  waiting.unref();
});

// The run ends a file that takes too long. Then it still deletes its folders and ends what it has started.
process.once('SIGTERM', () => process.exit(1));
