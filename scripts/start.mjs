// Runs the program in the foreground, also after it has erased its data and starts anew: Ctrl+C reaches each one.
import { spawn } from 'node:child_process';
import { once } from 'node:events';

/** The program ends with this code to be started again. */
const AGAIN = 75;

const { ppid } = process;
// npm's shell passes no SIGTERM on. When it ends, so does this process, and then the program.
setInterval(() => process.ppid !== ppid && process.exit(), 500).unref();
process.on('SIGINT', () => {}); // the program gets it too, and quits in order

const env = { ...process.env, TALVERO_AGAIN: String(AGAIN) };
let code = AGAIN;
while (code === AGAIN)
  [code] = await once(spawn(process.execPath, process.argv.slice(2), { env, stdio: 'inherit' }), 'exit');
process.exitCode = code ?? 1;
