import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';

const isWindows = process.platform === 'win32';
const NAMES = isWindows
  ? [
      'Microsoft\\Edge\\Application\\msedge.exe',
      'Google\\Chrome\\Application\\chrome.exe',
      'Chromium\\Application\\chrome.exe',
    ]
  : ['chromium', 'google-chrome', 'google-chrome-stable', 'microsoft-edge', 'chromium-browser'];

/** The first installed browser that can show a page as a window of its own. */
export function findBrowser(): string | null {
  const { env } = process;
  const folders = isWindows
    ? [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA]
    : (env.PATH ?? '').split(delimiter);
  for (const name of NAMES)
    for (const folder of folders) if (folder && existsSync(join(folder, name))) return join(folder, name);
  return null;
}

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  // It would still ask its makers for the time, for advice on pages, and for a few parts of itself.
  '--disable-features=NetworkTimeServiceQuerying,OptimizationHints,OptimizationGuideModelDownloading',
  '--component-updater=url-source=http://127.0.0.1:9/',
  '--disable-quic',
  // Else the page stays blank until someone answers the keyring's question for a password.
  '--password-store=basic',
  '--use-mock-keychain',
  // A call rings also in a window that nobody has clicked yet.
  '--autoplay-policy=no-user-gesture-required',
  // A window in the background still gets its calls and messages in time.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
];
/** No offers to send the page away for translation, or to keep what is typed into it. */
const PREFERENCES = {
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

/** A browser process driven over its debugging pipe: no open port, and it ends with this process. */
export class Chrome extends EventEmitter<Record<string, [params: any]>> {
  readonly exited: Promise<void>;
  #lastId = 0;
  #calls = new Map<number, { resolve: (result: any) => void; reject: (error: Error) => void }>();
  #rest: Buffer[] = [];
  #input: Writable;
  #ended = false;

  constructor(path: string, profile: string, args: string[]) {
    super();
    const preferences = join(profile, 'Default/Preferences');
    if (!existsSync(preferences)) {
      mkdirSync(join(profile, 'Default'), { recursive: true, mode: 0o700 });
      writeFileSync(preferences, JSON.stringify(PREFERENCES));
    }
    // Run by root the browser refuses its sandbox; the second flag hides the warning about that.
    const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];
    const flags = [...FLAGS, ...asRoot, `--user-data-dir=${profile}`, ...args];
    const child: ChildProcess = spawn(path, flags, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
    this.exited = new Promise(resolve => {
      child.once('exit', () => resolve());
      child.once('error', () => resolve());
    });
    void this.exited.then(() => {
      this.#ended = true;
      for (const call of this.#calls.values()) call.reject(new Error('the browser ended'));
      this.#calls.clear();
    });
    this.#input = child.stdio[3] as Writable;
    const output = child.stdio[4] as Readable;
    for (const pipe of [this.#input, output]) pipe.on('error', () => {}); // `exited` tells
    output.on('data', (data: Buffer) => this.#read(data));
  }

  /** Messages end with a zero byte. */
  #read(data: Buffer) {
    let from = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, from)) {
      this.#rest.push(data.subarray(from, end));
      from = end + 1;
      const message = JSON.parse(Buffer.concat(this.#rest.splice(0)).toString());
      const call = this.#calls.get(message.id);
      this.#calls.delete(message.id);
      if (message.method) this.emit(message.method, message.params);
      else if (message.error) call?.reject(new Error(message.error.message));
      else call?.resolve(message.result);
    }
    if (from < data.length) this.#rest.push(data.subarray(from));
  }

  send(method: string, params: object = {}, sessionId?: string): Promise<any> {
    return new Promise((resolve, reject) => {
      if (this.#ended) return reject(new Error('the browser ended'));
      const id = ++this.#lastId;
      this.#calls.set(id, { resolve, reject });
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  async end() {
    await this.send('Browser.close').catch(() => {}); // it may be ending already
    await this.exited;
  }
}
