// Others' work that is built into the program, with the notices that have to come along.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const PACKAGE = /^.*node_modules\/(@[^/]+\/)?[^/]+/;
const NOTICE = /^(licen[cs]e|copying|notice)/i;
/** Without a notice of their own, but from the project of the engine that reads them. */
const ENGINE = 'node_modules/tesseract.js-core';
const isOcrData = folder => folder.includes('/@tesseract.js-data/');

function noticeOf(folder) {
  const { name, version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  const from = isOcrData(folder) ? ENGINE : folder;
  const texts = readdirSync(from)
    .filter(file => NOTICE.test(file))
    .map(file => readFileSync(join(from, file), 'utf8').trim());
  if (!texts.length) throw new Error(`${name} can't be given away: it has no file with its licence`);
  return [`${name} ${version}`, ...texts].join('\n\n');
}

/** `sources` are the files that went in, among them those of packages. */
export function writeLicences(to, sources) {
  const folders = new Set(sources.map(source => PACKAGE.exec(source)?.[0]).filter(Boolean));
  mkdirSync(dirname(to), { recursive: true });
  const notices = [...folders].sort().map(noticeOf);
  writeFileSync(to, `${notices.join(`\n\n${'='.repeat(80)}\n\n`)}\n`);
}
