import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { TestContext } from 'node:test';
import type { Computer } from './network.ts';

type End = { path: string } | { host: string; port: number | string };

const PROGRAM = `
  const [from, to] = process.argv.slice(1).map(end => JSON.parse(end));
  const { connect, createServer } = require('node:net');
  const server = createServer(near => {
    const far = connect(to);
    for (const [from, to] of [[near, far], [far, near]]) from.pipe(to).on('error', () => from.destroy());
  }).listen(from, () => console.log(server.address().port));
  process.stdin.on('end', () => process.exit()).resume();`;

/**
 * On a computer of the test's network, leads from one of its ports or files to another, until the test ends. A file
 * belongs to no network: through one, this process and that computer reach each other. Answers the port it leads from.
 */
export async function openTunnel(t: TestContext, computer: Computer, from: End, to: End): Promise<string> {
  const ends = [from, to].map(end => JSON.stringify(end));
  const [node, args] = computer.command(process.execPath, '-e', PROGRAM, ...ends);
  const tunnel = spawn(node, args, { stdio: ['pipe', 'pipe', 'inherit'] });
  t.after(() => tunnel.stdin.end());
  const [port] = await once(tunnel.stdout, 'data');
  return String(port).trim();
}
