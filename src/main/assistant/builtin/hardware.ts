/** What this computer has for running models. */
import { cpus, totalmem } from 'node:os';
import type { HardwareInfo } from '../../../shared/bridge/assistant.ts';
import { MIB } from '../../../shared/units.ts';
import { outputOf } from '../../programs.ts';
import type { RuntimeGpu } from './runtime.ts';

type Card = { name: string; vramMB: number };

export async function describeHardware(
  gpu: RuntimeGpu | null,
  probe: () => Promise<Card | null> = probeDedicatedGpu,
): Promise<HardwareInfo> {
  // Logical processors are counted, and an empty list gives an empty name and 1 core. Memory is
  // rounded to one decimal: 16,900,000,000 bytes / 2^30 = 15.74 becomes 15.7.
  return {
    cpuName: (cpus()[0]?.model ?? '').replace(/\s+/g, ' ').trim(),
    cores: cpus().length || 1,
    ramGB: Math.round((totalmem() / 2 ** 30) * 10) / 10,
    gpu: gpu && (await describeGpu(gpu, probe)),
  };
}

/** Vulkan counts memory that the card shares with the system. Unless the card's own is known, this much is assumed. */
const VULKAN_MAX_MB = 4096;

async function describeGpu({ backend, names, vramBytes }: RuntimeGpu, probe: () => Promise<Card | null>) {
  // CUDA and Metal totals are used as reported, without a probe. For Vulkan with no probed card,
  // 12288 becomes 4096, while 2048 stays 2048.
  const card = backend === 'vulkan' ? await probe() : null;
  const reported = Math.round(vramBytes / MIB);
  return {
    backend,
    name: card?.name ?? names[0] ?? backend,
    vramMB: card?.vramMB ?? (backend === 'vulkan' ? Math.min(reported, VULKAN_MAX_MB) : reported),
  };
}

const ADAPTERS =
  'HKLM:\\SYSTEM\\CurrentControlSet\\Control\\Class\\{4d36e968-e325-11ce-bfc1-08002be10318}\\*';
const SIZE = "$_.'HardwareInformation.qwMemorySize'"; // the older value ends at 4 GB
/**
 * Prints a line such as "Name | 8192 MB" for an adapter that has the value, which is the form
 * parseRegGpus reads. PowerShell's 1MB is 2^20 bytes.
 */
const REGISTRY_SCRIPT = [
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
  `Get-ItemProperty '${ADAPTERS}' -ErrorAction SilentlyContinue | Where-Object { ${SIZE} } | ` +
    `ForEach-Object { '{0} | {1} MB' -f $_.DriverDesc, [Math]::Round(${SIZE} / 1MB) }`,
].join('; ');

/** The card with the most memory of its own, where Windows tells. */
async function probeDedicatedGpu(): Promise<Card | null> {
  if (process.platform !== 'win32') return null;
  const query = ['--query-gpu=name,memory.total', '--format=csv,noheader,nounits'];
  // PowerShell is started only when no line of the first output could be read as a card.
  return (
    parseNvidiaSmi(await outputOf('nvidia-smi', query, 4000)) ??
    parseRegGpus(
      await outputOf('powershell', ['-NoProfile', '-NonInteractive', '-Command', REGISTRY_SCRIPT], 8000),
    )
  );
}

/**
 * The greedy name runs to the last comma before the number, so a name may itself hold commas.
 */
export const parseNvidiaSmi = (output: string): Card | null =>
  largest(output, /^(.+),\s*(\d+)\s*(?:MiB)?\s*$/);
export const parseRegGpus = (output: string): Card | null => largest(output, /^(.+?)\s*\|\s*(\d+)\s*MB\s*$/);

function largest(output: string, line: RegExp): Card | null {
  let found: Card | null = null;
  for (const text of output.split(/\r?\n/)) {
    const [, name, size] = line.exec(text) ?? [];
    // A line that doesn't match has no name and is skipped. Of equal sizes the first stays, and a
    // size of 0 is never taken.
    if (name && Number(size) > (found?.vramMB ?? 0)) found = { name: name.trim(), vramMB: Number(size) };
  }
  return found;
}
