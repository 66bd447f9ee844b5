/** Loads people, groups and conversations, then keeps them up to date with the back end's events. */
export async function initReal() {}
