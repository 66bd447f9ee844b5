import { join } from 'node:path';
import about from '../../../package.json' with { type: 'json' };
import type { Platform } from './types.ts';

/** The built application: back end, page, bridge and `build/icon.png` lie in it. */
export const application = join(import.meta.dirname, '..');

/** The name behind "--profile=". It becomes a folder, so a name that would leave its place counts as none. */
export function profileOf(args: string[]): string {
  const name = args.find(arg => arg.startsWith('--profile='))?.split('=')[1] ?? '';
  return /^\.*$|[/\\:\0]/.test(name) ? '' : name;
}

/** Await this before anything else: the desktop must be told some things before it is ready. */
export async function choosePlatform(profile: string): Promise<Platform> {
  // Outside of its own program the package would try to download it.
  if (process.versions.electron)
    return (await import('./electron/host.ts')).electronPlatform({ profile, application });
  const { browserPlatform } = await import('./browser/host.ts');
  return browserPlatform({ version: about.version, profile, application });
}
