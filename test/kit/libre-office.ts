import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, parse } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { writeProfile } from '../../src/main/library/convert/libre-office.ts';
import { temporaryFolder } from './temporary-folder.ts';

const PROGRAM = '/usr/bin/soffice';
/** For the `skip` of tests that need it. Wine would see the one of Linux, but can't run it. */
const isInstalled = process.platform !== 'win32' && existsSync(PROGRAM);
export const NO_LIBRE_OFFICE = isInstalled ? false : 'LibreOffice is not installed';

/**
 * What LibreOffice makes of each document, in their order. It takes seconds to start, so give it all of a test at once.
 * The target may name a filter: "csv:Text - txt - csv (StarCalc):59,34,76".
 */
export async function officeConverts(
  target: string,
  documents: Record<string, Uint8Array>,
): Promise<Buffer[]> {
  const folder = temporaryFolder();
  const input = join(folder, 'in');
  const output = join(folder, 'out');
  mkdirSync(input);
  for (const [name, bytes] of Object.entries(documents)) writeFileSync(join(input, name), bytes);
  const names = Object.keys(documents);
  const profile = join(folder, 'profile');
  await writeProfile(profile, []); // else as it is installed
  const { stdout, stderr } = await promisify(execFile)(
    PROGRAM,
    [
      `-env:UserInstallation=${pathToFileURL(profile)}`,
      ...['--headless', '--convert-to', target, '--outdir', output, ...names.map(name => join(input, name))],
    ],
    { env: { ...process.env, SAL_USE_VCLPLUGIN: 'svp' }, timeout: 120_000 },
  );
  return names.map(name => {
    const result = join(output, `${parse(name).name}.${target.split(':', 1)[0]}`);
    if (!existsSync(result)) throw new Error(`LibreOffice refused ${name}: ${stdout}${stderr}`);
    return readFileSync(result);
  });
}

/** The words of each document as LibreOffice reads it. */
export const officeTexts = async (documents: Record<string, Uint8Array>): Promise<string[]> =>
  (await officeConverts('txt:Text (encoded):UTF8', documents)).map(text =>
    text.toString('utf8').replace(/^\ufeff/, ''),
  );
