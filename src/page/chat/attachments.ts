/** Files dropped anywhere on the window. */
export function setUpFileDrop() {}
/** The system's file dialog, for the open chat. */
export async function attachFiles() {}
