/** Stands among the types of a drop in the browser that held a folder: no `File` tells that of itself. */
export const WITH_FOLDER = 'application/x-talvero-folder';
