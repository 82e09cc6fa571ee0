/**
 * What this window knows of the revisions of board rows. A row's name, star, folder and bodies share one revision, and
 * every accepted write raises it. So the writes of a row wait for each other here, and what stood on the revision
 * before an own write stands on the one after it: the window never comes into conflict with itself.
 */
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { BoardRecord } from '../../../shared/board/records.ts';
import { isBoardBodyLoaded } from '../../../shared/board/rows/boardBodyLoadState.ts';
import { normalizeBoardRevision } from '../../../shared/board/rows/boardRevision.ts';

/** Why a row is not saved for now, and where the server stood when it refused. */
export interface SaveLatch {
  code: string;
  serverRevision: number | null;
}

/** The revision that a body in this window was read at. */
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

  function rowOf(boardId: string): Row {
    const known = rows.get(boardId);
    if (known) return known;
    const row: Row = { revision: null, latch: null, bases: new Set() };
    rows.set(boardId, row);
    return row;
  }

  return {
    /** Runs when every earlier write of the row has been answered. */
    enqueue: queue.run,
    revisionOf: (boardId: string): number | null => rows.get(boardId)?.revision ?? null,
    latchOf: (boardId: string): SaveLatch | null => rows.get(boardId)?.latch ?? null,

    /** A list named a revision. It says nothing about the bodies that are open here. */
    noteRevision(boardId: string, revision: unknown): void {
      const heard = normalizeBoardRevision(revision);
      const row = rowOf(boardId);
      if (heard !== null) row.revision = Math.max(heard, row.revision ?? 0);
    },

    /** An own write that started from one revision was accepted as the next. */
    advanceRevision(boardId: string, from: number, to: number): void {
      const row = rowOf(boardId);
      row.revision = Math.max(to, row.revision ?? 0);
      for (const base of row.bases) if (base.revision === from) base.revision = to;
    },

    /** Keeps a body's revision up to date until it is released. */
    trackRevision(boardId: string, revision: number | null): BodyBase & { release(): void } {
      const { bases } = rowOf(boardId);
      const base = { revision, release: () => void bases.delete(base) };
      bases.add(base);
      return base;
    },

    latch(boardId: string, latch: SaveLatch): void {
      rowOf(boardId).latch = latch;
    },
    unlatch(boardId: string): void {
      rowOf(boardId).latch = null;
    },

    /** A stale read never clears a conflict: only a body at or above the revision that the server named does. */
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
