/** What both halves know of a company's Jira. Every text and list is cut to a fixed size before it gets here. */

/** Seconds of one entry of the work log: a minute to five days of eight hours. */
export const MIN_LOG_SEC = 60;
export const MAX_LOG_SEC = 144_000;

/** Longer texts are cut, whichever way they go. */
export const MAX_SUMMARY = 255;
export const MAX_ISSUE_TEXT = 6_000;
export const MAX_COMMENT = 4_000;
export const MAX_LOG_NOTE = 1_000;

/** Issues of a project that are read at a time. */
export const JIRA_PAGE = 50;

export type JiraStatusCat = 'new' | 'indeterminate' | 'done';

export interface JiraSubtask {
  key: string;
  summary: string;
  status: string;
  statusCat: JiraStatusCat;
}

export interface JiraIssue extends JiraSubtask {
  priority: 'urgent' | 'high' | 'normal' | 'low';
  /** As this Jira calls it. */
  priorityName: string;
  project: string;
  type: string;
  /** 18:00 local time of the due date. */
  due?: number;
  updated: number;
  description?: string;
  reporter?: string;
  assignee?: string;
  /** Seconds. */
  time?: { estimate?: number; remaining?: number; spent?: number };
  subtasks?: JiraSubtask[];
  parent?: { key: string; summary: string };
  labels?: string[];
}
export interface JiraList {
  issues: JiraIssue[];
  /** As Jira counts them. */
  total: number;
}

export interface JiraComment {
  id: string;
  author: string;
  body: string;
  created: number;
}
/** A step that an issue can take now. */
export interface JiraTransition {
  id: string;
  name: string;
  toStatus: string;
  toStatusId?: string;
  toCat: JiraStatusCat;
}
export interface JiraWorklog {
  id: string;
  author: string;
  seconds: number;
  started: number;
  comment: string;
}
export interface JiraDetail {
  issue: JiraIssue;
  /** Oldest first. */
  comments: JiraComment[];
  transitions: JiraTransition[];
  /** Newest first. */
  worklogs: JiraWorklog[];
}

export interface JiraBoard {
  id: number;
  name: string;
  project?: string;
}
export interface JiraSprint {
  id: number;
  name: string;
  state: 'active' | 'future';
  start?: number;
  end?: number;
  goal?: string;
}
export interface JiraColumn {
  name: string;
  statusIds: string[];
}
export interface SprintIssue extends JiraIssue {
  statusId: string;
  points?: number;
  doneSubtasks?: number;
}
export interface SprintData {
  board: JiraBoard;
  /** Active ones first. */
  sprints: JiraSprint[];
  sprint: JiraSprint | null;
  columns: JiraColumn[];
  issues: SprintIssue[];
  total: number;
  /** Where the board estimates by points. */
  pointsField?: string;
}

export interface JiraProject {
  key: string;
  name: string;
  lead?: string;
  type?: string;
}
/** Figures of a sample: the unresolved issues that changed last. */
export interface ProjectFigures {
  byCat: Record<JiraStatusCat, number>;
  overdue: number;
  unassigned: number;
  mine: number;
  /** Seconds. */
  time: { estimate: number; spent: number; remaining: number };
  /** Those with most issues first; the name of unassigned ones is empty. */
  byAssignee: { name: string; count: number; spent: number }[];
}
export interface ProjectOverview extends ProjectFigures {
  project: JiraProject;
  total: number;
  sampled: number;
  boards: { board: JiraBoard; sprints: JiraSprint[] }[];
}

/** Never the token. */
export interface JiraConfig {
  configured: boolean;
  baseUrl: string;
  auth: 'pat' | 'basic';
  username: string;
  /** Who it is signed in as. */
  user?: string;
}
export interface JiraLogin {
  baseUrl: string;
  auth: JiraConfig['auth'];
  username: string;
  /** Empty keeps the one that is stored. */
  token: string;
  /** The user agreed to an address without encryption. */
  allowInsecure?: boolean;
}

/** The page has a text for each, under "jira.err.". */
export type JiraError =
  | 'notConfigured'
  | 'invalidUrl'
  | 'insecureHttp'
  | 'unauthorized'
  | 'forbidden'
  | 'notFound'
  | 'invalidInput'
  | 'server'
  | 'badResponse'
  | 'timeout'
  | 'network'
  /** Nobody knows whether what was to be created is there. */
  | 'unsure'
  /** A colleague has written something else there meanwhile. */
  | 'changed'
  | 'noCrypto';
export interface JiraFailure {
  ok: false;
  error: JiraError;
  status?: number;
  /** Jira's own words on a request that it rejected. */
  message?: string;
}
export type JiraResult<T = unknown> = ({ ok: true } & T) | JiraFailure;
