import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { LOCALES } from '../shared/texts.ts';
import { application, choosePlatform, profileOf } from './platform/index.ts';
import type { AppWindow } from './platform/types.ts';

const platform = await choosePlatform(profileOf(process.argv));
let window: AppWindow | undefined;
if (!(await platform.lock(() => void window?.show()))) {
  console.log('Talvero is already running.');
  process.exit(0);
}
await platform.ready;
const dictionary = (locale: string) =>
  JSON.parse(readFileSync(join(application, `page/locales/${locale}.json`), 'utf8'));
window = platform.openWindow(
  {
    title: 'Talvero',
    icon: join(application, 'build/icon.png'),
    width: 1120,
    height: 740,
    minWidth: 800,
    minHeight: 520,
    colors: { overlay: '#ffffff', symbols: '#111827', background: '#eaf0ed' },
    hidden: process.argv.includes('--hidden'),
    root: join(application, 'page'),
    localeData: () => ({
      locale: 'vi',
      dicts: Object.fromEntries(LOCALES.map(locale => [locale, dictionary(locale)])),
    }),
    media: () => null,
  },
  {},
);
