/** Right click and menu key on a message of the timeline `#messages`. */
export function setUpMessageMenu() {}
