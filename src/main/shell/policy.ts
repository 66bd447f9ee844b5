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
const PROGRAM_DATA = ['C:\\ProgramData', process.env.ProgramData || 'C:\\ProgramData'];

/** The IT department's wishes. Of several files the first one holds, but none allows what another one forbids. */
export function readDeployPolicy(folders: readonly string[] = PROGRAM_DATA): DeployPolicy {
  const policies = folders.map(readPolicyIn);
  const isForbidden = policies.some(({ cloudAi }) => cloudAi === false);
  return Object.assign({}, ...policies.reverse(), isForbidden && { cloudAi: false });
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
