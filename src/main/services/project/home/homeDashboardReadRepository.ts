/**
 * Reads figures of many boards at once, for the home screen and the cards in the project list. The server checks the
 * permissions; this module only validates the rows. Unknown columns of newer servers are ignored.
 */

import type { z } from 'zod';
import type { BoardDataClient } from '../../../../shared/board/saving/boardDataClient.ts';
import type { ReviewOpenCount, UpcomingPlanning } from '../../../../shared/channels/home.ts';
import type { BoardListSummary } from '../../../../shared/channels/project.ts';
import { type CodedError, codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isDateKey } from '../../../../shared/records/dateKeys.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { listOfValid } from '../../../../shared/records/validEntries.ts';
import { distinctTexts } from '../remote/remoteRows.ts';
import { listSummaryRow, reviewCountRow, upcomingPlanningRow } from './homeReceipts.ts';

export const REVIEW_BOARD_BATCH = 200;

export interface Figures<Figure> {
  /** "unavailable" means that the server is too old to provide the figure, so the screen hides it. */
  status: 'ok' | 'unavailable';
  boards: Figure[];
}

interface FigureRead<Figure> {
  procedure: string;
  args?: LooseRecord;
  row: z.ZodType<Figure>;
  /** The prefix of all error codes. */
  area: string;
  /** Checks all rows of one call together. */
  isPlausible?: (figures: Figure[]) => boolean;
}

const MAX_BOARD_ID_LENGTH = 200;
const MAX_PLANNING_DAYS = 30;
const MAX_ITEMS_PER_CALL = 300;
const MAX_OFFSET_MINUTES = 840;
const DAY_MS = 86_400_000;

export async function readBoardReviewOpenCounts(
  client: BoardDataClient,
  userId: string,
  { boardIds }: LooseRecord,
): Promise<Figures<ReviewOpenCount>> {
  const read = { procedure: 'read_board_review_open_counts', row: reviewCountRow, area: 'home_review_open_counts' };
  const { status, boards } = await readFigures(client, userId, boardIds, read);
  const newestFirst = (one: ReviewOpenCount, other: ReviewOpenCount) =>
    other.latestOpenAt.localeCompare(one.latestOpenAt) || one.boardId.localeCompare(other.boardId);
  return { status, boards: boards.sort(newestFirst) };
}

export async function readBoardUpcomingPlanning(
  client: BoardDataClient,
  userId: string,
  { boardIds, from, to }: LooseRecord,
): Promise<Figures<UpcomingPlanning>> {
  const days = isDateKey(from) && isDateKey(to) ? (Date.parse(to) - Date.parse(from)) / DAY_MS : -1;
  if (days < 0 || days > MAX_PLANNING_DAYS) throw codedError('home_upcoming_input_invalid');
  return readFigures(client, userId, boardIds, {
    procedure: 'read_board_upcoming_planning',
    args: { p_from: from, p_to: to },
    row: upcomingPlanningRow,
    area: 'home_upcoming',
    isPlausible: (boards) =>
      boards.flatMap((board) => [...board.calendarEvents, ...board.ganttTasks]).length <= MAX_ITEMS_PER_CALL,
  });
}

export async function readBoardListSummaries(
  client: BoardDataClient,
  userId: string,
  { boardIds, from }: LooseRecord,
): Promise<Figures<BoardListSummary>> {
  if (!isDateKey(from)) throw codedError('board_list_summaries_input_invalid');
  // Planned times are stored in UTC, so the server needs the time zone offset to assign them to a local day.
  const offset = -new Date(`${from}T12:00:00`).getTimezoneOffset();
  if (Math.abs(offset) > MAX_OFFSET_MINUTES) throw codedError('board_list_summaries_input_invalid');
  return readFigures(client, userId, boardIds, {
    procedure: 'read_board_list_summaries',
    args: { p_from: from, p_utc_offset_minutes: offset },
    row: listSummaryRow,
    area: 'board_list_summaries',
  });
}

/** Sends one request for every 200 boards, one after another. Invalid rows are left out. */
async function readFigures<Figure extends { boardId: ProjectId }>(
  client: BoardDataClient,
  userId: string,
  boardIds: unknown,
  { procedure, args, row, area, isPlausible = () => true }: FigureRead<Figure>,
): Promise<Figures<Figure>> {
  if (typeof client?.rpc !== 'function') throw codedError('home_dashboard_authenticated_client_required');
  if (!userId) throw codedError('home_dashboard_user_id_invalid');
  const ids = distinctTexts(boardIds).filter((id) => id.trim() === id && id.length <= MAX_BOARD_ID_LENGTH);
  const boards: Figure[] = [];
  for (const batch of slicesOf(ids, REVIEW_BOARD_BATCH)) {
    const { data, error } = await client.rpc(procedure, { p_board_ids: batch, ...args });
    if (error && isMissing(procedure, error)) return { status: 'unavailable', boards: [] };
    if (error) throw safeFailure(area, error);
    const answer = listOfValid(row, batch.length).safeParse(data);
    const figures = answer.data ?? [];
    const answered = new Set(figures.map(({ boardId }) => boardId));
    const isOfBatch = answered.size === figures.length && figures.every(({ boardId }) => batch.includes(boardId));
    if (!answer.success || !isOfBatch || !isPlausible(figures)) throw codedError(`${area}_receipt_invalid`);
    boards.push(...figures);
  }
  return { status: 'ok', boards };
}

function isMissing(procedure: string, error: unknown): boolean {
  return ['PGRST202', '42883'].includes(codeOf(error) ?? '') && textOfRefusal(error).includes(procedure);
}

/** Removes the server's error texts and numbers, which must not be shown on a screen. */
function safeFailure(area: string, error: unknown): CodedError {
  const known = [`${area}_auth_required`, `${area}_input_invalid`].find((code) => textOfRefusal(error).includes(code));
  return codedError(known ?? `${area}_request_failed`);
}

function textOfRefusal(error: unknown): string {
  const { details, hint } = error as { details?: unknown; hint?: unknown };
  return [codeOf(error), messageOf(error), details, hint].join(' ');
}
