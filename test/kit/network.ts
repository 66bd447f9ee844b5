import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { TestContext } from 'node:test';

/** As root plain namespaces do; other users get some inside one of their own. */
const isRoot = process.getuid?.() === 0;
const OWN_USER = isRoot ? [] : ['-U', '--preserve-credentials'];

/** Why tests can't have a network of their own here, for their `skip` option. */
export const withoutNetwork: string | false = (() => {
  if (process.platform !== 'linux') return 'needs the network namespaces of Linux';
  try {
    execFileSync('unshare', [...(isRoot ? [] : ['-r']), '-n', 'ip', 'link'], { stdio: 'ignore' });
    return false;
  } catch {
    return 'this user may not make network namespaces';
  }
})();

/** One machine of the network: it has its own address, and programs run on it. */
export interface Computer {
  readonly address: string;
  /** The command line that runs a program on this computer. */
  command(program: string, ...args: string[]): [program: string, args: string[]];
  pullCable(): void;
  plugCable(): void;
  /** What leaves the computer gets only through a narrow line, of about a megabyte a second, or through the cable again. */
  useNarrowLine(isNarrow: boolean): void;
  /** Like a new lease of the router. */
  changeAddress(address: string): void;
}

/**
 * An office network of its own, which nothing outside can see: a switch, and computers at 10.77.0.1 and up. The
 * machine's processes end with the test's process, and the network with them.
 */
export async function openNetwork(t: TestContext) {
  const machines: ChildProcess[] = [];
  t.after(async () => {
    for (const machine of machines) {
      machine.kill('SIGKILL');
      if (machine.exitCode === null && machine.signalCode === null) await once(machine, 'exit');
    }
  });
  const within = (machine: ChildProcess): string[] => [
    'nsenter',
    '-t',
    String(machine.pid),
    ...OWN_USER,
    '-n',
  ];
  /** Changes a machine's network, with all lines in one process. */
  const ip = (machine: ChildProcess, ...lines: string[]) => {
    const [program, ...args] = [...within(machine), 'ip', '-batch', '-'];
    execFileSync(program!, args, { input: lines.join('\n'), stdio: ['pipe', 'ignore', 'inherit'] });
  };

  async function start(): Promise<ChildProcess> {
    const first = machines[0];
    const inside = first && !isRoot ? ['nsenter', '-t', String(first.pid), ...OWN_USER] : [];
    const command = [
      ...inside,
      'unshare',
      ...(first || isRoot ? [] : ['-r']),
      '-n',
      'sh',
      '-c',
      'echo; exec cat',
    ];
    // It waits for input that never comes, and so for the end of this process.
    const machine = spawn(command[0]!, command.slice(1), { stdio: ['pipe', 'pipe', 'inherit'] });
    await once(machine.stdout!, 'data');
    machines.push(machine);
    return machine;
  }

  const hub = await start();
  ip(hub, 'link add switch type bridge', 'link set switch up');

  return {
    async addComputer(): Promise<Computer> {
      const machine = await start();
      const port = `port${machines.length}`;
      let address = '';
      ip(
        hub,
        `link add ${port} type veth peer name eth0 netns ${machine.pid}`,
        `link set ${port} master switch up`,
      );
      // An address that appears by itself a second later would look to the browser like another network.
      ip(machine, 'link set lo up', 'link set eth0 addrgenmode none');
      const computer: Computer = {
        get address() {
          return address;
        },
        command(program, ...args) {
          const [first, ...rest] = [...within(machine), program, ...args];
          return [first!, rest];
        },
        pullCable: () => ip(hub, `link set ${port} down`),
        plugCable: () => ip(hub, `link set ${port} up`),
        useNarrowLine(isNarrow) {
          const rate = isNarrow ? ['tbf', 'rate', '8mbit', 'burst', '64kb', 'latency', '400ms'] : [];
          const change = isNarrow ? 'replace' : 'delete';
          const [program, args] = computer.command('tc', 'qdisc', change, 'dev', 'eth0', 'root', ...rate);
          execFileSync(program, args);
        },
        changeAddress(next) {
          ip(
            machine,
            ...(address ? [`address del ${address}/24 dev eth0`] : []),
            `address add ${next}/24 broadcast + dev eth0`,
            'link set eth0 up',
            'route replace default dev eth0', // broadcasts need one
          );
          address = next;
        },
      };
      computer.changeAddress(`10.77.0.${machines.length - 1}`);
      return computer;
    },
  };
}

export async function openTwoComputers(t: TestContext): Promise<[Computer, Computer]> {
  const network = await openNetwork(t);
  return [await network.addComputer(), await network.addComputer()];
}
