import type { StoredMessage } from '../../../shared/messages/kinds.ts';

export async function openRemindModal(_message: StoredMessage) {}
