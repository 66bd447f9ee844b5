/** The text of pictures and voice messages. It stands under them as long as the page lives, and goes nowhere else. */
import { MOST_SPEECH_S } from '../../../shared/assistant.ts';
import type { AiResult, AiText } from '../../../shared/bridge/assistant.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { assistance } from '../../chat/assistance.ts';
import { thenWrite } from '../../chat/composer/writing.ts';
import { refreshBubble } from '../../chat/timeline/timeline.ts';
import { aiHasAnswered, aiState } from '../../shell/ai-readiness.ts';
import { API, quietly } from '../../state.ts';
import { copyText } from '../../ui/copy.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { keepBelow, messageAt, showAsked } from '../below-message.ts';
import { toTranslate } from '../writing/language.ts';
import { nothingYet, notWritten, write } from '../written.ts';
import { type Extracted, extractedHtml } from './block.ts';
import { decodeToPcm16k } from './samples.ts';
import { voiceLength } from './voice-length.ts';

const MOST_KEPT = 300;

/** By message. */
const extracts = new Map<string, Extracted>();

export function setUpExtracted(timeline: HTMLElement) {
  keepBelow('extracted', extracts, extractedHtml);
  assistance.readPicture = message => extract(message, 'picture', () => API.ocr.image(message.id));
  assistance.transcribe = message => extract(message, 'voice', () => transcribe(message));
  /** For a button of a block, as long as that is there. */
  const pressed =
    (act: (message: StoredMessage, extracted: Extracted) => unknown) => (button: HTMLElement) => {
      const message = messageAt(button);
      const extracted = message && extracts.get(message.id);
      if (extracted) act(message, extracted);
    };
  // The only button that stays: a mouse leaves the focus in the composer, a key on the button.
  on(timeline, 'mousedown', { '[data-extracted="copy"]': (_, event) => event.preventDefault() });
  on(timeline, 'click', {
    '[data-extracted="copy"]': pressed((_, extracted) => copyText(extracted.text.text)),
    '[data-extracted="hide"]': thenWrite(
      pressed((message, { of, text, isByAi, translation }) => {
        translation?.stop?.();
        // What the AI is still writing or translating belongs to the old entry, and is passed over when it comes.
        if (text.isWriting) extracts.delete(message.id);
        else extracts.set(message.id, { of, text, isByAi, isHidden: true });
        redraw(message);
      }),
    ),
    '[data-extracted="look"]': thenWrite(pressed(look)),
    '[data-extracted="translate"]': thenWrite(pressed(translate)),
  });
}

const redraw = ({ peerId, id }: StoredMessage) => refreshBubble(peerId, id);
const isShown = ({ id }: StoredMessage, extracted: Extracted) => extracts.get(id) === extracted;

async function extract(
  message: StoredMessage,
  of: Extracted['of'],
  read: () => Promise<AiResult<{ text: string; confidence?: number }>>,
) {
  const extracted = showAsked(extracts, MOST_KEPT, message, (): Extracted => ({ of, text: nothingYet() }));
  if (!extracted) return;
  const answer = await quietly(read());
  if (!isShown(message, extracted)) return;
  if (answer?.ok) {
    extracted.text = { text: answer.text, isWriting: false };
    extracted.confidence = answer.confidence;
  } else
    extracted.text = notWritten(answer?.error ?? (of === 'picture' ? 'ai.err.ocrFail' : 'ai.err.network'));
  redraw(message);
}

/** On this computer where the speech model is, else on the AI server. */
async function transcribe(message: StoredMessage): Promise<AiText> {
  const { id } = message;
  if (!aiState.speech) return API.transcribeVoice(id);
  const bytes = await API.voiceAudioBytes(id).catch(() => null);
  const seconds = bytes ? voiceLength(bytes) : 0;
  if (seconds > MOST_SPEECH_S) return { ok: false, error: 'ai.err.voiceTooLong' };
  const samples = seconds ? await decodeToPcm16k(bytes!).catch(() => null) : null;
  return samples ? API.sttTranscribePcm(samples) : { ok: false, error: 'ai.err.transcribeNoAudio' };
}

/** Has a picture read again by the AI that sees. */
async function look(message: StoredMessage, extracted: Extracted) {
  extracted.vision = nothingYet();
  redraw(message);
  const answer = await quietly(API.ocr.vision(message.id));
  if (answer?.ok) aiHasAnswered(answer); // a failure may lie in the picture
  if (!isShown(message, extracted)) return;
  if (answer?.ok) {
    const text = answer.text.trim();
    if (text) extracted.text = { text, isWriting: false, isCut: answer.isCut };
    extracted.isByAi = true;
    extracted.vision = undefined;
    extracted.translation = undefined; // It was made of the old text.
  } else extracted.vision = notWritten(answer?.error ?? 'ai.err.ocrFail');
  redraw(message);
}

async function translate(message: StoredMessage, extracted: Extracted) {
  const translation = nothingYet();
  const draw = () => redraw(message);
  extracted.translation = translation;
  draw();
  const isWanted = () => isShown(message, extracted) && extracted.translation === translation;
  await write(translation, toTranslate(extracted.text.text), everyFrame(draw), isWanted);
  draw();
}
