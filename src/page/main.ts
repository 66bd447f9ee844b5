import './ui/base.css';
import { drawFrame } from './shell/frame.ts';
import { currentLocale } from './ui/texts.ts';

document.documentElement.lang = currentLocale;
drawFrame();
