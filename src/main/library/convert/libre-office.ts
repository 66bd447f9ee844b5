/** LibreOffice without a window, in a profile of its own, so that the user's own LibreOffice is never touched. */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ConvTarget } from '../../../shared/bridge/library.ts';
import type { Locale } from '../../../shared/texts.ts';

type Setting = [path: string, name: string, value: string];

/** A profile that no version has used yet begins with tests of drawing, which take longer than most documents. */
const USED_BEFORE: Setting = ['/org.openoffice.Setup/Product', 'ooSetupLastVersion', '99.0'];

const SCRIPTING = '/org.openoffice.Office.Common/Security/Scripting';
const NETWORK = '/org.openoffice.Inet/Settings';
/**
 * A document may name pictures, styles and other parts anywhere in the network. Blocking untrusted links keeps back only
 * some of them, so every request is also sent to a proxy that isn't there.
 */
const SAFE: Setting[] = [
  [SCRIPTING, 'BlockUntrustedRefererLinks', 'true'],
  [SCRIPTING, 'DisableMacrosExecution', 'true'],
  [SCRIPTING, 'MacroSecurityLevel', '3'],
  [NETWORK, 'ooInetProxyType', '1'],
  [NETWORK, 'ooInetHTTPProxyName', '127.0.0.1'],
  [NETWORK, 'ooInetHTTPProxyPort', '9'],
  [NETWORK, 'ooInetHTTPSProxyName', '127.0.0.1'],
  [NETWORK, 'ooInetHTTPSProxyPort', '9'],
  [NETWORK, 'ooInetNoProxy', ''],
];

/**
 * Days that have no format of their own are written as in a region. That of the user's account is often the USA, with the month
 * first. Vietnamese ones would have their months in full, for which few columns have room.
 */
const REGIONS: Record<Locale, string> = { vi: 'en-GB', en: 'en-GB', pt: 'pt-BR', th: 'th-TH', id: 'id-ID' };

export const settingsFor = (locale: Locale): Setting[] => [
  ...SAFE,
  ['/org.openoffice.Setup/L10N', 'ooSetupSystemLocale', REGIONS[locale]],
];

export async function writeProfile(profile: string, settings: Setting[]): Promise<void> {
  const items = [USED_BEFORE, ...settings].map(
    ([path, name, value]) =>
      `<item oor:path="${path}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`,
  );
  const folder = join(profile, 'user');
  await mkdir(folder, { recursive: true });
  await writeFile(
    join(folder, 'registrymodifications.xcu'),
    `<?xml version="1.0" encoding="UTF-8"?>\n<oor:items xmlns:oor="http://openoffice.org/2001/registry" xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">${items.join('')}</oor:items>\n`,
  );
}

/**
 * Many programs and web sites save a page and call it .doc. LibreOffice writes such a page as a Word file only when it's
 * told how; all others it writes so anyway.
 */
const FILTERS: Record<ConvTarget, string> = {
  docx: 'docx:MS Word 2007 XML',
  xlsx: 'xlsx',
  pptx: 'pptx',
};

export const libreOfficeArguments = (job: {
  profile: string;
  target: ConvTarget;
  outFolder: string;
  input: string;
}): string[] => [
  `-env:UserInstallation=${folderUrl(job.profile)}`,
  '--headless',
  '--invisible',
  '--norestore',
  '--nologo',
  '--nodefault',
  '--nolockcheck',
  '--nofirststartwizard',
  '--convert-to',
  FILTERS[job.target],
  '--outdir',
  job.outFolder,
  job.input,
];

/** Stricter than most URLs: LibreOffice would take a "$" in it for the name of a variable. */
function folderUrl(path: string): string {
  const [first, ...rest] = path.replaceAll('\\', '/').replace(/^\/+/, '').split('/');
  const start = /^[a-z]:$/i.test(first!) ? first : encodeURIComponent(first!);
  return `file:///${[start, ...rest.map(encodeURIComponent)].join('/')}`;
}
