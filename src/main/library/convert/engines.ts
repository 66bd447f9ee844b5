/** Which office programs on this computer can convert documents. */
import { readFile, stat } from 'node:fs/promises';
import { dirname, join, win32 } from 'node:path';
import type { ConvEngine, ConvTarget } from '../../../shared/bridge/library.ts';

export const TARGETS: ConvTarget[] = ['docx', 'xlsx', 'pptx'];

export interface Detection {
  env: NodeJS.ProcessEnv;
  platform: NodeJS.Platform;
  /** Paths of LibreOffice to try, in their order. */
  sofficeCandidates?: string[];
  regQuery?: (key: string) => Promise<string | null>;
  powershellPath?: string;
}

/** LibreOffice comes first: it works on its own and never touches the office programs that the user has open. */
export async function detectEngines(on: Detection): Promise<ConvEngine[]> {
  const found = await Promise.all([findLibreOffice(on), findMicrosoftOffice(on)]);
  return found.filter(engine => engine !== null);
}

async function findLibreOffice(on: Detection): Promise<ConvEngine | null> {
  for (const path of on.sofficeCandidates ?? sofficeCandidates(on)) {
    const isProgram = await stat(path).then(
      stats => stats.isFile(),
      () => false,
    );
    if (!isProgram) continue;
    const about = await readFile(join(dirname(path), 'version.ini'), 'utf8').catch(() => '');
    const version = /^MsiProductVersion=([\d.]+)/m.exec(about) ?? /^ProductVersion=([\d.]+)/m.exec(about);
    return {
      id: 'libreoffice',
      label: 'LibreOffice',
      path,
      ...(version && { version: version[1] }),
      targets: [...TARGETS],
    };
  }
  return null;
}

/** On Windows soffice.com comes first, because it stays until the conversion is over. */
export function sofficeCandidates({ env, platform }: Pick<Detection, 'env' | 'platform'>): string[] {
  if (platform !== 'win32')
    return [
      '/usr/bin/soffice',
      '/usr/local/bin/soffice',
      '/opt/libreoffice/program/soffice',
      '/Applications/LibreOffice.app/Contents/MacOS/soffice',
    ];
  const programs = [
    env.ProgramFiles,
    env['ProgramFiles(x86)'],
    env.ProgramW6432,
    'C:\\Program Files',
    'C:\\Program Files (x86)',
  ];
  const installed = programs
    .filter(folder => folder)
    .flatMap(folder =>
      ['LibreOffice', 'LibreOffice 7', 'LibreOffice 24', 'LibreOffice 25'].map(name =>
        win32.join(folder!, name, 'program'),
      ),
    );
  const searched = (env.PATH ?? env.Path ?? '').split(';').filter(folder => folder);
  const paths = [...installed, ...searched].flatMap(folder =>
    ['soffice.com', 'soffice.exe'].map(name => win32.join(folder, name)),
  );
  return [...new Set(paths)];
}

const PROGRAM_IDS: Record<ConvTarget, string> = {
  docx: 'Word.Application',
  xlsx: 'Excel.Application',
  pptx: 'PowerPoint.Application',
};

async function findMicrosoftOffice(on: Detection): Promise<ConvEngine | null> {
  const { regQuery } = on;
  if (!regQuery) return null;
  const answers = await Promise.all(
    TARGETS.map(target => regQuery(`HKCR\\${PROGRAM_IDS[target]}\\CurVer`).catch(() => null)),
  );
  const targets = TARGETS.filter((_, index) => answers[index] !== null);
  if (!targets.length) return null;
  const version = answers.map(answer => /\.(\d+)$/.exec(answer ?? '')?.[1]).find(number => number);
  return {
    id: 'msoffice',
    label: 'Microsoft Office',
    path: on.powershellPath ?? powershellOf(on.env),
    ...(version && { version }),
    targets,
  };
}

export const powershellOf = (env: NodeJS.ProcessEnv): string =>
  win32.join(
    env.SystemRoot || env.windir || 'C:\\Windows',
    'System32\\WindowsPowerShell\\v1.0\\powershell.exe',
  );
