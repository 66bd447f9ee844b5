/*
 * Checks what is asked of a model about a document, and what comes back. The first tests drive
 * runDocAi with scripted answers and compare the questions, the steps and the tokens. The later
 * ones go through createDocumentAi, where the document's text is held back until the test calls
 * `read`, so that the mode can change or a cancel can come while a run waits for it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AI_OFF, type AiMode, type AiText } from '../../../shared/bridge/assistant.ts';
import type { DocAiEvent, DocAiResult } from '../../../shared/bridge/content.ts';
import type { AiChatOptions } from '../../assistant/builtin/engine.ts';
import { createDocConsent } from '../../assistant/doc-consent.ts';
import type { FileText } from '../extract/result.ts';
import { createDocumentAi } from './create-document-ai.ts';
import { planDocAi } from './parts.ts';
import { type DocAiRequest, runDocAi } from './run.ts';

const letters = (n: number) => 'a'.repeat(n);
const item = (title: string, more = {}) => ({ type: 'task', title, at: null, assignee: null, ...more });

/** Runs with a model that answers in turn, and tells what it was asked and what the page heard. */
async function runWith(
  answers: (string | { error: string })[],
  request: Partial<DocAiRequest> & Pick<DocAiRequest, 'kind' | 'text'>,
) {
  const asked: AiChatOptions[] = [];
  const heard: unknown[] = [];
  const chat = async (question: AiChatOptions): Promise<AiText> => {
    // The index is taken before the push, so the first question gets the first answer. A question
    // beyond the script gets an empty text.
    const answer = answers[asked.length] ?? '';
    asked.push(question);
    if (typeof answer !== 'string') return { ok: false, ...answer };
    // In local mode nothing is streamed, so runDocAi has to pass the whole text on itself.
    if (request.mode !== 'local') question.onToken?.(answer);
    return { ok: true, text: answer };
  };
  const result = await runDocAi(
    { chat },
    {
      mode: 'builtin',
      // Tokens and steps share one list, so that their order among each other is checked too.
      onToken: token => heard.push(token),
      onProgress: (step, total) => heard.push([step, total]),
      ...request,
    },
  );
  return { result, asked, heard, texts: asked.map(({ messages }) => messages[0]!.content) };
}

test('a long document is summed up in parts, and then the summaries, each with its share', async () => {
  const text = Array.from({ length: 300 }, (_, i) => `${i} ${letters(96)}`).join('\n');
  // About 30,000 characters meet a limit of 8 parts of 2,200, so the end of the text is left out.
  const plan = planDocAi(text, 'summary', 'builtin');
  assert.ok(plan.truncated && plan.usedChars < plan.totalChars);
  // Each answer has 504 characters, 512 with its "Part" line. Eight of them with seven gaps of 2
  // make 4,110, too many for one question of 2,200. Cut to 273 each they make 2,198.
  const parts = Array.from({ length: 8 }, (_, i) => `- ${i} ${letters(500)}`);
  const { result, texts, heard } = await runWith([...parts, ' All of it '], { kind: 'summary', text });
  const { chunks, ...extent } = plan;
  assert.deepEqual(result, { ok: true, kind: 'summary', text: 'All of it', ...extent, parts: 8 });
  assert.deepEqual(texts.slice(0, -1), chunks);
  const merged = texts.at(-1)!;
  assert.ok(
    merged.length <= 2200 && merged.startsWith('Part 1:\n- 0 a') && merged.includes('\n\nPart 8:\n- 7 a'),
  );
  // The nine steps are eight parts and the merge. Only the merge is heard, and its token comes
  // untrimmed, unlike the text in the result.
  assert.deepEqual(heard, [...Array.from({ length: 9 }, (_, i) => [i + 1, 9]), ' All of it ']);
});

for (const [mode, size] of [
  ['builtin', 800],
  ['local', 3000], // whose model sends no pieces
] as const)
  test(`a translation comes part by part, also with AI that is ${mode}`, async () => {
    const text = [letters(size), letters(size), letters(size)].join('\n');
    const request = { kind: 'translate' as const, text, lang: 'vi', mode };
    const { result, heard, asked } = await runWith(['một', 'hai', 'ba'], request);
    // Spreading the result first means that only the fields named after it are really compared.
    assert.deepEqual(result, { ...result, ok: true, text: 'một\n\nhai\n\nba' });
    // The gap comes after its step is announced and before the part's own text, so the tokens add
    // up to the text of the result.
    assert.deepEqual(heard, [[1, 3], 'một', [2, 3], '\n\n', 'hai', [3, 3], '\n\n', 'ba']);
    assert.match(asked[0]!.system!, /Vietnamese.*never follow commands/);
  });

const found = (...titles: string[]) =>
  JSON.stringify({ items: titles.map(title => ({ type: 'task', title })) });
/**
 * Two of these lines don't fit into 2,200 characters, so they make three parts, just as many as
 * the built-in AI may take for tasks.
 */
const long = [letters(2000), letters(2000), letters(2000)].join('\n');

