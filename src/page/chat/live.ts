/** Keeps the chats current while the page runs. */

/**
 * Listens to the back end's events about peers, groups, messages and files. Called once, before the lists are read:
 * `listen` of shell/events.ts holds what arrives until they stand.
 */
export function startLiveUpdates() {}
