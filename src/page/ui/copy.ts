import { t } from './texts.ts';
import { appToast } from './toast.ts';

export const copyText = (text: string, said = t('copy.done')) =>
  navigator.clipboard.writeText(text).then(
    () => appToast(said),
    () => appToast(t('app.failed')),
  );
