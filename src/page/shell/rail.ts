/** The counts on the rail's buttons; called after unread counts or tasks changed. */
export function updateRailBadges() {}
