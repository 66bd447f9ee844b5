/** Search in the open chat (bar `#msgSearch`) and across chats (results in `#msgResults` under the list). */

export function setUpSearch() {}
export function toggleMsgSearch() {}
export function closeMsgSearch() {}

/** On every input of the sidebar's search field, outside the notes mode. */
export function updateGlobalSearch(_query: string) {}
/** For modes that don't show the chat list. */
export function hideGlobalSearch() {}
