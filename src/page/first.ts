/** The page's first script: the others find what was remembered as soon as they run. */
import { loadRemembered } from './ui/storage.ts';

await loadRemembered().catch(error => console.error('[page]', error));
await import('./main.ts');
