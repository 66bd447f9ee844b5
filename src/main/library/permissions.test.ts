import assert from 'node:assert/strict';
import { test } from 'node:test';
import { copyPermissions } from './permissions.ts';

const FILE = '\\\\server\\Kế toán\\Lương (2027).xlsx';
const DONE = '\r\n\r\nSuccessfully processed 1 files; Failed processing 0 files\r\n';

for (const [what, listing, isCopied] of [
  ['of its folder alone', `${FILE} VP\\Ke toan:(I)(M)\r\n   NT AUTHORITY\\SYSTEM:(I)(F)${DONE}`, false],
  ['for one colleague more', `${FILE} VP\\Ánh:(R,W)\r\n   VP\\Ke toan:(I)(M)${DONE}`, true],
  ['that shut one colleague out', `${FILE} VP\\Ke toan:(I)(M)\r\n   VP\\Ánh:(DENY)(Rc,RA)${DONE}`, true],
  ['that nobody may read', '', false],
] as const)
  test(`on Windows a file with permissions ${what} ${isCopied ? 'keeps them' : 'costs no time'}`, async () => {
    const runs: (string | undefined)[][] = [];
    await copyPermissions(FILE, 'new', async (program, args, env) => {
      runs.push([/\w+(?=$|\.exe$)/.exec(program)?.[0], env?.TALVERO_FROM ?? args[0], env?.TALVERO_TO]);
      return runs.length === 1 ? listing : '';
    });
    assert.deepEqual(runs, [['icacls', FILE, undefined], ...(isCopied ? [['powershell', FILE, 'new']] : [])]);
  });
