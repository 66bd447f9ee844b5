/*
 * Drives the AI client through its public calls, with settings held in a map, a stand-alone
 * imitation of the built-in AI and small local HTTP servers. The tests follow a setting from input
 * to storage, a request from the chosen mode to the server, and an answer back to a result with
 * either a text, vectors or an error key. Several of them guard where keys and documents may go,
 * so they also count requests that must not arrive. Each call of the opening helper starts with
 * fresh state, while a test may change the returned map or set to steer what happens next.
 */
import assert from 'node:assert/strict';
import dns from 'node:dns/promises';
import type { RequestListener } from 'node:http';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { openAiServer } from '../../../test/kit/ai-server.ts';
import { openHttpServer } from '../../../test/kit/http-server.ts';
import { isPrivateAiUrl } from '../../shared/private-address.ts';
import type { Platform } from '../platform/types.ts';
import type { Flags } from '../shell/flags.ts';
import type { BuiltinAi } from './builtin/engine.ts';
import { createAi } from './client.ts';
import { applyCloudPolicy } from './config.ts';
import { createDocEmbedder } from './doc-embedder.ts';

/**
 * Settings are given without their "ai." prefix, but `kept` holds them with it, as the client
 * stores them. Entries in `platform` replace the defaults, such as `protect` or `fetch`.
 */
function openAi(settings: Record<string, string> = {}, platform: Partial<Platform> = {}) {
  const kept = new Map(Object.entries(settings).map(([name, value]) => [`ai.${name}`, value]));
  const ready = new Set<string>();
  // Its vectors are [1] for any text, so a result of [[1]] shows that the built-in AI answered and
  // no server did.
  const builtin = {
    ready: kind => ready.has(kind),
    chat: async () => ({ ok: true, text: 'built in' }),
    embed: async texts => ({ ok: true, vectors: texts.map(() => [1]) }),
  } satisfies Partial<BuiltinAi>;
  const flags: Flags = { getFlag: key => kept.get(key), setFlag: (key, value) => void kept.set(key, value) };
  const ai = createAi({
    flags,
    builtin,
    // Angle brackets play the encryption: "new" is stored as "<new>", and a text without brackets
    // can't be read back.
    protect: async text => `<${text}>`,
    unprotect: async text => /^<(.*)>$/.exec(text)?.[1] ?? null,
    ...platform,
  });
  return { ai, flags, kept, ready, docEmbedder: createDocEmbedder({ ai, builtin }) };
}
const question = { messages: [{ role: 'user' as const, content: 'Chào' }] };

test('the settings hold what is allowed, and the key only protected', async () => {
  // The lock wins over the stored mode when settings are read: "cloud" comes out as "local". A key
  // still stored in plain text counts as set.
  const { ai, kept } = openAi({ policyLockCloud: '1', mode: 'cloud', cloudKey: 'old' });
  assert.deepEqual([ai.getConfig().mode, ai.getConfig().cloudKeySet], ['local', true]);
  // The lock is no setting of the user's, so sending it along with the mode changes nothing.
  assert.equal((await ai.setConfig({ mode: 'cloud', policyLockCloud: '0' })).mode, 'local');
  assert.equal((await ai.setConfig({ mode: 'anything', localUrl: ' http://ai/v1 ' })).mode, 'off');
  assert.equal(ai.getConfig().localUrl, 'http://ai/v1');
  // A missing scheme becomes http for the local server and https for the cloud. A URL parser alone
  // would take "localhost:" in "localhost:1234/v1" for the scheme.
  const { localUrl, localModel, cloudUrl } = await ai.setConfig({
    localUrl: 'localhost:1234/v1',
    localModel: 'llama3.1',
    cloudUrl: 'ai.example/v1',
  });
  assert.deepEqual(
    [localUrl, localModel, cloudUrl],
    ['http://localhost:1234/v1', 'llama3.1', 'https://ai.example/v1'],
  );
  assert.equal((await ai.setConfig({ localUrl: '', cloudKey: ' new ' })).localUrl, '');
  // An empty key means no change, unlike an empty address, which clears the old one. Input that
  // isn't an object changes nothing either, so "<new>" must still be there below.
  await ai.setConfig({ cloudKey: '' });
  await ai.setConfig('nonsense');
  assert.deepEqual([kept.get('ai.cloudKeyEnc'), kept.get('ai.cloudKey')], ['<new>', '']);
  assert(!JSON.stringify(ai.getConfig()).includes('new'));
});

