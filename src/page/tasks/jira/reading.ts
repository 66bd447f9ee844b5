/** What a page has read from Jira. */
import type { JiraError, JiraResult } from '../../../shared/jira.ts';
import { MINUTE_MS, SECOND_MS } from '../../../shared/units.ts';
import { jiraAnswer, jiraChanged, jiraLeft } from './jira.ts';

/** So long an answer counts for somebody who only looks. */
const FRESH_MS = MINUTE_MS;
/** After a failure nobody is asked again for so long, unless the user wants it. */
const FAILED_MS = 30 * SECOND_MS;

/**
 * Keeps the last answer, and tells how the reading goes. Each reading takes the place of the one before: an answer that
 * comes after the user has asked for something else is never shown.
 */
export function createReading<T>() {
  const nothing = {
    answer: null as T | null,
    busy: false,
    /** Why the last reading has failed; the answer from before stays. */
    error: null as JiraError | null,
    /** When the answer came, or the failure. */
    at: 0,
  };
  let turn = 0;
  const reading = {
    ...nothing,
    /** Answers null when it failed, or came too late. */
    async read(ask: () => Promise<JiraResult<T>>): Promise<T | null> {
      const mine = ++turn;
      Object.assign(reading, { busy: true, error: null });
      jiraChanged();
      const result = await jiraAnswer(ask());
      if (mine !== turn) return null;
      const news = result.ok ? { answer: result } : { error: result.error };
      Object.assign(reading, { busy: false, at: Date.now() }, news);
      jiraChanged();
      return result.ok ? result : null;
    },
    /** For what comes without being asked for. */
    take(answer: T) {
      Object.assign(reading, { answer, error: null, at: Date.now() });
      jiraChanged();
    },
    forget() {
      turn++;
      Object.assign(reading, nothing);
    },
    /** Whether it's time to read again for somebody who only looks. */
    isOld: (freshMs = FRESH_MS): boolean =>
      !reading.busy && Date.now() - reading.at >= (reading.error ? FAILED_MS : freshMs),
  };
  jiraLeft.on(reading.forget);
  return reading;
}
