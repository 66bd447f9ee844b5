/** Keeps the chats current while the page runs. */

/** Listens to the back end's events about peers, groups, messages and files; called once, after the first drawing. */
export function startLiveUpdates() {}
