import { join } from 'node:path';
import type { ToPage } from '../../shared/bridge/index.ts';
import type { JiraIssue } from '../../shared/jira.ts';
import type { DocIndex } from '../content/index/doc-index.ts';
import type { Names } from '../messages/names.ts';
import type { Platform } from '../platform/types.ts';
import type { Translate } from '../shell/localizer.ts';
import type { Store } from '../store/store.ts';
import { createEmbedder } from './answers/embedder.ts';
import { createQuestions } from './answers/questions.ts';
import { createBuiltinAi } from './builtin/engine.ts';
import { createRuntime } from './builtin/runtime.ts';
import { createAi } from './client.ts';
import { applyCloudPolicy } from './config.ts';
import { createDocConsent } from './doc-consent.ts';
import { createDocEmbedder } from './doc-embedder.ts';
import { createModels } from './models/models.ts';
import { createOcr } from './ocr/ocr.ts';
import { assistantOperations } from './operations.ts';
import { createSpeech } from './speech/speech.ts';

/** After whatever may let the index read documents again. */
const KICK_MS = 1_500;

/** AI wherever it runs, and the assistant that answers from the user's messages and documents. */
export function createAssistant(deps: {
  /** The built program, with the engines' own parts. */
  application: string;
  platform: Platform;
  store: Store;
  names: Names;
  getSelf: () => { deviceId: string };
  /** Of the text inside documents. It is asked only once everything has started. */
  index: () => Pick<DocIndex, 'status' | 'search' | 'kick'>;
  /** The user's in Jira, asked as late. */
  issues: () => readonly JiraIssue[];
  t: Translate;
  toPage: Pick<ToPage, 'ai' | 'onMessageNew' | 'onAiChatsChanged'>;
  now: () => number;
}) {
  const { application, platform, store } = deps;
  const modelsDir = join(platform.folders.userData, 'models');
  const runtime = createRuntime(join(application, 'main/model-worker.js'));
  const builtin = createBuiltinAi({ modelsDir, runtime });
  builtin.setGenId(store.getFlag('ai.genModel') ?? '');
  const ocr = createOcr({ application, langPath: join(platform.folders.resources, 'tessdata') });
  const speech = createSpeech({ application, modelsDir });
  const { protect, unprotect, fetch } = platform;
  applyCloudPolicy(store);
  const ai = createAi({ flags: store, builtin, protect, unprotect, fetch });
  const consent = createDocConsent({ flags: store, ai });
  const embedder = createEmbedder({ store, ai });
  const common = { ...deps, ai, consent, wakeEmbedder: embedder.tick };
  const questions = createQuestions(common);
  /** Another model may be able to read messages and documents. */
  function readAgain(): void {
    embedder.retry();
    deps.index().kick(KICK_MS);
  }
  /** Loads the built-in model before the user waits for it. */
  const warmUp = () => {
    if (ai.getMode() === 'builtin') void builtin.warmup();
  };

  const models = createModels({
    modelsDir,
    builtin,
    platform,
    flags: store,
    warmUp,
    onProgress: deps.toPage.ai.onModelProgress,
    onEmbedder: readAgain,
  });
  const operations = assistantOperations({ ...common, builtin, models, ocr, speech, questions, readAgain });

  return {
    operations,
    ai,
    consent,
    docEmbedder: createDocEmbedder({ ai, builtin }),
    embedMessages: embedder.tick,
    warmUp,
    stop(): void {
      questions.cancelAll();
      embedder.stop();
      builtin.stop();
      ocr.dispose();
      speech.dispose();
    },
  };
}
