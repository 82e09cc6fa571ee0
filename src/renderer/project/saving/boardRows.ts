/**
 * The revisions of board rows. The name, star, folder and content of a row share one revision, which increases with every
 * write. So the writes of a row are queued here, and after each one the revision of the open content is updated.
 * Otherwise, renaming a board would cause a conflict with its next save.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { BoardRecord } from '../../../shared/board/records.ts';
import { isBoardBodyLoaded } from '../../../shared/board/rows/boardBodyLoadState.ts';
import { normalizeBoardRevision } from '../../../shared/board/rows/boardRevision.ts';
import type { ProjectId } from '../../../shared/ids.ts';

/** Stops saving a row after a conflict. `serverRevision` is the revision at that time. */
export interface SaveLatch {
  code: string;
  serverRevision: number | null;
}

/** The server revision on which the content in this window is based. */
export interface BodyBase {
  revision: number | null;
}

export type RevisionAdoption =
  { adopted: true; revision: number } | { adopted: false; reason: string; serverRevision?: number };

interface Row {
  revision: number | null;
  latch: SaveLatch | null;
  bases: Set<BodyBase>;
}

export function createBoardRows() {
  const queue = createKeyedQueue();
  const rows = new Map<string, Row>();

  function rowOf(boardId: ProjectId): Row {
    const known = rows.get(boardId);
    if (known) return known;
    const row: Row = { revision: null, latch: null, bases: new Set() };
    rows.set(boardId, row);
    return row;
  }

  return {
    /** Runs the write after all earlier writes of the row have ended. */
    enqueue: queue.run,
    revisionOf: (boardId: ProjectId): number | null => rows.get(boardId)?.revision ?? null,
    latchOf: (boardId: ProjectId): SaveLatch | null => rows.get(boardId)?.latch ?? null,

    /** For revisions from lists. They don't change the base of open boards. */
    noteRevision(boardId: ProjectId, revision: unknown): void {
      const heard = normalizeBoardRevision(revision);
      const row = rowOf(boardId);
      if (heard !== null) row.revision = Math.max(heard, row.revision ?? 0);
    },

    /** Call it after this window has changed the row, but not its content, so that open boards are based on the new revision. */
    advanceRevision(boardId: ProjectId, from: number, to: number): void {
      const row = rowOf(boardId);
      row.revision = Math.max(to, row.revision ?? 0);
      for (const base of row.bases) if (base.revision === from) base.revision = to;
    },

    /** Returns the base revision of an open board. `advanceRevision` updates it until it is released. */
    trackRevision(boardId: ProjectId, revision: number | null): BodyBase & { release(): void } {
      const { bases } = rowOf(boardId);
      const base = { revision, release: () => void bases.delete(base) };
      bases.add(base);
      return base;
    },

    latch(boardId: ProjectId, latch: SaveLatch): void {
      rowOf(boardId).latch = latch;
    },
    unlatch(boardId: ProjectId): void {
      rowOf(boardId).latch = null;
    },

    /** Ends a conflict, but only if the content is at least as new as the revision that caused it. */
    adoptBoardRevision(board: Partial<BoardRecord>): RevisionAdoption {
      if (!board.id) return { adopted: false, reason: 'missing_board_id' };
      if (!isBoardBodyLoaded(board)) return { adopted: false, reason: 'body_not_loaded' };
      const revision = normalizeBoardRevision(board.revision);
      if (revision === null) return { adopted: false, reason: 'revision_invalid' };
      const row = rowOf(board.id);
      const serverRevision = row.latch?.serverRevision ?? null;
      if (serverRevision !== null && serverRevision > revision) {
        return { adopted: false, reason: 'revision_behind_conflict', serverRevision };
      }
      row.revision = revision;
      row.latch = null;
      return { adopted: true, revision };
    },
  };
}

export type BoardRows = ReturnType<typeof createBoardRows>;

export const boardRows = createBoardRows();
export const { adoptBoardRevision } = boardRows;