test('the IT department forbids the cloud, and allows it again', () => {
  const { ai, flags } = openAi({ mode: 'cloud' });
  // A policy that doesn't mention the cloud leaves the last decision in force. The chosen mode
  // outlives the lock, so "cloud" is back once it is allowed.
  const lockedAfter = [{ cloudAi: false }, {}, { cloudAi: true }, {}].map(policy => {
    applyCloudPolicy(flags, policy);
    return ai.getConfig().policyLockCloud;
  });
  assert.deepEqual([lockedAfter, ai.getMode()], [[true, true, false, false], 'cloud']);
});

test('a cloud that is forbidden is none of the office’s servers', async () => {
  // The mode says "local", but the address is a public one. Under the lock, that counts as the
  // cloud and is refused for chat and vectors alike.
  const { ai } = openAi({ mode: 'local', localUrl: 'https://ai.example/v1', policyLockCloud: '1' });
  assert.deepEqual(await ai.chat(question), { ok: false, error: 'ai.err.policy' });
  assert.deepEqual(await ai.embed(['x']), { ok: false, error: 'ai.err.policy' });
});

test('a key that the system cannot protect is not kept, and the user hears of it', async () => {
  // Protection can fail in two ways, by giving null or by rejecting, and both must end the same.
  for (const protect of [async () => null, async () => Promise.reject(new Error('no keyring'))]) {
    const { ai, kept } = openAi({}, { protect });
    const { keyNotKept, cloudKeySet } = await ai.setConfig({
      cloudKey: 'secret',
      cloudUrl: 'https://ai.example/v1',
    });
    assert.deepEqual([keyNotKept, cloudKeySet], [true, false]);
    // Searches all stored values, so the key can't have slipped into another setting or the plain
    // one.
    assert(![...kept.values()].some(value => value.includes('secret')));
  }
});

test('the address of a server is completed where it only answers under its version', async t => {
  const { url } = await openAiServer(t);
  const address = url.replace('/v1', '');
  // The bare address is completed with "/v1" and the result is stored. An address that already has
  // a path stays as typed, even though nothing answers there.
  for (const [localUrl, isFound, kept] of [
    [address, true, url],
    [`${address}/ai`, false, `${address}/ai`],
  ] as const) {
    const { ai } = openAi({ mode: 'local', localUrl });
    assert.deepEqual([(await ai.ping()).ok, ai.getConfig().localUrl], [isFound, kept]);
  }
});

test('a key goes only to the server that it was typed in for', async t => {
  const [first, second] = [await openAiServer(t), await openAiServer(t)];
  const { ai } = openAi({ mode: 'cloud', cloudUrl: first.url, cloudKeyEnc: '<old>' });
  // Without a second argument the key is undefined, which is no new key. The header is read from
  // the last call that this very server received.
  const keySentTo = async ({ url, calls }: typeof first, cloudKey?: string) => {
    const { cloudKeySet } = await ai.setConfig({ cloudUrl: url, cloudKey });
    await ai.chat(question);
    return [cloudKeySet, calls.at(-1)?.headers.authorization];
  };
  assert.deepEqual(await keySentTo(second), [false, undefined]);
  // Going back to the first server makes its key usable again: it was held back, not deleted.
  assert.deepEqual(await keySentTo(first), [true, 'Bearer old']);
  assert.deepEqual(await keySentTo(second, 'new'), [true, 'Bearer new']);
  // Only one key is stored. The one typed for the second server has replaced "old", so nothing is
  // left for the first.
  assert.deepEqual(await keySentTo(first), [false, undefined]);
});

test('of several changes the last one holds, however long the system takes to protect a key', async () => {
  // Receives the resolver of the pending protection, so the test decides when the key is ready.
  let protectedAtLast = (_: string) => {};
  const protect = () => new Promise<string>(resolve => (protectedAtLast = resolve));
  const { ai } = openAi({}, { protect });
  const first = ai.setConfig({ mode: 'cloud', cloudUrl: 'https://ai.example/v1', cloudKey: 'secret' });
  const second = ai.setConfig({ mode: 'off' });
  // Lets the first change get as far as asking for protection. Resolved any earlier, the call
  // would reach the empty function and the changes would never settle.
  await null;
  protectedAtLast('<secret>');
  await Promise.all([first, second]);
  // The late key is still stored, but its change must not bring back the mode "cloud" over the
  // later "off".
  assert.deepEqual([ai.getMode(), ai.getConfig().cloudKeySet], ['off', true]);
});

