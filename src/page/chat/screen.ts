/** The fixed parts of the chat screen; each feature draws into its own region. */

/** Draws the regions of `#chatColumn` and `#chatView` and listens to them. */
export function setUpChatScreen() {}
