/** Reading a large old Word file, beside LibreOffice making a new one of it. */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import { createLegacyConverter } from '../../src/main/library/convert/converter.ts';
import { readDocTextWith } from '../../src/main/library/documents/read-doc-text.ts';
import { createWorkers } from '../../src/main/library/documents/run-worker.ts';
import { checkRecv } from '../../src/main/library/gate.ts';
import { type Block, buildStructuredDocx } from '../../src/shared/office/write-docx.ts';
import { NO_LIBRE_OFFICE, officeConverts } from '../kit/libre-office.ts';
import { temporaryFolder } from '../kit/temporary-folder.ts';

const SIZE = 10 * 2 ** 20;
const LINE = 'Điều khoản này được hai bên thoả thuận và ký kết tại văn phòng, có hiệu lực từ ngày ký';

/** A contract of many pages: numbered lines, a heading and a table now and then. */
function* contract(): Generator<Block> {
  for (let line = 0; line * 2 * (LINE.length + 20) < SIZE; line++)
    if (line % 40 === 0) yield { t: 'p', text: `Chương ${line / 40}`, h: 1 };
    else if (line % 40 === 20) yield { t: 'table', rows: Array(4).fill([`Khoản ${line}`, LINE, 'Bên A']) };
    else yield { t: 'p', text: `${line}. ${LINE}` };
}

/** Of the processes that this one has started, in MB. */
const memoryOfChildren = () =>
  readFileSync(`/proc/self/task/${process.pid}/children`, 'utf8')
    .trim()
    .split(' ')
    .filter(pid => pid)
    .map(pid => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0) / 1024);

async function measure() {
  const folder = temporaryFolder();
  const path = join(folder, 'contract.doc');
  const [doc] = await officeConverts('doc', { 'a.docx': await buildStructuredDocx(contract()) });
  writeFileSync(path, doc!);
  const read = readDocTextWith(
    checkRecv,
    createWorkers(join(process.env.TALVERO_BUILD!, 'main/document-worker.js')),
  );

  let memory = 0;
  const watch = setInterval(() => {
    memory = Math.max(memory, ...memoryOfChildren());
  }, 10);
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const times: number[] = [];
  for (let round = 0; round < 5; round++) {
    const start = performance.now();
    const answer = await read(path);
    times.push(performance.now() - start);
    if (!answer.ok || answer.truncated) throw new Error('it was not read');
  }
  delays.disable();
  clearInterval(watch);

  const start = performance.now();
  const converted = await createLegacyConverter({
    locale: () => 'vi',
    cacheDir: join(folder, 'cache'),
  }).convert(path, 'docx');
  const office = performance.now() - start;
  if (!converted.ok) throw new Error(converted.code);

  const ours = Math.min(...times);
  const megabytes = (doc!.length / 2 ** 20).toFixed(1);
  console.log(
    `Reading a .doc of ${megabytes} MiB`.padEnd(44),
    `${ours.toFixed()} ms`.padStart(10),
    `   goal <= ${(office / 10).toFixed()} ms   LibreOffice converts it in ${office.toFixed()} ms`,
  );
  console.log(
    'Memory of its process, longest block of ours'.padEnd(44),
    `${memory.toFixed()} MB, ${(delays.max / 1e6).toFixed()} ms   goal: bounded, <= 50 ms`,
  );
}

if (NO_LIBRE_OFFICE) console.log(`Reading a .doc: not measured, ${NO_LIBRE_OFFICE}`);
else await measure();
