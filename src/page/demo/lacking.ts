import { AI_OFF } from '../../shared/bridge/assistant.ts';
import type { Answers } from './answers.ts';

/** The user hears that what was pressed works only in the program. */
export class NotInDemo extends Error {}

const no = (): never => {
  throw new NotInDemo();
};

/** Every operation that the demo has no answer to; one that is neither here nor answered doesn't compile. */
export const lacking = {
  pickAvatarPreview: no,
  confirmAvatar: no,
  pickDownloadDir: no,
  checkUpdate: no,
  openUpdate: no,
  downloadUpdate: no,
  installUpdate: no,
  getUpdateState: no,
  skipUpdate: no,
  setUpdateEnabled: no,
  quit: no,
  jiraOpen: no,
  createAiChat: no,
  renameAiChat: no,
  deleteAiChat: no,
  listAiChats: () => [],
  searchSemantic: () => [],
  voiceAudioBytes: no,
  sttTranscribePcm: no,
  transcribeVoice: no,
  ai: {
    getConfig: () => AI_OFF,
    setConfig: no,
    test: no,
    chat: no,
    chatStream: no,
    embed: no,
    modelStatus: () => [],
    downloadModel: no,
    cancelDownload: no,
    pickModelFile: no,
    genCatalog: no,
    setGenModel: no,
    assistantAsk: no,
    assistantCancel: no,
    assistantWaiting: async () => null,
    assistantAnswer: async () => null,
    chatCancel: no,
    docCloudGet: no,
    docCloudSet: no,
  },
  ocr: { image: () => ({ ok: true, text: '', confidence: 0 }), vision: no }, // its pictures are drawings
} satisfies Partial<Answers>;

/** No message of the demo has a file. */
export const lackingFiles: Answers['fm']['recv'] = {
  readText: no,
  readBinary: no,
  readDocText: no,
  stat: no,
  editedTs: () => null,
  locate: () => null,
  saveToRoot: no,
  saveToFolder: no,
};
