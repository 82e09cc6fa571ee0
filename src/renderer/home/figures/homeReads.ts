/** Reads data of many projects at once. If the server does not support a request, the screen leaves that part empty. */

import type { ReviewOpenCount, UpcomingPlanning } from '../../../shared/channels/home.ts';
import type { BoardListSummary, FiguresAnswer } from '../../../shared/channels/project.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { addDaysToKey, daysBetween } from '../../../shared/pages/planning/planningDates.ts';
import { slicesOf } from '../../../shared/records/slices.ts';
import { type AccountScope, type InvokeMain, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';

export type HomeReadResult<Figure> =
  { status: 'ready'; data: readonly Figure[] } | { status: 'unavailable'; data: null };

export async function readReviewOpenCounts(
  { userId }: AccountScope,
  boardIds: string[],
  { invoke = invokeMain }: { invoke?: InvokeMain } = {},
): Promise<HomeReadResult<ReviewOpenCount>> {
  const answer = await invoke('home:review-open-counts', { expectedUserId: userId ?? '', boardIds });
  return resultOf(answer, 'home_review_open_counts_failed');
}

/**
 * Shorter ranges are not split any further. The list of an open project is read every 20 seconds, so four weeks with very
 * many tasks must not cause more than seven requests.
 */
const MIN_SPLIT_DAYS = 8;
/** The server returns at most 300 entries for each request, and 50 for each of its projects. */
const PROJECTS_WITHOUT_SHARED_LIMIT = 6;
/** The main process sends a request for every 200 projects. */
const PROJECTS_PER_REQUEST = 200;

/**
 * Both days of the range are included. If the server leaves out entries, this reads their projects again: many projects
 * in smaller groups, and a few projects in shorter ranges.
 */
export async function readUpcomingPlanning(
  scope: AccountScope,
  boardIds: string[],
  range: { from: string; to: string },
  { invoke = invokeMain }: { invoke?: InvokeMain } = {},
): Promise<HomeReadResult<UpcomingPlanning>> {
  const answer = await invoke('home:upcoming-planning', { expectedUserId: scope.userId ?? '', boardIds, ...range });
  const result = resultOf(answer, 'home_upcoming_failed');
  const cut = result.data?.filter(({ truncated }) => truncated).map(({ boardId }) => boardId) ?? [];
  const readAgain = async (requests: readonly { boardIds: string[]; range: typeof range }[]) => {
    const more = await Promise.all(
      requests.map((request) => readUpcomingPlanning(scope, request.boardIds, request.range, { invoke })),
    );
    return { status: 'ready' as const, data: mergeBoards([result, ...more].flatMap(({ data }) => data ?? [])) };
  };
  if (cut.length > PROJECTS_WITHOUT_SHARED_LIMIT) {
    // Most projects have few entries, so a fifth of the projects usually fits into one request.
    const sent = Math.min(boardIds.length, PROJECTS_PER_REQUEST);
    const groups = slicesOf(cut, Math.max(PROJECTS_WITHOUT_SHARED_LIMIT, Math.floor(sent / 5)));
    return readAgain(groups.map((group) => ({ boardIds: group, range })));
  }
  const days = daysBetween(range.from, range.to) + 1;
  if (cut.length === 0 || days < MIN_SPLIT_DAYS) return result;
  const middle = addDaysToKey(range.from, Math.floor(days / 2));
  const halves = [
    { from: range.from, to: addDaysToKey(middle, -1) },
    { from: middle, to: range.to },
  ];
  return readAgain(halves.map((half) => ({ boardIds: cut, range: half })));
}

function mergeBoards(parts: readonly UpcomingPlanning[]): UpcomingPlanning[] {
  const boards = new Map<ProjectId, UpcomingPlanning>();
  for (const part of parts) {
    const { calendarEvents = [], ganttTasks = [] } = boards.get(part.boardId) ?? {};
    boards.set(part.boardId, {
      ...part,
      calendarEvents: uniqueById([...calendarEvents, ...part.calendarEvents]),
      ganttTasks: uniqueById([...ganttTasks, ...part.ganttTasks]),
    });
  }
  return [...boards.values()];
}

function uniqueById<Item extends { id: string }>(items: readonly Item[]): Item[] {
  return [...new Map(items.map((item) => [item.id, item])).values()];
}

/** `from` is the current date in the user's time zone. */
export async function loadBoardListSummaries(
  { userId }: AccountScope,
  boardIds: string[],
  from: string,
  { invoke = invokeMain }: { invoke?: InvokeMain } = {},
): Promise<HomeReadResult<BoardListSummary>> {
  const answer = await invoke('project:list-summaries', { expectedUserId: userId ?? '', boardIds, from });
  return resultOf(answer, 'board_list_summaries_failed');
}

export interface RecentPage {
  id: string;
  boardId: ProjectId;
  title: string;
  icon: string | null;
  updatedAt: string;
}

/** Returns the latest pages first, or none if they cannot be read. */
export async function readRecentPages(
  scope: AccountScope,
  boardIds: readonly string[],
): Promise<{ status: 'ready'; data: readonly RecentPage[] }> {
  const answer = boardIds.length > 0 ? await invokeMain('pages:list-recent', { boardIds }).catch(() => null) : null;
  const pages = answer?.success && isAccountScopeCurrent(scope) ? answer.pages : [];
  const data = pages
    .map(({ id, boardId, title, icon, updatedAt, createdAt }) => ({
      id,
      boardId,
      title: title ?? '',
      icon: icon ?? null,
      updatedAt: updatedAt ?? createdAt ?? '',
    }))
    .sort((a, b) => Number(a.updatedAt < b.updatedAt) - Number(a.updatedAt > b.updatedAt));
  return { status: 'ready', data };
}

function resultOf<Figure>(answer: FiguresAnswer<Figure>, fallback: string): HomeReadResult<Figure> {
  if (!answer?.success) throw codedError(answer?.error || fallback);
  if (answer.status === 'unavailable') return { status: 'unavailable', data: null };
  return { status: 'ready', data: Array.isArray(answer.boards) ? answer.boards : [] };
}
