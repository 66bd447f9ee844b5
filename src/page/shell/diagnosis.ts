/** Checks the network and shows what it found; `sweep` also greets every address of the own range. */
export async function openDiagnosis(_options: { sweep?: boolean } = {}) {}

/** Counts a device that was heard while a sweep runs. */
export function countSweptPeer(_deviceId: string) {}
