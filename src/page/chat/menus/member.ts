import type { ChatRecord } from '../../state.ts';

/** What an administrator can do with a member, from the "more" button of the member's row. */
export function openMemberMenu(_event: Event, _chat: ChatRecord, _memberId: string) {}
