/** A program of its own: it watches the root that it is started for, and tells of changes there. See `watchRemote`. */
import { watchTree } from './watch.ts';

/** First that it watches the root, then each change. */
export interface WatchNews {
  isReady?: true;
  path?: string;
  isNew?: boolean;
}
const tell = (news: WatchNews) => process.send!(news);

process.on('disconnect', () => process.exit()); // this also keeps it running
watchTree(process.argv[2]!, {
  onChange: (path, isNew) => tell({ path, isNew }),
  onFailure: () => process.exit(1),
});
tell({ isReady: true });
