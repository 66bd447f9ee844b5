/** The one player and the one recorder of the page. */

export function playVoice(_messageId: string) {}
export function stopVoicePlayback() {}
/** True while this message plays and isn't paused; the voice card draws its button from it. */
export const isVoicePlaying = (_messageId: string): boolean => false;

export function canRecordVoice(): boolean {
  return false;
}
export async function startVoiceRecording() {}
export function stopVoiceRecording(_cancel: boolean) {}
