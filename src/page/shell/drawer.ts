export function openDrawer() {}
export function closeDrawer() {}
/** Shows the own device in the drawer's head and on the rail. */
export function applyMe() {}
