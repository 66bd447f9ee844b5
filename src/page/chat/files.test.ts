import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';

const { reasonOf } = await import('./files.ts');

for (const [reason, shown] of [
  ['Error: File not found', 'File not found'],
  ["Error invoking remote method 'acceptFile': Error: File not found", 'File not found'],
  ['incomplete', 'The download was interrupted — click the file to continue'],
  ['read ECONNRESET', 'The download was interrupted — click the file to continue'],
  ['connect EHOSTUNREACH 10.0.0.7:45456', 'The download was interrupted — click the file to continue'],
  [
    "ENOENT: no such file or directory, open 'E:\\Talvero\\a.txt'",
    "This file couldn't be saved. Is the download folder from the settings still there?",
  ],
  ['ENOSPC: no space left on device, write', 'The disk is full — free some space and try again'],
] as const)
  test(`a failed download says "${shown}" for "${reason}"`, () => {
    assert.equal(reasonOf(new Error(reason)), shown);
  });
