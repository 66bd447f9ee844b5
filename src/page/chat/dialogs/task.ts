export interface TaskPrefill {
  title?: string;
  at?: number;
  assignee?: string;
}
/** Without a chat id for the open chat; with null the user chooses the chat. */
export async function openTaskModal(_prefill: TaskPrefill = {}, _chatId?: string | null) {}
