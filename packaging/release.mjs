// Makes the Windows installer and the file that tells installed programs about it: npm run release
import { pack } from './pack.mjs';

await pack('--win --publish never');