test('speaks with a server as it expects, and protects the key of an older version', async t => {
  const server = await openAiServer(t);
  const { ai, kept } = openAi({
    mode: 'cloud',
    cloudUrl: `${server.url}//`,
    cloudKey: 'old',
    cloudModel: 'm',
  });
  const tokens: string[] = [];
  const answer = await ai.chat({
    ...question,
    system: 'Be kind',
    json: true,
    // With JSON wanted, no tokens are reported even to a listener, and the body below has no field
    // that asks for streaming.
    onToken: token => tokens.push(token),
  });
  assert.deepEqual([answer, tokens], [{ ok: true, text: 'Chào' }, []]);
  const [call] = server.calls;
  assert.equal(call!.headers.authorization, 'Bearer old');
  // The whole body is compared, so any additional field would fail the test.
  assert.deepEqual(call!.body, {
    model: 'm',
    messages: [{ role: 'system', content: 'Be kind' }, ...question.messages],
    response_format: { type: 'json_object' },
  });
  // Using the old plain key was enough to store it protected and blank the plain entry.
  assert.deepEqual([kept.get('ai.cloudKeyEnc'), kept.get('ai.cloudKey')], ['<old>', '']);

  // The emoji takes two UTF-16 units, and the slice leaves half of it. Such a lone half must reach
  // the server as U+FFFD.
  const embedded = await ai.embed(['một 😀'.slice(0, -1), 'hai']);
  assert.equal(embedded.ok && embedded.vectors.length, 2);
  assert.deepEqual(server.calls[1]!.body.input, ['một \ufffd', 'hai']);
  assert.deepEqual(await ai.embed([]), { ok: true, vectors: [] });
  const heard = await ai.transcribe({ bytes: new TextEncoder().encode('voice') });
  assert.deepEqual(heard, { ok: true, text: 'Xin chào' });
  // The model and file name are defaults, since only bytes were given. The s flag lets the dots
  // cross the line breaks of the multipart body.
  assert.match(server.calls[2]!.body, /whisper-1.*filename="audio.webm".*voice/s);
  // Chat, vectors and speech make three; the empty list was answered without a request.
  assert.equal(server.calls.length, 3);
});

/** Answers every request in its own way, and counts them. */
async function openStrangeServer(t: TestContext, answer: RequestListener) {
  let count = 0;
  const localUrl = await openHttpServer(t, (request, response) => {
    count++;
    // Drops a body that the handler ignores. Data starts to flow only after this turn, so a
    // handler that wants the body has to start reading at once.
    request.resume();
    answer(request, response);
  });
  return { localUrl, requests: () => count };
}
const json =
  (value: unknown): RequestListener =>
  (_, response) =>
    void response.end(JSON.stringify(value));

test('only what is encrypted may take the system’s way through a proxy', async t => {
  const asked: string[] = [];
  // Stands for the system's own network access. The plain http server is reached without it, so
  // its address must be missing from the list.
  const fetch = (async (url: string) => {
    asked.push(url);
    return Response.json({ choices: [{ message: { content: 'Chào' } }] });
  }) as typeof globalThis.fetch;
  const { url } = await openAiServer(t);
  await openAi({ mode: 'local', localUrl: url }, { fetch }).ai.chat(question);
  await openAi({ mode: 'cloud', cloudUrl: 'https://ai.example/v1' }, { fetch }).ai.chat(question);
  assert.deepEqual(asked, ['https://ai.example/v1/chat/completions']);
});

test('whatever a server does, a call ends with a reason', async t => {
  const trap = await openStrangeServer(t, json({ choices: [{ message: { content: 'caught' } }] }));
  // Sends blanks, one MiB after the other, until the connection fails. The call can end with
  // "badResponse" only if the client limits how much it reads.
  const endless: RequestListener = (_, response) => {
    const more = (error?: Error | null) => void (error || response.write(Buffer.alloc(2 ** 20, ' '), more));
    more();
  };
  // The error is the last part of an "ai.err." key. Without a time limit of its own, a case leaves
  // the client to its default.
  const cases: [why: string, answer: RequestListener, error: string, timeoutMs?: number][] = [
    ['an error', (_, response) => void response.writeHead(500).end('{}'), 'http'],
    ['a wrong key', (_, response) => void response.writeHead(401).end('{}'), 'key'],
    ['a wrong model', (_, response) => void response.writeHead(404).end('{}'), 'model'],
    ['too many requests', (_, response) => void response.writeHead(429).end('{}'), 'busy'],
    ['a model that is being loaded', (_, response) => void response.writeHead(503).end('{}'), 'busy'],
    ['a redirect', (_, response) => void response.writeHead(302, { location: trap.localUrl }).end(), 'http'],
    ['a page', (_, response) => void response.end('<html>'), 'badResponse'],
    ['no answer in it', json({ choices: [] }), 'badResponse'],
    ['null', json(null), 'badResponse'],
    ['nothing said', json({ choices: [{ message: { content: ' \n' } }] }), 'badResponse'],
    ['only thoughts', json({ choices: [{ message: { content: '<think>Hm</think>' } }] }), 'badResponse'],
    ['an endless answer', endless, 'badResponse'],
    ['silence', () => {}, 'timeout', 50],
    ['half an answer', (_, response) => void response.write('{'), 'timeout', 50],
    ['a closed line', request => void request.socket.destroy(), 'network'],
  ];
  // Keeps the expected failures out of the test's output.
  t.mock.method(console, 'error', () => {});
  for (const [why, answer, error, timeoutMs] of cases) {
    const { localUrl } = await openStrangeServer(t, answer);
    const { ai } = openAi({ mode: 'local', localUrl });
    assert.deepEqual(await ai.chat({ ...question, timeoutMs }), { ok: false, error: `ai.err.${error}` }, why);
  }
  // The redirect pointed here, so a request would mean that the client had followed it with the
  // user's messages.
  assert.equal(trap.requests(), 0);

  const silent = await openStrangeServer(t, () => {});
  const { ai } = openAi({ mode: 'local', localUrl: silent.localUrl });
  const abort = new AbortController();
  const asked = ai.chat({ ...question, signal: abort.signal });
  // Stopping by the caller must be told apart from a timeout or a broken line.
  abort.abort();
  assert.deepEqual(await asked, { ok: false, error: 'ai.err.cancelled' });
});

