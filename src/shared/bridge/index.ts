import { ai, assistantChats, ocr, speech } from './assistant.ts';
import { documentAi, index } from './content.ts';
import type { Handlers, PageApi, Push } from './entry.ts';
import { jira } from './jira.ts';
import { library } from './library.ts';
import { messages } from './messages.ts';
import { remote, share } from './shares.ts';
import { shell } from './shell.ts';

/** Everything the page can ask for and hear, in the shape it has there. */
const fm = { ...library, share, remote, index, ai: documentAi };
export const contract = { ...messages, ...shell, ...jira, ...assistantChats, ...speech, ai, ocr, fm };
export type Contract = typeof contract;

export interface LocaleData {
  locale: string;
  dicts: Record<string, Record<string, string>>;
}

/** The page's only way to the back end, there as the global `talvero`. */
export type Talvero = PageApi<Contract> & {
  /** Both are answered at once: the first waits for the back end, the second never leaves the page's side. */
  getLocaleData(): LocaleData;
  getPathForFile(file: object): string;
};
export type BackEnd = Handlers<Contract>;
export type ToPage = Push<Contract>;
