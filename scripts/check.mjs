// Types of each half, lint and format, the direction of imports on the page, and the same keys and placeholders in every
// language.
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, sep } from 'node:path';
import { pathToFileURL } from 'node:url';

/** Answers what a command says when it fails, or nothing. */
const run = (command, args) =>
  new Promise(done => {
    const child = spawn(join('node_modules/.bin', command), args, { shell: process.platform === 'win32' });
    const output = [];
    for (const stream of [child.stdout, child.stderr]) stream.on('data', data => output.push(data));
    child.on('close', code => done(code ? `${Buffer.concat(output)}` : ''));
  });

const placeholders = text =>
  [...text.matchAll(/\{\{(\w+)(?![\w?])/g)] // "{{n?day|days}}" shows no value
    .map(match => match[1])
    .sort()
    .join();

/** Every area file holds the same keys in every language, and keys that begin alike stand in one file. */
function textFaults() {
  const faults = [];
  const seen = new Map();
  const read = (language, area) => JSON.parse(readFileSync(`locales/${language}/${area}`, 'utf8'));
  for (const area of readdirSync('locales/en')) {
    const english = read('en', area);
    for (const group of new Set(Object.keys(english).map(key => key.split('.', 1)[0]))) {
      if (seen.has(group)) faults.push(`texts of "${group}" stand in ${seen.get(group)} and ${area}`);
      seen.set(group, area);
    }
    for (const language of readdirSync('locales').filter(name => !name.includes('.'))) {
      const texts = read(language, area);
      const missing = Object.keys(english).filter(key => !(key in texts));
      const extra = Object.keys(texts).filter(key => !(key in english));
      if (missing.length) faults.push(`${language}/${area} lacks ${missing.join(', ')}`);
      if (extra.length) faults.push(`${language}/${area} has unknown ${extra.join(', ')}`);
      for (const [key, text] of Object.entries(texts)) {
        if (key in english && placeholders(text) !== placeholders(english[key]))
          faults.push(`${language}/${area} ${key}: other placeholders than in English`);
        if (text.includes(language === 'vi' ? ' — ' : ' – '))
          faults.push(`${language}/${area} ${key}: a pause is set otherwise, see locales/terms.md`);
      }
    }
  }
  return faults;
}

/** What isn't named among the layers. */
const SCREENS = [];
/** The page from the ground up: each imports only itself and what stands before it. */
const LAYERS = [
  ['ui'],
  ['state.ts', 'people.ts', 'demo'],
  ['shell'],
  ['viewer', 'sheets'],
  ['chat'],
  SCREENS,
  ['content', 'assistant'],
  ['settings'],
  ['start.ts', 'main.ts', 'first.ts'],
];
function layerOf(path) {
  const [area] = path.split(sep);
  return LAYERS.indexOf(LAYERS.find(areas => areas.includes(area)) ?? SCREENS);
}

function importFaults() {
  const page = join('src', 'page');
  const files = readdirSync(page, { recursive: true }).filter(name => name.endsWith('.ts'));
  return files.flatMap(file => {
    const imports = readFileSync(join(page, file), 'utf8').matchAll(/(?:from|import)\s*\(?\s*'(\.[^']+)'/g);
    return [...imports]
      .map(([, path]) => join(dirname(file), path))
      .filter(path => !path.startsWith('..') && layerOf(path) > layerOf(file))
      .map(path => `${file} imports ${path}, which builds on it: see the page's table in CONTRIBUTING.md`);
  });
}

/** Several halves read the same files, and each mistake is said once; what explains it is indented below it. */
async function typeFaults() {
  const halves = ['.', 'src/main', 'src/page', 'src/bridge', 'test'];
  const said = await Promise.all(halves.map(half => run('tsc', ['-p', half])));
  return [...new Set(said.flatMap(output => output.trim().split(/\n(?!\s)/)))];
}

export async function check() {
  const [types, lint] = await Promise.all([typeFaults(), run('biome', ['check', '--error-on-warnings'])]);
  const found = { types, lint: [lint], imports: importFaults(), texts: textFaults() };
  return Object.entries(found).flatMap(([name, faults]) => {
    const said = faults.filter(Boolean).join('\n');
    return said ? [`${name}:\n${said}`] : [];
  });
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const faults = await check();
  for (const fault of faults) console.error(fault);
  process.exitCode = faults.length ? 1 : 0;
}
