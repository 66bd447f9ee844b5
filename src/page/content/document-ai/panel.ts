/** AI for the open document, in a panel above it: it sums up, translates, and finds tasks and events. */
import type { DocAiKind } from '../../../shared/bridge/content.ts';
import { isReadable } from '../../../shared/file-formats.ts';
import type { Locale } from '../../../shared/texts.ts';
import { saveBefore } from '../../documents/pane/edits.ts';
import { type Panels, panelsChanged } from '../../documents/panels.ts';
import { aiSettings } from '../../shell/ai-readiness.ts';
import { listen } from '../../shell/events.ts';
import { API, drawWithState } from '../../state.ts';
import { copyText } from '../../ui/copy.ts';
import { noteOpened } from '../../ui/newest.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { keepFocus } from '../../ui/rows.ts';
import { docAi, hear, reset, runChanged, start, stop } from './run.ts';
import { panelView } from './view.ts';
import { openWorkItem } from './work-items.ts';
import './panel.css';

/** Null while the panel is closed. */
let host: HTMLElement | null = null;

export const documentAi: Panels['assistant'] = {
  supports: ({ ext }) => isReadable(ext),
  isOpen: () => !!host,
  toggle(file, panel) {
    const isSame = docAi.file?.id === file.id;
    if (host && isSame) return close();
    listenOnce(panel);
    host = panel;
    noteOpened(panel, leave);
    if (!isSame) reset(file);
    draw();
  },
  fileChanged(file) {
    if (file && docAi.file?.id === file.id) {
      docAi.file = file; // it has another name, say; what runs goes on
      return;
    }
    if (file && documentAi.supports(file)) return void (host && reset(file));
    close();
  },
};

export function followDocumentAi() {
  listen(API.fm.ai.onEvent, hear);
  runChanged.on(everyFrame(draw));
  drawWithState(draw); // the AI may be another one now
}

function draw() {
  if (!host) return;
  // Whoever has scrolled back to read goes on reading.
  const before = host.querySelector('#docAiText');
  const isAtEnd = !before || before.scrollTop + before.clientHeight > before.scrollHeight - 40;
  keepFocus(host, () => render(host!, panelView()));
  const text = host.querySelector('#docAiText');
  if (text && isAtEnd) text.scrollTop = text.scrollHeight;
}

function close() {
  if (!host) return;
  const hadFocus = host.contains(document.activeElement);
  host = null;
  reset(null);
  panelsChanged();
  if (hadFocus) document.querySelector<HTMLElement>('#filesHead [data-do="assistant"]')?.focus();
}

/** Not while it answers: that is ended by its own button. */
const leave = () => docAi.run.is !== 'running' && close();

/** The AI reads what lies on the disk. */
async function ask(kind: DocAiKind) {
  const { file, run } = docAi;
  if (file && run.is !== 'running' && (await saveBefore([file])) && docAi.file?.id === file.id)
    await start(kind);
}

let listening: HTMLElement | null = null;
function listenOnce(panel: HTMLElement) {
  if (panel === listening) return;
  listening = panel;
  panel.tabIndex = -1;
  on(panel, 'click', {
    '[data-kind]': ({ dataset }) => ask(dataset.kind as DocAiKind),
    '[data-do="retry"]': () => 'kind' in docAi.run && ask(docAi.run.kind),
    '[data-do="stop"]': stop,
    '[data-do="close"]': close,
    '[data-do="settings"]': () => aiSettings.open?.(),
    '[data-do="copy"]': () => 'text' in docAi.run && copyText(docAi.run.text),
    '[data-item]': ({ dataset }) => {
      if (docAi.run.is === 'done') openWorkItem(docAi.run.result!.items![Number(dataset.item)]!);
    },
  });
  on(panel, 'change', {
    '#docAiLang': field => {
      docAi.lang = (field as HTMLSelectElement).value as Locale;
    },
  });
  panel.addEventListener('keydown', event => {
    if (event.key !== 'Escape') return;
    event.preventDefault(); // or the document below would be closed
    leave();
  });
}
