/** The account's folders, board rows and open boards in this window. */

import type { BoardRecord, ProjectRecord } from '../../../shared/board/records.ts';
import { normalizeServerTimestamp } from '../../../shared/board/rows/serverTime.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { normalizeBoardRecord } from '../records/boardRecord.ts';
import { normalizeOpenTabs, type OpenTab } from './tabSession.ts';

export interface BoardSession {
  boardId: ProjectId;
  projId: string;
  last_accessed_at: string | null;
  display_order: number;
  closed_at: string | null;
}

export interface ProjectsState {
  /** Folders with their rows. */
  projects: readonly ProjectRecord[];
  currentProjectId: string | null;
  currentBoardId: string | null;
  openTabs: readonly OpenTab[];
  boardSessions: Readonly<Record<string, BoardSession>>;
}

/**
 * The freeze is shallow: it protects the five fields, while the nested arrays and the map rely on
 * their types. Code that needs other values spreads this into a new object.
 */
export const NO_PROJECTS: ProjectsState = Object.freeze({
  projects: [],
  currentProjectId: null,
  currentBoardId: null,
  openTabs: [],
  boardSessions: {},
});

/** Selects the first project if the record has no current project, but keeps an explicit null. */
export function normalizeProjectsState(record: unknown): ProjectsState | null {
  if (!isRecord(record)) return null;
  const projects = normalizeProjects(record.projects);
  // An own key wins even when it holds null, and only a missing key gets the fallback. With a
  // first folder 'a', a record without currentProjectId selects 'a', but one with currentProjectId
  // null keeps null. The value is cast, not checked.
  const named = (key: 'currentProjectId' | 'currentBoardId', otherwise: string | null) =>
    Object.hasOwn(record, key) ? ((record[key] as string | null | undefined) ?? null) : otherwise;
  // The spread comes first, so extra fields of the record survive while the checked ones replace
  // their raw versions.
  return {
    ...record,
    projects,
    currentProjectId: named('currentProjectId', projects[0]?.id ?? null),
    currentBoardId: named('currentBoardId', null),
    openTabs: normalizeOpenTabs(record.openTabs),
    boardSessions: normalizeBoardSessions(record.boardSessions),
  };
}

export function normalizeProjects(value: unknown): ProjectRecord[] {
  // A value that is not an array counts as an empty list, and folders without a non-empty string
  // id are dropped.
  return (Array.isArray(value) ? value : [])
    .filter((project) => isRecord(project) && typeof project.id === 'string' && project.id !== '')
    .map((project) => ({
      ...project,
      name: typeof project.name === 'string' ? project.name : '',
      boards: (Array.isArray(project.boards) ? project.boards : []).filter(isRecord).map(normalizeBoardRecord),
    }));
}

/** Accepts an array or an object. If a board has two entries, the later one counts. */
export function normalizeBoardSessions(value: unknown): Record<string, BoardSession> {
  // The keys of the incoming object are ignored. The result is keyed by the boardId inside each
  // entry.
  const entries = typeof value === 'object' && value !== null ? Object.values(value) : [];
  return Object.fromEntries(
    entries.flatMap((entry) => {
      const { boardId, projId, last_accessed_at, display_order, closed_at } = recordOf(entry);
      if (typeof boardId !== 'string' || typeof projId !== 'string' || !boardId || !projId) return [];
      // A numeric text such as '3' becomes 3. A missing value becomes 0, and so does a text that
      // is no number.
      const order = Number(display_order ?? 0);
      const session: BoardSession = {
        boardId,
        projId,
        last_accessed_at: timeTextOf(last_accessed_at),
        display_order: Number.isFinite(order) ? order : 0,
        closed_at: timeTextOf(closed_at),
      };
      return [[boardId, session]];
    }),
  );
}

/** A row with the folder that lists it. */
export interface PlacedBoard {
  board: BoardRecord;
  project: ProjectRecord;
}

/**
 * Returns the very objects from the list, not copies, so callers can compare them by identity when
 * they replace a row or folder. If two folders list the board, the earlier folder wins.
 */
export function findBoard(
  projects: readonly ProjectRecord[],
  boardId: ProjectId | null | undefined,
): PlacedBoard | null {
  if (!boardId) return null;
  for (const project of projects) {
    const board = project.boards.find(({ id }) => id === boardId);
    if (board) return { board, project };
  }
  return null;
}

/**
 * Numbers are read as milliseconds since the epoch. Other values go to the normalizer unchanged.
 */
function timeTextOf(value: unknown): string | null {
  return typeof value === 'number' ? normalizeServerTimestamp(new Date(value)) : normalizeServerTimestamp(value);
}