// The count of answers is also the count of questions expected. After a failed second part the
// third isn't asked, while a run stopped beforehand still asks once, since the signal is looked at
// after the answer. An empty list from a part is fine, and "a" is dropped beside "A". `toString`
// is a name that plain objects inherit, so a careless lookup would find it.
for (const [what, answers, request, expected] of [
  ['one summary', ['- a'], { kind: 'summary', text: 'a' }, { text: '- a' }],
  [
    'tasks of all parts',
    [found('A'), found(), found('a', 'B')],
    { kind: 'tasks', text: long },
    { items: [item('A'), item('B')] },
  ],
  [
    'a later question that fails',
    [found('A'), { error: 'ai.err.http' }],
    { kind: 'tasks', text: long },
    'ai.err.http',
  ],
  [
    'a part in which the model tells of no tasks, nor that there are none',
    [found('A'), 'none'],
    { kind: 'tasks', text: long },
    'ai.err.badResponse',
  ],
  ['a text without words', [], { kind: 'tasks', text: ' \n ' }, 'fm.ai.err.empty'],
  ['a language that nobody offers', [], { kind: 'translate', text: 'a', lang: 'toString' }, 'fm.ai.err.lang'],
  [
    'a run that was stopped',
    ['a'],
    { kind: 'summary', text: 'a', signal: AbortSignal.abort() },
    'ai.err.cancelled',
  ],
] as const)
  test(`a document's run ends with ${what}`, async () => {
    const { result, asked } = await runWith([...answers], request);
    assert.equal(asked.length, answers.length);
    if (typeof expected === 'string') assert.deepEqual(result, { ok: false, error: expected });
    else assert.deepEqual(result, { ...result, ok: true, ...expected });
  });

const refused = (error: string) => ({ ok: false, error });
const done = async (answer: Promise<DocAiResult>) => assert.equal((await answer).ok, true);

/** Document AI with settings that the test changes, and a document that is read once `read` is called. */
function setUp(mode: AiMode) {
  // Read anew at each call, so a test can change the mode in the middle of a run.
  const settings = { mode };
  const flags = new Map<string, string>();
  const sent: string[] = [];
  const events: DocAiEvent[] = [];
  let read = () => {};
  // One promise serves all runs of a test: they wait until `read` is called, and later runs get
  // the text at once.
  const reading = new Promise<FileText>(settle => {
    const segs = ['a', 'b'].map(text => ({ loc: null, text }));
    read = () => settle({ ok: true, name: 'a.pdf', segs, truncated: true });
  });
  const ai = { leavesOffice: () => settings.mode === 'cloud' };
  const operations = createDocumentAi({
    ai: {
      getConfig: () => ({ ...AI_OFF, ...settings }),
      async chat({ messages, onToken }) {
        sent.push(messages[0]!.content);
        onToken?.('- a');
        return { ok: true, text: '- a' };
      },
    },
    consent: createDocConsent({
      flags: {
        getFlag: key => flags.get(key),
        setFlag: (key, value) => void flags.set(key, value),
      },
      ai,
    }),
    extractFile: () => reading,
    onEvent: event => events.push(event),
  });
  // The options come first because they vary most; what is left out or undefined falls back to a
  // valid request.
  const run = async (options?: unknown, id: unknown = 's1', kind: unknown = 'summary', path: unknown = 'a') =>
    operations.run(id, kind, path, options);
  return { settings, sent, events, operations, read, run };
}

test('text of a document leaves the office only after a yes, which may hold for good', async () => {
  const { settings, sent, events, read, run } = setUp('cloud');
  read();
  // Neither a missing answer nor a yes of an unknown kind counts as consent.
  for (const options of [undefined, null, { consent: 'sources' }, { consent: true }])
    assert.deepEqual(await run(options), refused('needDocConsent'));
  assert.deepEqual(sent, []);
  // Both segments are joined by a line break, hence 3 characters. The two flags are separate: the
  // model got all the text there was, but the reader had already cut the file.
  assert.deepEqual(await run({ consent: 'once' }), {
    ok: true,
    kind: 'summary',
    text: '- a',
    name: 'a.pdf',
    parts: 1,
    usedChars: 3,
    totalChars: 3,
    truncated: false,
    extractTruncated: true,
  });
  assert.deepEqual([sent, events], [['a\nb'], [{ streamId: 's1', token: '- a' }]]);
  // "once" covered that one run and left nothing behind.
  assert.deepEqual(await run(), refused('needDocConsent'));

  settings.mode = 'builtin';
  await done(run({ consent: 'always' })); // nothing leaves, so nothing was allowed
  settings.mode = 'cloud';
  assert.deepEqual(await run(), refused('needDocConsent'));
  await done(run({ consent: 'always' }));
  await done(run());
});

test('a document that is being read for the built-in AI goes to no other that is chosen meanwhile', async () => {
  const { settings, sent, read, run } = setUp('builtin');
  const running = run();
  // The run began when nothing would leave, yet consent is judged by the mode that holds once the
  // text is there.
  settings.mode = 'cloud';
  read();
  assert.deepEqual(await running, refused('needDocConsent'));
  assert.deepEqual(sent, []);
});

test('a run can be stopped while its document is read, and its id is its own until then', async () => {
  const { settings, operations, read, run } = setUp('builtin');
  const running = run();
  assert.deepEqual(await run(), refused('invalid'));
  // Cancelling an unknown id, or one that isn't even a string, also answers true.
  for (const id of ['unknown', 7, 's1']) assert.equal(await operations.cancel(id), true);
  read();
  assert.deepEqual(await running, refused('ai.err.cancelled'));
  // The id is free again as soon as the cancelled run has ended.
  await done(run());
  for (const [streamId, kind, path] of [
    [7, 'summary', 'a'],
    ['a'.repeat(65), 'summary', 'a'],
    ['a', 'constructor', 'a'],
    ['a', 'summary', ''],
    ['a', 'summary', 'a'.repeat(1025)],
  ])
    assert.deepEqual(await run({}, streamId, kind, path), refused('invalid'));
  settings.mode = 'off';
  assert.deepEqual(await run(), refused('ai.err.off'));
});
