import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { ChatRecord } from '../state.ts';

export function setUpViewer() {}
/** The picture, or the whole album it belongs to. */
export function openImageLightbox(_chat: ChatRecord, _message: StoredMessage) {}
/** Every downloaded picture of the loaded messages, newest first. */
export function openMediaGalleryLightbox(_chat: ChatRecord, _startId: string) {}
export function closeLightbox() {}
