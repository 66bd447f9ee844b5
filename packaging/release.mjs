// Makes the Windows installer and the file that tells installed programs about it: npm run release
import { existsSync } from 'node:fs';
import { pack } from './pack.mjs';

const runtime = 'packaging/vc_redist.x64.exe';
if (!existsSync(runtime)) throw new Error(`${runtime} is missing: see "A release" in CONTRIBUTING.md`);
await pack('--win --publish never');
