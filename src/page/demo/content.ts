/** Made-up answers about the text inside the demo's documents; nothing is read, and nothing is sent anywhere. */

import type {
  DocAiResult,
  DocIndexStatus,
  DocSearchHit,
  documentAi,
  index,
} from '../../shared/bridge/content.ts';
import type { Push } from '../../shared/bridge/entry.ts';
import type { FmFile } from '../../shared/bridge/library.ts';
import { isReadable } from '../../shared/file-formats.ts';
import { addDays, isoDay } from '../ui/moment.ts';
import { type Answers, wait } from './answers.ts';

const STEP_MS = 350;
const STEPS = 12;
const SEARCH_MS = 250;
const PASSAGES = 3;

const OFF: DocIndexStatus = {
  enabled: false,
  roots: [],
  files: 0,
  chunks: 0,
  skipped: 0,
  errors: 0,
  pending: 0,
  done: 0,
  total: 0,
  lastRunAt: 0,
  running: false,
  current: null,
  paused: null,
  embedder: null,
  limitHit: false,
  problems: [],
};

export function indexAnswers(
  { onProgress }: Push<typeof index>,
  listFiles: () => Promise<FmFile[]>,
): Answers<typeof index> {
  let status = OFF;
  /** Counts the runs: an older one has ended. */
  let runs = 0;
  function tell(change: Partial<DocIndexStatus>) {
    status = { ...status, ...change };
    onProgress(status);
  }
  const chosenFiles = async () =>
    (await listFiles()).filter(({ rootId, ext }) => status.roots.includes(rootId) && isReadable(ext));

  async function run() {
    const own = ++runs;
    const { enabled, roots } = status;
    if (!enabled || !roots.length) return tell({ ...OFF, enabled, roots });
    const files = await chosenFiles();
    const total = files.length;
    for (let done = 0; done < total && own === runs; done += Math.ceil(total / STEPS)) {
      const progress = { done, total, pending: total - done, current: files[done]!.name };
      tell({ ...OFF, enabled, roots, embedder: 'builtin', running: true, ...progress });
      await wait(STEP_MS);
    }
    if (own !== runs) return;
    const problems = files
      .slice(0, total > 2 ? 2 : 0)
      .map(({ name }, i) => ({ name, reason: i ? 'tooBig' : 'encrypted' }));
    const read = total - problems.length;
    tell({
      running: false,
      current: null,
      pending: 0,
      done: total,
      lastRunAt: Date.now(),
      files: read,
      chunks: read * PASSAGES,
      problems,
      ...(problems.length && { skipped: 1, errors: 1 }),
    });
  }
  function change(change: Partial<DocIndexStatus>) {
    tell(change);
    void run();
    return { ok: true as const, status };
  }

  return {
    status: () => status,
    setEnabled: enabled => change({ enabled }),
    setRoots: roots => change({ roots }),
    reindex: () => change({}),
    clear: () => change(OFF),
    async search(query) {
      await wait(SEARCH_MS);
      const files = (await chosenFiles()).slice(0, 40);
      const results = files.filter((_, i) => i % 7 === 0).map((file, i) => sampleHit(file, query, i));
      return { ok: true, mode: 'semantic', results, indexedFiles: status.files };
    },
  };
}

const SENTENCES = [
  'Hai bên thống nhất giá trị hợp đồng đã gồm thuế và chi phí vận chuyển đến kho của bên mua',
  'Các phòng gửi số liệu cho phòng kế toán trước ngày 25 hằng tháng',
  'Kế hoạch quý này ưu tiên khách hàng cũ, chi phí quảng cáo giữ như quý trước',
  'Nhân viên mới được hướng dẫn về an toàn lao động trong tuần đầu tiên',
];

function sampleHit({ id: fileId, path, name, ext, rootId }: FmFile, query: string, i: number): DocSearchHit {
  const words = query.trim().split(/\s+/).slice(0, 4);
  const before = `… ${SENTENCES[i % SENTENCES.length]} (`;
  const places: Record<string, DocSearchHit['loc']> = {
    pdf: { k: 'page', n: i + 2 },
    xlsx: { k: 'sheet', n: 1, name: 'Sheet1' },
    pptx: { k: 'slide', n: 3 },
  };
  const text = words.join(' ');
  const score = 0.9 - i / 10;
  return {
    fileId,
    path,
    name,
    ext,
    rootId,
    score,
    cos: score,
    lex: 0,
    loc: places[ext] ?? null,
    snippet: `${before}${text}) …`,
    hl: [[before.length, before.length + text.length]],
  };
}

const WORD_MS = 25;
const FIND_MS = 500;

export function documentAiAnswers({ onEvent }: Push<typeof documentAi>): Answers<typeof documentAi> {
  const stopped = new Set<string>();
  const answer = (result: Partial<DocAiResult>, name: string, chars: number): DocAiResult => ({
    ok: true,
    kind: 'summary',
    parts: 1,
    truncated: false,
    extractTruncated: false,
    name,
    usedChars: chars,
    totalChars: chars,
    demo: true,
    ...(result as object),
  });
  return {
    async run(streamId, kind, path, { lang } = {}) {
      const name = path.split(/[\\/]/).at(-1)!;
      if (kind === 'tasks') {
        await wait(FIND_MS);
        return answer({ kind, items: sampleItems() }, name, 1200);
      }
      const text = kind === 'summary' ? sampleSummary(name) : sampleTranslation(name, lang);
      for (const token of text.split(/(?<=\s)(?=\S)/)) {
        await wait(WORD_MS);
        if (stopped.delete(streamId)) return { ok: false, error: 'ai.err.cancelled' };
        onEvent({ streamId, token });
      }
      return answer({ kind, text }, name, text.length);
    },
    cancel(streamId) {
      stopped.add(streamId);
      return true;
    },
  };
}

const REAL = 'The real result comes from the AI of the desktop app.';
const sampleSummary = (name: string) =>
  `- This is a demo summary of “${name}”.\n- Nothing of the document was read or sent anywhere.\n- ${REAL}`;
const sampleTranslation = (name: string, lang = 'en') =>
  `[${lang}] This is a simulated translation of “${name}”. ${REAL}`;

function sampleItems() {
  const at = `${isoDay(addDays(undefined, 3))}T09:00`;
  return [
    { type: 'task' as const, title: 'Gửi báo giá đã sửa cho khách', at: null, assignee: 'Thảo' },
    { type: 'event' as const, title: 'Họp duyệt kế hoạch quý', at, assignee: null },
  ];
}
