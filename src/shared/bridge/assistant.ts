import type { AiChatInfo } from '../messages/views.ts';
import { op, stream } from './entry.ts';

export type AiMode = 'off' | 'builtin' | 'local' | 'cloud';

/** What the page may know of the AI settings; never a key, only whether one is set. */
export interface AiConfig {
  mode: AiMode;
  builtinGenReady: boolean;
  builtinEmbReady: boolean;
  localUrl: string;
  cloudUrl: string;
  cloudKeySet: boolean;
}

/** Without an engine the assistant is off, and the page hides what needs it. */
export const AI_OFF: AiConfig = {
  mode: 'off',
  builtinGenReady: false,
  builtinEmbReady: false,
  localUrl: '',
  cloudUrl: '',
  cloudKeySet: false,
};

/** Assistant chats at the top level; the engines stand in the group `ai`. */
export const assistantChats = {
  listAiChats: op<() => AiChatInfo[]>(),
  onAiChatsChanged: stream<AiChatInfo[]>(),
};

export const ai = {
  getConfig: op<() => AiConfig>(),
};
