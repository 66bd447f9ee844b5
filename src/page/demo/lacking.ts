import type { Answers } from './answers.ts';

/** The user hears that what was pressed works only in the program. */
export class NotInDemo extends Error {}

const no = (): never => {
  throw new NotInDemo();
};

/** Every operation that the demo has no answer to; one that is neither here nor answered doesn't compile. */
export const lacking = {
  confirmAvatar: no,
  checkUpdate: no,
  openUpdate: no,
  downloadUpdate: no,
  installUpdate: no,
  getUpdateState: no,
  skipUpdate: no,
  setUpdateEnabled: no,
  quit: no,
  jiraIssues: no,
  ocr: {},
} satisfies Partial<Answers>;

/** No message of the demo has a file. */
export const lackingFiles: Answers['fm']['recv'] = {
  readText: no,
  readBinary: no,
  readDocText: no,
  stat: no,
  locate: no,
  saveToRoot: no,
};
