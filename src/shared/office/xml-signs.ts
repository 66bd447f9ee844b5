/** What XML is made of, as the scanners compare it: codes of characters, which are bytes as well. */
export const LT = 60; // <
export const GT = 62; // >
export const SLASH = 47;
export const BANG = 33; // !
export const QUESTION = 63;
export const QUOTE = 34; // "
export const APOSTROPHE = 39;
export const EQUALS = 61;
export const COLON = 58;
export const DASH = 45;
export const BRACKET = 91; // [
export const BRACKET_END = 93; // ]
