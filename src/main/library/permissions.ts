/** On Windows a new file gets the permissions of its folder, and those given to the file that it replaces would be gone. */
import { outputOf } from '../programs.ts';
import { powershellOf } from './convert/engines.ts';
import { encodePs } from './convert/office-script.ts';

const LONGEST_MS = 10_000;
const runProgram = (program: string, args: string[], env?: NodeJS.ProcessEnv): Promise<string> =>
  outputOf(program, args, LONGEST_MS, { ...process.env, ...env });

/** Only who may do what: the owner and what is watched take rights that few have. */
const COPY = `
$text = [IO.File]::GetAccessControl($env:TALVERO_FROM, 'Access').GetSecurityDescriptorSddlForm('Access')
$rights = New-Object Security.AccessControl.FileSecurity
$rights.SetSecurityDescriptorSddlForm($text, 'Access')
[IO.File]::SetAccessControl($env:TALVERO_TO, $rights)
`;

/** Where the system refuses, the file keeps those of its folder. */
export async function copyPermissions(from: string, to: string, run = runProgram): Promise<void> {
  if (!hasOwnPermissions(await run('icacls', [from]))) return;
  const args = ['-NoProfile', '-NonInteractive', '-EncodedCommand', encodePs(COPY)];
  await run(powershellOf(process.env), args, { TALVERO_FROM: from, TALVERO_TO: to });
}

/** Few files have any, and the answer for all others is there at once. What a folder passes on is marked with "(I)". */
const hasOwnPermissions = (listing: string): boolean =>
  listing.split(/\r?\n/).some(line => /:(?:\([\w,]+\))+\s*$/.test(line) && !line.includes(':(I)'));
