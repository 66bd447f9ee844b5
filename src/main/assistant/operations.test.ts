import assert from 'node:assert/strict';
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openStore } from '../../../test/kit/store.ts';
import type { StoredFile } from '../../shared/messages/kinds.ts';
import { createDocConsent } from './doc-consent.ts';
import { type AssistantParts, assistantOperations } from './operations.ts';

test('the page gets answers about whole files, and changes nothing but chats of the assistant', async t => {
  const { store, folder, add } = openStore(t);
  const asked: string[] = [];
  const ai = {
    getMode: () => 'local',
    leavesOffice: () => false,
    chat: ({ signal }: { signal: AbortSignal }) =>
      new Promise(resolve =>
        signal.addEventListener('abort', () => resolve({ ok: false, error: 'stopped' })),
      ),
    vision: async (picture: string) => ({ ok: true, text: picture.slice(0, 25) }),
    transcribe: async ({ filename, mime }: { filename: string; mime: string }) => ({
      ok: true,
      text: filename + mime,
    }),
    async embed([text]: string[]) {
      asked.push(text!);
      return { ok: false, error: 'ai.err.http' };
    },
  };
  const operations = assistantOperations({
    store,
    ai,
    now: () => 1,
    wakeEmbedder() {},
    questions: { cancelAll() {} },
    ocr: { recognize: async (path: string) => ({ ok: true, text: path, confidence: 1 }) },
    speech: { transcribe: async () => ({ ok: true, text: 'nói' }) },
    consent: createDocConsent({ flags: store, ai }),
  } as unknown as AssistantParts);

  const place = (id: string, kind: 'image' | 'voice', size: number, file: Partial<StoredFile> = {}) => {
    const path = join(folder, `${id}.png`);
    writeFileSync(path, '');
    truncateSync(path, size);
    const whole = { fileId: id, name: '', size, mime: '', fstate: 'done', received: size, path } as const;
    add({ id, kind, file: { ...whole, ...file } });
  };
  const writing = operations.ai.chatStream('s', { messages: [] });
  operations.ai.chatCancel('another');
  operations.ai.chatCancel('s');
  assert.deepEqual(await writing, { ok: false, error: 'stopped' });

  const MIB = 2 ** 20;
  place('picture', 'image', 20 * MIB);
  place('huge', 'image', 20 * MIB + 1);
  place('empty', 'image', 0);
  place('coming', 'image', 9, { fstate: 'downloading' });
  place('gone', 'image', 9, { path: join(folder, 'nowhere.png') });
  place('voice', 'voice', 3);
  place('long', 'voice', 25 * MIB + 1);
  place('arriving', 'voice', 3, { fstate: 'downloading' });

  const said = (answer: { ok: boolean; error?: string; text?: string }) => answer.text ?? answer.error;
  const results = {
    picture: 'data:image/png;base64,AAA',
    huge: 'ai.err.ocrFail',
    empty: 'ai.err.ocrFail',
    coming: 'ai.err.ocrNoImage',
    gone: 'ai.err.ocrNoImage',
    voice: 'ai.err.ocrNoImage',
    unknown: 'ai.err.ocrNoImage',
  };
  for (const [id, expected] of Object.entries(results))
    assert.equal(said(await operations.ocr.vision(id)), expected, id);
  assert.equal(said(await operations.ocr.image('coming')), 'ai.err.ocrNoImage');
  assert.equal(said(await operations.ocr.image('picture')), join(folder, 'picture.png'));
  assert.equal(said(await operations.transcribeVoice('voice')), 'voice.webmaudio/webm');
  assert.equal((await operations.voiceAudioBytes('voice'))?.length, 3);
  for (const id of ['long', 'arriving', 'picture']) {
    assert.equal(said(await operations.transcribeVoice(id)), 'ai.err.transcribeNoAudio', id);
    assert.equal(await operations.voiceAudioBytes(id), null, id);
  }
  assert.equal(said(await operations.sttTranscribePcm([0, 1])), 'ai.err.transcribeNoAudio');
  assert.equal(said(await operations.sttTranscribePcm(new Float32Array(2))), 'nói');

  assert.deepEqual(operations.ai.docCloudSet('true'), { always: false });
  assert.deepEqual(operations.ai.docCloudSet(true), operations.ai.docCloudGet());
  const { id } = await operations.createAiChat();
  await operations.deleteAiChat('binh');
  await operations.renameAiChat(id, ' ');
  assert.deepEqual([store.getMessages('binh').length, store.getAiChats()[0]?.name], [8, '']);
  assert.deepEqual(await operations.deleteAiChat(id), []);

  assert.deepEqual(await operations.searchSemantic(' k '), []);
  assert.deepEqual(await operations.searchSemantic(' kho '), []);
  assert.deepEqual(asked, ['kho']);
});