test('a server that knows no wish for JSON is asked without it', async t => {
  t.mock.method(console, 'error', () => {});
  // Refuses with 400 as long as the wish for JSON is in the body. The two requests counted below
  // are the refused one and its repetition without the wish.
  const { localUrl, requests } = await openStrangeServer(t, async (request, response) => {
    const { response_format: format } = JSON.parse(await text(request));
    response.writeHead(format ? 400 : 200);
    response.end(JSON.stringify({ choices: [{ message: { content: '{}' } }] }));
  });
  const { ai } = openAi({ mode: 'local', localUrl });
  assert.deepEqual(await ai.chat({ ...question, json: true }), { ok: true, text: '{}' });
  assert.equal(requests(), 2);
});

test('an answer that its server has cut off is no whole one', async t => {
  // There are two ways to be cut: the server says so with "length", or the client itself shortens
  // 99,999 characters to 50,000 although the server said "stop".
  for (const [content, reason, text] of [
    ['Một', 'length', 'Một'],
    ['a'.repeat(99_999), 'stop', 'a'.repeat(50_000)],
  ]) {
    const { localUrl } = await openStrangeServer(
      t,
      json({ choices: [{ message: { content }, finish_reason: reason }] }),
    );
    const answer = await openAi({ mode: 'local', localUrl }).ai.chat(question);
    assert.deepEqual(answer, { ok: true, text, isCut: true });
  }
});

test('vectors come in the order of their texts', async t => {
  // Each vector holds its own index, so sorting the answer 2, 0, 1 by index must give [0], [1],
  // [2].
  const data = [2, 0, 1].map(index => ({ index, embedding: [index] }));
  for (const [answer, expected] of [
    [{ data }, { ok: true, vectors: [[0], [1], [2]] }],
    [{ data: [{ embedding: 'x' }] }, { ok: false, error: 'ai.err.badResponse' }],
  ]) {
    const { localUrl } = await openStrangeServer(t, json(answer));
    assert.deepEqual(await openAi({ mode: 'local', localUrl }).ai.embed(['a', 'b', 'c']), expected);
  }
});

test('each mode answers what it can', async () => {
  const audio = { bytes: new Uint8Array() };
  // With this address, speech and vectors are refused as unsupported, although the mode and the
  // address are set.
  const restricted = { mode: 'cloud', cloudUrl: 'https://api.anthropic.com/v1' };
  const cases: [
    flags: Record<string, string>,
    error: string,
    call: (opened: ReturnType<typeof openAi>) => unknown,
  ][] = [
    [{}, 'off', ({ ai }) => ai.ping()],
    [{ mode: 'local' }, 'noUrl', ({ ai }) => ai.chat(question)],
    [{ mode: 'cloud' }, 'noUrl', ({ ai }) => ai.embed(['x'])],
    [{ mode: 'builtin' }, 'visionUnsupported', ({ ai }) => ai.vision('data:', '')],
    [{ mode: 'builtin' }, 'transcribeUnsupported', ({ ai }) => ai.transcribe(audio)],
    [restricted, 'transcribeUnsupported', ({ ai }) => ai.transcribe(audio)],
    [restricted, 'embedUnsupported', ({ ai }) => ai.embed(['x'])],
  ];
  for (const [flags, error, call] of cases)
    assert.deepEqual(await call(openAi(flags)), { ok: false, error: `ai.err.${error}` });
  // Once the built-in embedder is ready, it serves the cloud mode too, whether the server can't
  // make vectors or can't be reached.
  for (const cloudUrl of [restricted.cloudUrl, 'http://127.0.0.1:1/v1']) {
    const { ai, ready } = openAi({ mode: 'cloud', cloudUrl });
    ready.add('embed');
    assert.deepEqual(await ai.embed(['x']), { ok: true, vectors: [[1]] });
  }
  // Nothing is marked as ready here, and the ping still succeeds.
  assert.deepEqual(await openAi({ mode: 'builtin' }).ai.ping(), { ok: true });
});

