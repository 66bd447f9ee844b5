import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { fields, isText, list, parsedJson, plainText } from '../../shared/fields.ts';
import type { JiraConfig, JiraFailure, JiraResult } from '../../shared/jira.ts';
import { DAY_MS, SECOND_MS } from '../../shared/units.ts';
import { answerText } from '../answer-text.ts';
import { replaceFileSync } from '../disk/replace-file.ts';
import type { Platform } from '../platform/types.ts';
import { isInsecureHttp, normalizeBaseUrl } from './address.ts';
import { isIssueKey } from './records.ts';

export const API = '/rest/api/2';
/** Whoever has signed in may read this, so a refusal here is one of the login. */
export const MYSELF = `${API}/myself`;
export const TIMEOUT_MS = 15 * SECOND_MS;
/** An account is locked after a few wrong passwords, so an old one is tried again only now and then. */
const NEXT_TRY_MS = DAY_MS;
/** Nobody changes their password and is back within so few seconds after Jira has taken it. */
const PROVED_MS = 3 * SECOND_MS;
const MAX_NAME = 200;
const MAX_MESSAGE = 300;
/** What Jira assigns issues by. */
const ACCOUNT = /^[\p{L}\p{N}._@+-]{1,100}$/u;

/** What the file holds; the token only as the system has protected it. */
interface Stored {
  baseUrl: string;
  auth: JiraConfig['auth'];
  username: string;
  tokenEnc: string;
  user?: string;
  account?: string;
}
type Access = Pick<Stored, 'baseUrl' | 'auth' | 'username'> & { token: string };

type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';
/** One exchange with Jira; the body is null where Jira answers without one. */
export type Call = (
  method: Method,
  path: string,
  body?: object,
  timeoutMs?: number,
) => Promise<JiraResult<{ body: unknown }>>;

export const failed = (error: JiraFailure['error'], more?: Partial<JiraFailure>): JiraFailure => ({
  ok: false,
  error,
  ...more,
});

/** The login name of an account as Jira tells it. */
export function accountOf(myself: unknown): string | undefined {
  const { name, key } = fields(myself);
  const account = plainText(name) || plainText(key);
  return ACCOUNT.test(account) ? account : undefined;
}

