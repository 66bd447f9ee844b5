import { t } from './texts.ts';
import { appToast } from './toast.ts';

export const copyText = (text: string) =>
  navigator.clipboard.writeText(text).then(
    () => appToast(t('copy.done')),
    () => {}, // nothing is lost: the text is still there to select
  );
