/** The pages of Jira that the hub shows in place of its tasks. */
import type { Page } from '../hub.ts';

/**
 * Each draws itself into the given element whenever something of the hub or of Jira has changed. The details stand
 * beside it as soon as `showIssue` names an issue.
 */
export const JIRA_PAGES: Partial<Record<Page, (root: HTMLElement) => void>> = {};
