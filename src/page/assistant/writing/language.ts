import { AI_LANG_NAMES } from '../../../shared/assistant.ts';
import { isLocale } from '../../../shared/texts.ts';
import { currentLocale } from '../../ui/texts.ts';

/** The language of the window, as a model is told. */
export const language = AI_LANG_NAMES[isLocale(currentLocale) ? currentLocale : 'en'];
