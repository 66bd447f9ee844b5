import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HardwareInfo } from '../../../shared/bridge/assistant.ts';
import { fitWarning, genSpec, recommendGen } from './catalog.ts';
import { describeHardware, parseNvidiaSmi, parseRegGpus } from './hardware.ts';

const computer = (ramGB: number, cores: number, vramMB = 0): HardwareInfo => ({
  cpuName: '',
  ramGB,
  cores,
  gpu: vramMB ? { backend: 'vulkan', name: '', vramMB } : null,
});

test('a computer is recommended the largest model that runs well on it', () => {
  for (const [hardware, id, reason] of [
    [computer(12, 4, 8000), 'qwen3.5-9b', 'gpu'],
    [computer(11.9, 4, 8000), 'qwen3.5-4b', 'gpu'],
    [computer(4, 2, 4000), 'qwen3.5-4b', 'gpu'],
    [computer(4, 2, 2000), 'qwen3.5-2b', 'gpu'],
    [computer(16, 8, 1999), 'qwen3.5-4b', 'cpu'],
    [computer(16, 7), 'qwen3.5-2b', 'cpu'],
    [computer(8, 2), 'qwen2.5-1.5b', 'cpu'],
    [computer(5.9, 8), 'qwen3.5-0.8b', 'weak'],
  ] as const)
    assert.deepEqual(recommendGen(hardware), { id, reason }, JSON.stringify(hardware));
});

test('a model that asks too much of a computer carries a warning', () => {
  for (const [id, hardware, warning] of [
    ['qwen3.5-9b', computer(32, 16, 6000), 'slow'],
    ['qwen3.5-9b', computer(32, 16, 6417), null],
    ['qwen3.5-9b', computer(23.9, 16, 24_000), 'ram'],
    ['qwen3.5-4b', computer(16, 6), 'slow'],
    ['qwen3.5-4b', computer(16, 8), null],
    ['qwen3.5-2b', computer(8, 2), null],
  ] as const)
    assert.equal(fitWarning(genSpec(id), hardware), warning, `${id} on ${JSON.stringify(hardware)}`);
});

test('of several graphics cards the one with the most memory counts', () => {
  const large = { name: 'NVIDIA GeForce RTX 3070', vramMB: 8192 };
  assert.deepEqual(parseNvidiaSmi('NVIDIA GTX 1060, 6144\r\nNVIDIA GeForce RTX 3070, 8192 MiB\r\n'), large);
  assert.deepEqual(parseNvidiaSmi('A, 6144\nB, 6144\nC, 0'), { name: 'A', vramMB: 6144 });
  assert.deepEqual(parseRegGpus('Intel(R) UHD | 128 MB\r\nNVIDIA GeForce RTX 3070 | 8192 MB\r\n'), large);
  for (const output of ['', 'NVIDIA-SMI has failed', 'Intel(R) UHD | 0 MB']) {
    assert.equal(parseNvidiaSmi(output), null);
    assert.equal(parseRegGpus(output), null);
  }
});

test('memory that a card only shares with the system is not counted as its own', async () => {
  const gpu = { backend: 'vulkan' as const, names: ['Card'], vramBytes: 14_000 * 2 ** 20 };
  const found = async (...[given, card]: [typeof gpu | null, { name: string; vramMB: number } | null]) =>
    (await describeHardware(given, async () => card)).gpu;
  assert.deepEqual(await found(gpu, { name: 'RTX', vramMB: 6144 }), {
    backend: 'vulkan',
    name: 'RTX',
    vramMB: 6144,
  });
  assert.deepEqual(await found(gpu, null), { backend: 'vulkan', name: 'Card', vramMB: 4096 });
  assert.equal(await found(null, null), null);
});
