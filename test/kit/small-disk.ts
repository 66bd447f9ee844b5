import { execFileSync } from 'node:child_process';

const NAMESPACE = process.getuid?.() === 0 ? ['-m'] : ['-r', '-m'];

/** The command line that runs a program to which a folder is an empty disk with so many bytes, or a read-only one. */
export const onSmallDisk = (
  { folder, bytes, mode = 'rw' }: { folder: string; bytes: number; mode?: 'rw' | 'ro' },
  program: string,
  ...args: string[]
): [program: string, args: string[]] => {
  const mount = `mount -t tmpfs -o ${mode},size=${bytes} tmpfs "$0" && exec "$@"`;
  return ['unshare', [...NAMESPACE, 'sh', '-c', mount, folder, program, ...args]];
};

/** Why tests can't have a disk of their own here, for their `skip` option. */
export const withoutDisk: string | false = (() => {
  if (process.platform !== 'linux') return 'needs the mounts of Linux';
  try {
    execFileSync(...onSmallDisk({ folder: '/mnt', bytes: 4096 }, 'true'), { stdio: 'ignore' });
    return false;
  } catch {
    return 'this user may not mount a disk';
  }
})();
