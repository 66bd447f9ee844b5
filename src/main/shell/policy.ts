import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fields } from '../../shared/fields.ts';

/** What the IT department may decide for every user of a computer. */
interface DeployPolicy {
  autostart?: boolean;
  /** False forbids AI in the cloud. */
  cloudAi?: boolean;
}

/** The IT department's wishes; a missing or broken file has none. */
export function readDeployPolicy(programData = process.env.ProgramData || 'C:\\ProgramData'): DeployPolicy {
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