test('knows which servers stand in the office', () => {
  const inside = `192.168.1.20:8080 172.31.0.5 100.64.0.1 10.0.0.1 127.1 169.254.1.1 [::1] [fd12::1] [fe80::1] gpu
    localhost ai.localhost GPU.Corp ai.home.arpa`;
  // 172.32 and 100.128 lie just past their blocks. [fd::1] begins with 00fd, not fd00, and some
  // names only look like a private address at their start.
  const outside = `172.32.0.1 100.128.0.1 203.0.113.5 0.0.0.0 [2001:db8::1] [fd::1] ai.example notcorp.vn
    192.168.1.20.ai.example fd12.example ai.lan.example ai.`;
  for (const host of inside.split(/\s+/)) assert(isPrivateAiUrl(`http://${host}/v1`), host);
  for (const host of outside.split(/\s+/)) assert(!isPrivateAiUrl(`http://${host}/v1`), host);
  for (const text of ['', 'gpu', 'file:///etc']) assert(!isPrivateAiUrl(text), text);
});

test('what is meant for the office goes nowhere else, whoever answers for its name', async t => {
  t.mock.method(console, 'error', () => {});
  const server = await openAiServer(t);
  // A name instead of a number, so the client has to look up an address before it connects.
  const { ai } = openAi({ mode: 'local', localUrl: server.url.replace('127.0.0.1', 'localhost') });
  // The name still looks private, but its address is public. The client must judge the address
  // too, and send nothing.
  const { mock } = t.mock.method(dns, 'lookup', async () => [{ address: '203.0.113.5', family: 4 }]);
  assert.deepEqual(await ai.chat(question), { ok: false, error: 'ai.err.network' });
  assert.equal(server.calls.length, 0);
  // A lookup that never settles shows that the time limit covers this step as well.
  mock.mockImplementation(() => new Promise<never>(() => {}));
  assert.deepEqual(await ai.chat({ ...question, timeoutMs: 50 }), { ok: false, error: 'ai.err.timeout' });
  mock.restore();
  assert.equal((await ai.chat(question)).ok, true);
});

test('documents get their vectors in the office, or wait', async t => {
  const server = await openAiServer(t);
  const local = { mode: 'local', localUrl: server.url, localModel: 'e5' };
  // Here the reasons come without the "ai.err." prefix, and no embedder is returned at all. The
  // cloud mode is among them: documents wait and are not sent there.
  const paused: [flags: Record<string, string>, error: string][] = [
    [{}, 'aiOff'],
    [{ mode: 'builtin' }, 'noModel'],
    [{ mode: 'cloud' }, 'cloudNoLocal'],
    [{ mode: 'local' }, 'noUrl'],
    [{ mode: 'local', localUrl: 'https://ai.example/v1' }, 'localNotPrivate'],
  ];
  for (const [flags, error] of paused) assert.deepEqual(openAi(flags).docEmbedder(), { error });

  const { ai, ready, docEmbedder } = openAi(local);
  const embedder = docEmbedder();
  assert('key' in embedder);
  // The key is made of the mode, the address and the model, so changing one of them gives another
  // key.
  assert.equal(embedder.key, `local:${server.url}#e5`);
  assert.equal((await embedder.embed(['x'])).ok, true);
  // The cloud now has the very same address, yet the embedder made earlier must refuse. It goes by
  // the mode at the time of the call, and the count stays at 1.
  await ai.setConfig({ mode: 'cloud', cloudUrl: server.url });
  assert.deepEqual(await embedder.embed(['secret']), { ok: false, error: 'ai.err.off' });
  assert.equal(server.calls.length, 1);
  ready.add('embed');
  const builtin = docEmbedder();
  // The mode is still "cloud", but a ready built-in model lets documents go on.
  assert.equal('key' in builtin && builtin.key, 'builtin:bge-m3-Q4_K_M.gguf');
});
