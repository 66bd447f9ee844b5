/** The page's half of the browser host. */
export {};
