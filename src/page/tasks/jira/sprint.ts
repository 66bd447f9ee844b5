/** The sprint that the user looks at: of the board chosen last, the running one unless another was chosen. */
import type { JiraBoard, JiraColumn, SprintData } from '../../../shared/jira.ts';
import { API } from '../../state.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { changeHub, hub } from '../hub.ts';
import { jiraKeyOf } from '../hub-task.ts';
import { jiraDoTransition, once, send } from './actions.ts';
import { jiraDetailOf, keepListed, reloadJiraDetail } from './details.ts';
import { isJiraOn, issueChanged, jiraErrText, jiraLeft } from './jira.ts';
import { createReading } from './reading.ts';

export const boardList = createReading<{ boards: readonly JiraBoard[] }>();
export const sprintState = createReading<{ data: SprintData }>();

/** The sprint; null lets Jira choose. */
let chosen: number | null = null;
/** Came from the page of a project: in a big company it may not be among the boards that Jira lists. */
let visited: JiraBoard | null = null;
jiraLeft.on(() => {
  chosen = visited = null;
});

export function boards(): readonly JiraBoard[] {
  const listed = boardList.answer?.boards ?? [];
  return !visited || listed.some(({ id }) => id === visited!.id) ? listed : [visited, ...listed];
}
export const shownBoard = (): JiraBoard | undefined =>
  boards().find(({ id }) => id === hub.sprintBoard) ?? boards()[0];

/** What is known of the board, whichever of its sprints was read. */
export function boardData(): SprintData | undefined {
  const data = sprintState.answer?.data;
  return data && data.board.id === shownBoard()?.id ? data : undefined;
}
export const shownSprint = () =>
  boardData()?.sprints.find(({ id }) => id === chosen) ?? boardData()?.sprint ?? null;

/** Nothing until that very sprint has come: none is ever shown under the name of another. */
export function sprintData(): SprintData | undefined {
  const data = boardData();
  return data && (chosen === null || chosen === data.sprint?.id) ? data : undefined;
}

/** Reads the sprint, unless it is new enough. */
export async function loadSprint(force = false) {
  if (!isJiraOn()) return;
  // They are read once, unless one of them is gone meanwhile.
  const isGone = sprintState.error === 'notFound';
  if ((isGone || !boardList.answer?.boards.length) && (force || boardList.isOld())) {
    const listed = boardList.read(() => API.jiraBoards());
    if (isGone || !shownBoard()) await listed;
  }
  const board = shownBoard();
  if (!board || !(force || sprintState.isOld())) return;
  const answer = await sprintState.read(() => API.jiraSprint(board.id, chosen));
  if (!answer) return;
  chosen = answer.data.sprint?.id ?? null; // another one, when the chosen one has ended meanwhile
  for (const issue of answer.data.issues) keepListed(issue);
}

export function chooseSprint(board: JiraBoard, sprintId: number | null = null) {
  visited = board;
  chosen = sprintId;
  changeHub({ page: 'sprint', sprintBoard: board.id, selected: null });
  void loadSprint(true);
}

let reading = Promise.resolve();
issueChanged.on(() => {
  if (hub.page === 'sprint') reading = loadSprint(true);
  else sprintState.at = 0;
});

/** Takes the one step of the workflow that leads from a card's column to another. Where there are more, the user chooses. */
export async function sprintMoveIssue(taskId: string, { name, statusIds }: JiraColumn) {
  const key = jiraKeyOf(taskId);
  const issue = sprintData()?.issues.find(issue => issue.key === key);
  if (!key || !issue || statusIds.includes(issue.statusId)) return;
  await once('move', key, async () => {
    // The board may be old, and a colleague have finished the issue since.
    await reloadJiraDetail(key);
    const { answer, error } = jiraDetailOf(key) ?? {};
    if (error) appToast(jiraErrText({ ok: false, error }));
    if (error || !answer) return false;
    const { status } = answer.issue;
    if (status !== issue.status) {
      appToast(t('jira.moveOutdated', { key, status }));
      await loadSprint(true);
      return true;
    }
    return send(API.jiraTransitions(key), async ({ transitions }) => {
      const steps = transitions.filter(({ toStatusId }) => toStatusId && statusIds.includes(toStatusId));
      if (!steps.length) appToast(t('jira.moveNotAllowed', { col: name }));
      else if (steps.length === 1) {
        if (await jiraDoTransition(key, steps[0]!)) await reading;
      } else {
        changeHub({ selected: taskId });
        appToast(t('jira.moveChoose'));
      }
    });
  });
}
