import type { ChatRecord } from '../../src/page/state.ts';

/** A colleague's conversation that wasn't opened yet. It is called by its id. */
export const chatRecord = (id: string, more: Partial<ChatRecord> = {}): ChatRecord => ({
  id,
  name: id,
  kind: 'person',
  color: 0,
  online: false,
  unread: 0,
  messages: null,
  preview: null,
  ...more,
});
