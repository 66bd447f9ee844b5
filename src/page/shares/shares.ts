/**
 * Documents that colleagues let each other read. `remote/` is what others share, inside the Documents screen; `own/`
 * is what this computer shares: its dialog, opened from the settings, and the question whether somebody may look.
 */
import { addPanel } from '../documents/panels.ts';
import { followRequests } from './own/approval.ts';
import { setUpSharing } from './own/dialog.ts';
import { colleagues } from './remote/panel.ts';

export function setUpShares() {
  addPanel('colleagues', colleagues);
  setUpSharing();
  void followRequests();
}