/** The one Jira that the user has connected. Its file is read for each call, so a change counts at once. */
export function createConnection(deps: { file: string } & Pick<Platform, 'fetch' | 'protect' | 'unprotect'>) {
  const { file } = deps;
  /** A password that Jira has refused, as it is stored. */
  let refused = { tokenEnc: '', at: 0 };
  let provedAt = 0;
  /** A small request that goes ahead of the others: an old password reaches Jira once, however many there are. */
  let proving: ReturnType<Call> | undefined;
  /** Of several attempts to connect only the last one counts, unless the user has left it. */
  let attempt = 0;

  function read(): Stored | null {
    let stored: ReturnType<typeof fields>;
    try {
      stored = fields(JSON.parse(readFileSync(file, 'utf8')));
    } catch {
      return null; // no file, or one that a new connection replaces
    }
    const baseUrl = normalizeBaseUrl(stored.baseUrl);
    const tokenEnc = plainText(stored.tokenEnc);
    if (!baseUrl || !tokenEnc) return null;
    const account = plainText(stored.account);
    return {
      baseUrl,
      auth: stored.auth === 'basic' ? 'basic' : 'pat',
      username: plainText(stored.username, MAX_NAME),
      tokenEnc,
      user: plainText(stored.user, MAX_NAME) || undefined,
      account: ACCOUNT.test(account) ? account : undefined,
    };
  }

  async function request(
    access: Access,
    method: Method,
    path: string,
    body?: object,
    timeoutMs = TIMEOUT_MS,
  ) {
    const { auth, username, token } = access;
    const secret = auth === 'basic' ? Buffer.from(`${username}:${token}`).toString('base64') : token;
    const signal = AbortSignal.timeout(timeoutMs);
    let response: Response;
    try {
      response = await deps.fetch(access.baseUrl + path, {
        method,
        headers: {
          Accept: 'application/json',
          // Jira takes no changes from browsers, and the desktop's requests name one by themselves.
          'User-Agent': 'Talvero',
          Authorization: `${auth === 'basic' ? 'Basic' : 'Bearer'} ${secret}`,
          ...(body && { 'Content-Type': 'application/json', 'X-Atlassian-Token': 'no-check' }),
        },
        body: body && JSON.stringify(body),
        signal,
        // A followed redirect turns a change into a read, which would look like success.
        redirect: 'manual',
        credentials: 'omit',
      });
    } catch {
      return failed(signal.aborted ? 'timeout' : 'network');
    }
    return readAnswer(response, method);
  }

  const call: Call = async (...asked) => {
    if (read()?.auth === 'basic' && Date.now() - provedAt > PROVED_MS) {
      proving ??= callNow('GET', MYSELF).finally(() => {
        proving = undefined;
      });
      const proof = await proving;
      if (!proof.ok) return proof;
    }
    return callNow(...asked);
  };

  const callNow: Call = async (method, path, ...more) => {
    const stored = read();
    if (!stored) return failed('notConfigured');
    const { auth, tokenEnc } = stored;
    if (tokenEnc === refused.tokenEnc && Date.now() - refused.at < NEXT_TRY_MS) return failed('unauthorized');
    const token = await deps.unprotect(tokenEnc);
    if (!token) return failed('noCrypto');
    const answer = await request({ ...stored, token }, method, path, ...more);
    if (answer.ok) provedAt = Date.now();
    else if (answer.status === 401) {
      provedAt = 0; // the user may only lack a right, which the next request finds out
      if (auth === 'basic' && path === MYSELF) refused = { tokenEnc, at: Date.now() };
    }
    return answer;
  };

  return {
    call,
    /** The user wants it: a password that Jira has refused is sent once more. */
    tryAgain() {
      refused.at = 0;
    },
    isConfigured: () => !!read(),
    /** What the page may know. */
    getConfig(): JiraConfig {
      const stored = read();
      if (!stored) return { configured: false, baseUrl: '', auth: 'pat', username: '' };
      const { baseUrl, auth, username, user } = stored;
      return { configured: true, baseUrl, auth, username, user };
    },
    /** Who the user is there. */
    account: () => read()?.account,
    userName: () => read()?.user,
    baseUrl: () => read()?.baseUrl,
    browseUrl(key: unknown): string | null {
      const stored = read();
      return stored && isIssueKey(key) ? `${stored.baseUrl}/browse/${key}` : null;
    },

    async connect(input: unknown): Promise<JiraResult<{ user: string }>> {
      const mine = ++attempt;
      const login = fields(input);
      const baseUrl = normalizeBaseUrl(login.baseUrl);
      if (!baseUrl) return failed('invalidUrl');
      if (isInsecureHttp(baseUrl) && login.allowInsecure !== true) return failed('insecureHttp');
      const auth = login.auth === 'basic' ? 'basic' : 'pat';
      const username = plainText(login.username).trim().slice(0, MAX_NAME);
      const kept = read()?.tokenEnc;
      const token = plainText(login.token).trim() || (kept && (await deps.unprotect(kept)));
      if (!token || (auth === 'basic' && !username)) return failed('unauthorized');

      const test = await request({ baseUrl, auth, username, token }, 'GET', MYSELF);
      if (!test.ok) return test;
      const tokenEnc = await deps.protect(token);
      if (!tokenEnc) return failed('noCrypto');
      if (mine !== attempt) return failed('notConfigured');
      const { displayName, name } = fields(test.body);
      const user = (plainText(displayName) || plainText(name) || username).slice(0, MAX_NAME);
      const stored: Stored = { baseUrl, auth, username, tokenEnc, user, account: accountOf(test.body) };
      mkdirSync(dirname(file), { recursive: true });
      replaceFileSync(file, JSON.stringify(stored), 0o600);
      refused = { tokenEnc: '', at: 0 };
      provedAt = Date.now();
      return { ok: true, user };
    },
    /** What is still being tested won't be connected. */
    cancel: () => void attempt++,
    disconnect() {
      attempt++;
      rmSync(file, { force: true });
    },
  };
}
export type Connection = ReturnType<typeof createConnection>;

const ERRORS: Record<number, JiraFailure['error']> = {
  400: 'invalidInput',
  401: 'unauthorized',
  403: 'forbidden',
  404: 'notFound',
};

async function readAnswer(response: Response, method: Method): Promise<JiraResult<{ body: unknown }>> {
  const { status } = response;
  if (!response.ok) {
    const message = status === 400 ? { message: wordsOf(await textOf(response)) } : {};
    // Whoever is sent elsewhere, such as to a page for signing in, has asked at another address than Jira's.
    return failed(ERRORS[status] ?? (status < 400 ? 'notFound' : 'server'), { status, ...message });
  }
  const text = status === 204 ? '' : await textOf(response);
  // Some changes are answered without a word; a page in place of an answer comes from somebody else than Jira.
  if (!text && method !== 'GET') return { ok: true, body: null };
  const body = parsedJson(text);
  return body === undefined ? failed('badResponse') : { ok: true, body };
}

/** Empty when the connection breaks, or there is no end to it: the status tells what has happened. */
const textOf = async (response: Response): Promise<string> =>
  (await answerText(response).catch(() => null)) ?? '';

function wordsOf(text: string): string {
  const { errorMessages, errors } = fields(parsedJson(text));
  const words = [...list(errorMessages), ...Object.values(fields(errors))];
  return words.filter(isText).join('; ').slice(0, MAX_MESSAGE);
}
