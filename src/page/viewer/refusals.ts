/** What was refused with a document, in words. */
import type { ConvFault, FmFailure, FmRefusal } from '../../shared/bridge/library.ts';
import type { TextKey } from '../../shared/texts.ts';
import { t } from '../ui/texts.ts';

const REFUSALS: Record<FmRefusal, TextKey> = {
  denied: 'fm.err.denied',
  notFound: 'fm.err.notFound',
  busy: 'fm.err.busy',
  noBin: 'fm.err.noBin',
  failed: 'app.failed',
  invalid: 'fm.err.invalid',
  tooBig: 'fm.err.tooBig',
  exists: 'fm.rename.exists',
  conflict: 'fm.err.conflict',
};

/** `own` are better words, where the caller knows what the refusal means there. */
export function refusalText(
  { error = 'failed', message }: Partial<FmFailure> = {},
  own: Partial<typeof REFUSALS> = {},
): string {
  if (error === 'failed' && message) return t('fm.err.generic', { msg: systemText(message) });
  return t(own[error] ?? REFUSALS[error]);
}

/** What the system says, but in words of ours where somebody can do something about it. */
const systemText = (message: string): string => (message.startsWith('ENOSPC') ? t('file.diskFull') : message);

const CONVERSION: Record<ConvFault, TextKey> = {
  noEngine: 'fm.convert.err.noEngine',
  timeout: 'fm.convert.err.timeout',
  cancelled: 'fm.convert.err.cancelled',
  engineFailed: 'fm.convert.err.engineFailed',
  noOutput: 'fm.convert.err.noOutput',
  appBusy: 'fm.convert.err.appBusy',
  protected: 'fm.convert.err.protected',
  tooBig: 'fm.convert.err.tooBig',
  notFound: 'fm.err.notFound',
  invalid: 'fm.convert.err.generic',
  unsupported: 'fm.convert.err.generic',
  notCached: 'fm.convert.err.generic',
};

export const conversionText = (failure: Partial<FmFailure>): string =>
  failure.code ? t(CONVERSION[failure.code]) : refusalText(failure, { failed: 'fm.convert.err.generic' });

/** Why a file can't be shown. What its readers throw explains that only in English. */
export function faultOf(error: unknown): 'tooBig' | 'encrypted' | 'damaged' {
  const { code, message = '', name } = error as Partial<Error & { code: string }>;
  if (/^(tooBig|zipLimit|timeout)$/.test(code ?? message)) return 'tooBig';
  return code === 'encrypted' || name === 'PasswordException' ? 'encrypted' : 'damaged';
}

/** The same as the frame's `errText` takes it. */
export function unreadable(error: unknown, ext: string) {
  console.warn('[FileViewer]', ext, error);
  const fault = faultOf(error);
  if (fault === 'tooBig') return { error: fault };
  return {
    fvMessage: t(fault === 'encrypted' ? 'fm.convert.err.protected' : 'fm.viewer.legacyFail', { ext }),
  };
}
