/** The page's half of the desktop host. */
export {};
