import { entriesOf, Op, placeMember } from '../../shared/bridge/entry.ts';
import { contract } from '../../shared/bridge/index.ts';
import type { Answers } from './answers.ts';

/** The user hears that what was pressed works only in the program. */
export class NotInDemo extends Error {}

const no = (): never => {
  throw new NotInDemo();
};

/** The library has no sample data yet. */
const fm = {};
for (const [name, entry] of entriesOf(contract.fm)) if (entry instanceof Op) placeMember(fm, name, no);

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
  jiraIssues: no,
  ocr: {},
  fm: fm as Answers['fm'],
} satisfies Partial<Answers>;
