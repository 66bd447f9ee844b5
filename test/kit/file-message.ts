import type { StoredFile, StoredMessage } from '../../src/shared/messages/kinds.ts';

/** A file in chat 4. Unless the test says otherwise, it came from the colleague and was downloaded. */
export const fileMessage = (
  id: string,
  file: Partial<StoredFile> & { name: string },
  more: Partial<StoredMessage> = {},
) =>
  ({
    id,
    peerId: '4',
    out: false,
    ts: Date.now(),
    state: 'delivered',
    kind: 'file',
    text: '',
    file: { fileId: id, size: 9, received: 9, mime: '', fstate: 'done', ...file },
    ...more,
  }) as StoredMessage;
