import { readdirSync } from 'node:fs';

/** For the `skip` option of what fails on Wine alone, with Wine's fault; on Windows itself it would pass. */
export const exceptOnWine = (fault: string): string | false => !!process.env.WINE_HOME && `on Wine ${fault}`;

/** Windows keeps the mark of where a file came from inside of it; on Wine that is a file of its own. */
export const filesIn = (folder: string): string[] =>
  readdirSync(folder)
    .filter(name => !name.endsWith(':Zone.Identifier'))
    .sort();
