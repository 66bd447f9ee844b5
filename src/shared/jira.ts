/** One of the user's Jira issues, as far as reminders and the day's briefing read it. */
export interface JiraIssue {
  key: string;
  summary: string;
  statusCat: 'new' | 'indeterminate' | 'done';
  /** 18:00 local time of the due date. */
  due?: number;
}
export interface JiraList {
  issues: JiraIssue[];
  /** As Jira counts them. */
  total: number;
}
