import { entriesOf, Op, placeMember } from '../../shared/bridge/entry.ts';
import { contract, type Talvero } from '../../shared/bridge/index.ts';
import type { Answers, Emit } from './answers.ts';
import { chatAnswers } from './chats.ts';
import { documentAiAnswers, indexAnswers } from './content.ts';
import { deviceAnswers } from './device.ts';
import { jiraAnswers } from './jira.ts';
import { lacking, lackingFiles } from './lacking.ts';
import { libraryAnswers } from './library.ts';
import { shareAnswers } from './shares.ts';
import { remoteAnswers } from './shares-remote.ts';

/** Answers the bridge's operations on the page itself, from sample data; nothing is sent anywhere. */
export function createDemo(): Talvero {
  const demo = {};
  const emit = {};
  for (const [name, entry] of entriesOf(contract)) {
    if (entry instanceof Op) continue;
    const listeners = new Set<(payload: unknown) => void>();
    placeMember(demo, name, (listener: (payload: unknown) => void) => {
      const registration = (payload: unknown) => listener(payload); // the same listener may come twice
      listeners.add(registration);
      return () => void listeners.delete(registration);
    });
    placeMember(emit, name, (payload: unknown) => {
      for (const listener of listeners)
        try {
          listener(structuredClone(payload));
        } catch (error) {
          console.error('[demo]', error); // the others hear it all the same
        }
    });
  }
  const { fm } = emit as Emit;
  const library = libraryAnswers(emit as Emit);
  const listFiles = async () => [...(await library.scan({})).files];
  const answers: Answers = {
    ...lacking,
    ...deviceAnswers(emit as Emit),
    ...chatAnswers(emit as Emit),
    ...jiraAnswers(emit as Emit),
    fm: {
      ...library,
      recv: lackingFiles,
      share: shareAnswers(fm.share),
      remote: remoteAnswers(fm.remote),
      index: indexAnswers(fm.index, listFiles),
      ai: documentAiAnswers(fm.ai),
    },
  };
  for (const [name, entry] of entriesOf(contract)) {
    if (!(entry instanceof Op)) continue;
    const answer = name.split('.').reduce<any>((group, key) => group[key], answers);
    // What crosses a bridge is a copy.
    placeMember(demo, name, async (...args: unknown[]) => structuredClone(await answer(...args)));
  }
  return demo as Talvero;
}
