import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import type { ViewerApi, ViewerHandle, ViewerOptions } from '../../src/page/viewer/contract.ts';
import type { FileViewer as Viewer } from '../../src/page/viewer/viewer.ts';
import type { FmRefusal } from '../../src/shared/bridge/library.ts';
import { borrowPage } from './demo.ts';

/** What a test finds in the page besides the page's own modules. */
declare global {
  /** The files by their names, as bytes; a test may change them, and `touch` them as another program would. */
  var shelf: Map<string, { data: Uint8Array; mtimeMs: number }>;
  var touch: (name: string, text?: string) => void;
  /** The adapter of the files. A test may put its own functions in it before it opens one. */
  var api: ViewerApi & Record<string, any>;
  /** What the host was told, in order. */
  var told: [name: string, ...news: unknown[]][];
  var handle: ViewerHandle;
  var FileViewer: typeof Viewer;
  var showFile: (name: string, options?: Partial<ViewerOptions>) => Promise<void>;
}

/** The built page with the viewer over the whole window, and the files that it shows in the page's memory. */
export async function openViewer(t: TestContext) {
  const page = await borrowPage(t);
  const contents = new Map<string, Uint8Array>();
  await page.route('**/files/*', route => {
    const name = decodeURIComponent(new URL(route.request().url()).pathname.slice('/files/'.length));
    return route.fulfill({ body: Buffer.from(contents.get(name)!) });
  });
  await page.evaluate(prepare);
  return {
    page,
    /** Puts a file on the shelf. */
    async put(name: string, content: string | Uint8Array) {
      contents.set(name, typeof content === 'string' ? Buffer.from(content) : content);
      await page.evaluate(async name => {
        const answer = await fetch(`/files/${encodeURIComponent(name)}`);
        shelf.set(name, { data: new Uint8Array(await answer.arrayBuffer()), mtimeMs: 1_790_000_000_000.25 });
      }, name);
    },
    /** Shows a file of the shelf, and settles when the viewer has. */
    show: (name: string) => page.evaluate(name => showFile(name), name),
    /** The text that the file holds now. */
    read: (name: string) =>
      page.evaluate(
        name => new TextDecoder('utf-8', { ignoreBOM: true }).decode(shelf.get(name)!.data),
        name,
      ),
  };
}
/** Settles once the file holds what the viewer shows. */
export const saved = (page: Page) => page.waitForFunction(() => !handle.isDirty());

export type OpenViewer = Awaited<ReturnType<typeof openViewer>>;

/** Types as an input method does: a letter is replaced by the next until the word stands. */
export async function compose({ page }: OpenViewer, ...steps: string[]) {
  const hand = await page.context().newCDPSession(page);
  for (const text of steps)
    await hand.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  await hand.send('Input.insertText', { text: steps.at(-1)! });
}

/** Something lies over the window for a moment, as a call that comes in does. */
export const interrupt = (page: Page) =>
  page.evaluate(() => {
    const viewer = document.querySelector<HTMLElement>('#viewer')!;
    const before = document.activeElement as HTMLElement;
    const button = document.createElement('button');
    document.body.append(button);
    viewer.inert = true;
    button.focus();
    button.remove();
    viewer.inert = false;
    before.focus();
  });

/** Runs in the page. The answers are those of the document library. */
function prepare() {
  const failure = (error: FmRefusal) => ({ ok: false as const, error });
  const write = (name: string, data: Uint8Array, expected: number | null) => {
    if (expected === null && !shelf.has(name)) shelf.set(name, { data, mtimeMs: 0 });
    const file = shelf.get(name);
    if (!file) return failure('notFound');
    if (Math.abs(file.mtimeMs - (expected ?? 0)) > 1) return failure('conflict');
    file.data = data;
    file.mtimeMs += 1000;
    return { ok: true as const, mtimeMs: file.mtimeMs };
  };
  globalThis.handle?.destroy();
  document.querySelector('#viewer')?.remove();
  const container = document.createElement('div');
  container.id = 'viewer';
  container.style.cssText = 'position:fixed;inset:0;z-index:1000;background:var(--bg-main)';
  document.body.append(container);
  const api: ViewerApi = {
    async readText(name) {
      const file = shelf.get(name);
      if (!file) return failure('notFound');
      const text = new TextDecoder().decode(file.data).replaceAll('\r\n', '\n');
      return { ok: true, text, mtimeMs: file.mtimeMs };
    },
    async readBinary(name) {
      const file = shelf.get(name);
      return file ? { ok: true, data: file.data.slice(), mtimeMs: file.mtimeMs } : failure('notFound');
    },
    writeText: async (name, text, expected) => write(name, new TextEncoder().encode(text), expected),
    writeBinary: async (name, data, expected) => write(name, data, expected),
    async stat(name) {
      const file = shelf.get(name);
      return file ? { ok: true, size: file.data.length, mtimeMs: file.mtimeMs } : failure('notFound');
    },
  };
  Object.assign(globalThis, {
    api,
    handle: undefined,
    shelf: new Map(),
    told: [],
    touch(name: string, text?: string) {
      const file = shelf.get(name)!;
      file.mtimeMs += 5000;
      if (text !== undefined) file.data = new TextEncoder().encode(text);
    },
    async showFile(name: string, options: Partial<ViewerOptions> = {}) {
      globalThis.handle?.destroy();
      const tell =
        (what: string) =>
        (...news: unknown[]) =>
          void told.push([what, ...news]);
      const file = shelf.get(name);
      globalThis.handle = await FileViewer.render(container, {
        file: { name, path: name, size: file?.data.length, mtimeMs: file?.mtimeMs },
        api: globalThis.api,
        onDirty: tell('dirty'),
        onSaved: tell('saved'),
        onCreated: tell('created'),
        onOpenFile: tell('open'),
        onRequestOpenExternal: tell('external'),
        ...options,
      });
    },
  });
}
