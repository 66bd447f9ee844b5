import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { detectEngines, sofficeCandidates } from './engines.ts';

const nothing = { env: {}, platform: 'linux' as const, sofficeCandidates: [], regQuery: async () => null };

test('LibreOffice is found with its version and comes first', async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'soffice'), '');
  writeFileSync(
    join(folder, 'version.ini'),
    '[Version]\r\nProductVersion=1\r\nMsiProductVersion=24.2.1.2\r\n',
  );
  const engines = await detectEngines({
    ...nothing,
    sofficeCandidates: [join(folder, 'missing'), folder, join(folder, 'soffice')],
    regQuery: async () => 'Word.Application.16',
  });
  assert.deepEqual(
    engines.map(engine => engine.id),
    ['libreoffice', 'msoffice'],
  );
  assert.deepEqual(engines[0], {
    id: 'libreoffice',
    label: 'LibreOffice',
    path: join(folder, 'soffice'),
    version: '24.2.1.2',
    targets: ['docx', 'xlsx', 'pptx'],
  });
});

test('Microsoft Office offers what its registered programs can do', async () => {
  const registry = new Map([
    ['HKCR\\Word.Application\\CurVer', ''],
    ['HKCR\\Excel.Application\\CurVer', 'Excel.Application.15'],
  ]);
  const regQuery = async (key: string) => registry.get(key) ?? null;
  const [engine] = await detectEngines({ ...nothing, env: { windir: 'D:\\Win' }, regQuery });
  assert.deepEqual(engine, {
    id: 'msoffice',
    label: 'Microsoft Office',
    version: '15',
    targets: ['docx', 'xlsx'],
    path: 'D:\\Win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe',
  });
  assert.deepEqual(await detectEngines({ ...nothing, regQuery: () => Promise.reject(new Error()) }), []);
});

test('on Windows LibreOffice is looked for where programs are, then where the system searches', () => {
  const env = { ProgramFiles: 'C:\\Program Files', PATH: 'D:\\tools;;C:\\x' };
  const paths = sofficeCandidates({ env, platform: 'win32' });
  assert.equal(paths[0], 'C:\\Program Files\\LibreOffice\\program\\soffice.com');
  assert.equal(paths[1], 'C:\\Program Files\\LibreOffice\\program\\soffice.exe');
  assert.deepEqual(paths.slice(-2), ['C:\\x\\soffice.com', 'C:\\x\\soffice.exe']);
  assert.equal(paths.length, new Set(paths).size);
});
