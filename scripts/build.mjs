// Builds the application into one folder: back end, bridge scripts, page and dictionaries.
import { cpSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { build as bundle } from 'esbuild';
import { drawIcons } from './icon.mjs';
import { writeLicences } from './licences.mjs';
import { makePayroll } from './payroll.mjs';
import { makeTones } from './tones.mjs';

/** Joins the area files of a language into its flat dictionary. */
function dictionary(language) {
  const folder = join('locales', language);
  const areas = readdirSync(folder).sort();
  return Object.assign({}, ...areas.map(area => JSON.parse(readFileSync(join(folder, area), 'utf8'))));
}

const PDF_RENDERER = 'node_modules/pdfjs-dist';
const OCR_DATA = 'node_modules/@tesseract.js-data';

/** What the PDF renderer loads by itself: its worker, and what files use without holding it. */
function copyPdfRenderer(to) {
  cpSync(`${PDF_RENDERER}/legacy/build/pdf.worker.min.mjs`, join(to, 'pdf.worker.min.mjs'));
  for (const folder of ['cmaps', 'standard_fonts', 'wasm', 'iccs'])
    cpSync(`${PDF_RENDERER}/${folder}`, join(to, folder), { recursive: true });
}

/** The languages that text in pictures is read in. */
const OCR_LANGUAGES = ['vie', 'eng'];
function unpackOcrData(to) {
  mkdirSync(to, { recursive: true });
  for (const language of OCR_LANGUAGES) {
    const file = `${language}.traineddata`;
    const packed = readFileSync(`${OCR_DATA}/${language}/4.0.0_best_int/${file}.gz`);
    writeFileSync(join(to, file), gunzipSync(packed));
  }
}

/** The page asks for all its scripts at once, instead of finding one inside the other. */
function writePage(to, { outputs }) {
  const scripts = new Set();
  const add = file => {
    if (scripts.has(file)) return;
    scripts.add(file);
    for (const { path, kind } of outputs[file].imports) if (kind === 'import-statement') add(path);
  };
  for (const entry of ['src/page/first.ts', 'src/page/main.ts'])
    add(Object.keys(outputs).find(file => outputs[file].entryPoint === entry));
  const links = [...scripts].map(
    file => `    <link rel="modulepreload" href="/${file.split('/page/').at(-1)}">\n`,
  );
  const page = readFileSync('src/page/index.html', 'utf8');
  writeFileSync(join(to, 'index.html'), page.replace('  </head>', `${links.join('')}  </head>`));
}

export async function build(out = 'dist') {
  const common = { bundle: true, metafile: true, sourcemap: 'linked', logLevel: 'warning', target: 'es2023' };
  const node = { ...common, platform: 'node', packages: 'external' };
  const page = {
    ...common,
    entryNames: '[name]',
    outdir: join(out, 'page'),
    format: 'esm',
    // Large libraries are parts of their own, loaded when a document first needs one.
    splitting: true,
    chunkNames: 'parts/[name]-[hash]',
    alias: { 'pdfjs-dist': 'pdfjs-dist/legacy/build/pdf.min.mjs' },
    loader: { '.svg': 'text' },
    external: ['/assets/*'],
  };
  const jobs = [
    bundle({
      ...node,
      entryPoints: {
        index: 'src/main/index.ts',
        'document-worker': 'src/main/library/documents/worker.ts',
        'watch-worker': 'src/main/library/list/watch-worker.ts',
        'text-worker': 'src/main/content/extract/worker.ts',
        'model-worker': 'src/main/assistant/builtin/worker.ts',
        'ocr-worker': 'src/main/assistant/ocr/worker.ts',
        'speech-worker': 'src/main/assistant/speech/worker.ts',
      },
      outdir: join(out, 'main'),
      format: 'esm',
      splitting: true,
    }),
    bundle({
      ...common,
      entryPoints: ['src/bridge/socket.ts'],
      outfile: join(out, 'bridge/socket.js'),
      format: 'iife',
    }),
    bundle({
      ...node,
      entryPoints: ['src/bridge/preload.ts'],
      outfile: join(out, 'bridge/preload.cjs'),
      format: 'cjs',
    }),
    bundle({
      ...page,
      entryPoints: [
        'src/page/first.ts',
        'src/page/main.ts',
        'src/page/sheets/reader/sheet-worker.ts',
        'src/page/sheets/save/save-worker.ts',
        'src/page/sheets/formula/totals-worker.ts',
      ],
    }).then(built => {
      writePage(join(out, 'page'), built.metafile);
      return built;
    }),
    // It needs all of a library, of which the others would otherwise get more than the tenth that they use.
    bundle({ ...page, entryPoints: ['src/page/sheets/basic/library-worker.ts'] }),
  ];
  drawIcons(join(out, 'build'));
  makeTones(join(out, 'page/assets'));
  makePayroll(join(out, 'page/assets'));
  mkdirSync(join(out, 'page/locales'), { recursive: true });
  for (const language of readdirSync('locales').filter(name => !name.includes('.')))
    writeFileSync(join(out, `page/locales/${language}.json`), JSON.stringify(dictionary(language)));
  cpSync('assets/page', join(out, 'page/assets'), { recursive: true });
  copyPdfRenderer(join(out, 'page/pdf'));
  unpackOcrData(join(out, 'assets/tessdata'));
  const built = await Promise.all(jobs);
  writeLicences(join(out, 'assets/licences.txt'), [
    ...built.flatMap(({ metafile }) => Object.keys(metafile.inputs)),
    PDF_RENDERER,
    ...OCR_LANGUAGES.map(language => `${OCR_DATA}/${language}`),
  ]);
}
