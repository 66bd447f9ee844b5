/** What the system's errors say. */

const GONE = ['ENOENT', 'ENOTDIR'];

/** The system's own code, such as "EBUSY"; empty for an error that isn't the system's. */
export const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException)?.code ?? '';

/** The file, or a folder on the way to it, doesn't exist. Any other error leaves that open. */
export const isGone = (error: unknown): boolean => GONE.includes(codeOf(error));
