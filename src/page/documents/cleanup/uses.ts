import { library } from '../library.ts';
import { recentFiles } from '../recent-files.ts';
import { sentTimes, type Uses } from './candidates.ts';

export const usesNow = (): Uses => ({ opened: recentFiles(), sent: sentTimes(library.files.values()) });
