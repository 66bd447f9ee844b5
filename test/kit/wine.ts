/** For the `skip` option of what fails on Wine alone, with Wine's fault; on Windows itself it would pass. */
export const exceptOnWine = (fault: string): string | false => !!process.env.WINE_HOME && `on Wine ${fault}`;
