import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fields } from '../../shared/fields.ts';

/** What the IT department may decide for every user of a computer. */
interface DeployPolicy {
  autostart?: boolean;
  /** False forbids AI in the cloud. */
  cloudAi?: boolean;
}

/** Where Windows keeps it, and where the program was told that this is: anybody can start it with another folder. */
const PROGRAM_DATA = ['C:\\ProgramData', process.env.ProgramData || ''];

/** The IT department's wishes. Of two files the stricter one holds. */
export function readDeployPolicy(...given: (string | undefined)[]): DeployPolicy {
  const folders = given.some(Boolean) ? given : PROGRAM_DATA;
  const policies = folders.flatMap(folder => (folder ? [readPolicyIn(folder)] : []));
  const forbidden = policies.find(({ cloudAi }) => cloudAi === false);
  return Object.assign({}, ...policies.reverse(), forbidden && { cloudAi: false });
}

/** A missing or broken file has none. */
function readPolicyIn(programData: string): DeployPolicy {
  try {
    const text = readFileSync(join(programData, 'Talvero', 'policy.json'), 'utf8');
    // Windows' own editors put a mark in front.
    const { autostart, cloudAi } = fields(JSON.parse(text.replace(/^\uFEFF/, '')));
    return {
      ...(typeof autostart === 'boolean' && { autostart }),
      ...(typeof cloudAi === 'boolean' && { cloudAi }),
    };
  } catch {
    return {};
  }
}
