/**
 * Both ends of an engine in a process of its own: whatever a crash or a lack of memory does to it, the back end lives on.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createTurns } from '../../shared/turns.ts';

const MAX_MESSAGE = 300;

/**
 * Starts `program` with the first question. It answers one question at a time, and is ended once nobody has asked for a
 * while.
 */
export function createEngineProcess<Question extends object, Answer>(program: string, idleMs: number) {
  const inTurn = createTurns(1);
  let child: ChildProcess | undefined;
  let asked: { answer(answer: Answer): void; fail(error: Error): void } | undefined;
  let idle: NodeJS.Timeout | undefined;

  function start() {
    const started = spawn(process.execPath, [program], {
      env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' }, // Electron is Node.js when it is told so.
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
      serialization: 'advanced', // or samples would cross as text
      windowsHide: true,
    });
    let message = '';
    started.stderr!.on('data', piece => {
      if (message.length < MAX_MESSAGE) message += piece;
    });
    const over = (reason: unknown) => child === started && end(reason);
    started.on('message', answer => asked?.answer(answer as Answer));
    started.on('error', over);
    started.on('close', (code, signal) => over(`${signal ?? code} ${message.trim().slice(0, MAX_MESSAGE)}`));
    return started;
  }
  function end(reason: unknown) {
    clearTimeout(idle);
    child?.kill('SIGKILL');
    child = undefined;
    asked?.fail(new Error(`the engine has ended: ${reason}`));
  }

  async function askNow(question: Question, signal?: AbortSignal): Promise<Answer> {
    signal?.throwIfAborted();
    const cancel = () => end('cancelled');
    signal?.addEventListener('abort', cancel);
    clearTimeout(idle);
    child ??= start();
    try {
      return await new Promise<Answer>((answer, fail) => {
        asked = { answer, fail };
        child!.send(question, error => error && end(error));
      });
    } finally {
      asked = undefined;
      signal?.removeEventListener('abort', cancel);
      idle = setTimeout(end, idleMs, 'idle').unref();
    }
  }

  return {
    /** Rejects when the process ends before its answer, as it does when the signal fires. */
    ask: (question: Question, signal?: AbortSignal) => inTurn(() => askNow(question, signal)),
    /** Ends the process, unless it is at work. */
    dispose: () => void (asked || end('disposed')),
  };
}

/** The program's end. A question that it fails at ends it, so the next one finds a fresh process. */
export function answerQuestions<Question, Answer>(answer: (question: Question) => Promise<Answer>) {
  process.on('message', async question => process.send!(await answer(question as Question)));
  process.on('disconnect', () => process.exit()); // The back end is gone.
}
