/**
 * A board that is open in this window. All changes, from canvas gestures as well as AI results, go through
 * `commitBoardMutation`; a `BoardBackEnd` stores them.
 */

import { createStore, type StoreApi } from 'zustand/vanilla';
import {
  type BoardHistory,
  changesCanvas,
  changesPlanning,
  createBoardHistory,
  type EntryFilter,
} from '../../../shared/board/editing/history.ts';
import type {
  BoardBackEnd,
  BoardCommand,
  BoardContent,
  BoardEnvelope,
  CommitRefusal,
  CommitResult,
} from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { currentAccount } from '../../bridge/index.ts';

export interface BoardView {
  content: BoardContent;
  canUndo: boolean;
  canRedo: boolean;
  /** Whether a step changes the schedule. Its page does not undo changes of the board, which it doesn't show. */
  canUndoPlanning: boolean;
  canRedoPlanning: boolean;
  /** False on a read-only board, and while the board is frozen for saving. */
  editable: boolean;
}

/** A command without its id, which the commit adds. */
export type BoardEdit = BoardCommand extends infer Command
  ? Command extends BoardCommand
    ? Omit<Command, 'commandId'>
    : never
  : never;

export interface OpenBoardOptions {
  boardId: ProjectId;
  backEnd: BoardBackEnd;
  readOnly?: boolean;
  /** Returns the account that is signed in now. */
  account?: () => { userId: string | null };
}

export type OpenBoard = ReturnType<typeof createOpenBoard>;

export function createOpenBoard({ boardId, backEnd, readOnly = false, account = currentAccount }: OpenBoardOptions) {
  const owner = account().userId;
  let access: 'read-write' | 'read-only' = readOnly ? 'read-only' : 'read-write';
  let frozen = false;
  let isReplaced = false;
  let isClosed = false;
  let ownChange: 'edit' | 'undo' | null = null;
  const store: StoreApi<BoardView> = createStore(view);
  let release = backEnd.subscribe(refresh);

  function view(): BoardView {
    const { content, history } = backEnd;
    return {
      content,
      canUndo: history.undoEntries.some(changesCanvas),
      canRedo: history.redoEntries.some(changesCanvas),
      canUndoPlanning: history.undoEntries.some(changesPlanning),
      canRedoPlanning: history.redoEntries.some(changesPlanning),
      editable: access === 'read-write' && !frozen,
    };
  }

  function refresh(): void {
    store.setState(view());
  }

  function changeHere<Result>(kind: 'edit' | 'undo', change: () => Result): Result {
    ownChange = kind;
    try {
      return change();
    } finally {
      refresh();
      ownChange = null;
    }
  }

  function refusalOf(envelope: Pick<BoardEnvelope, 'boardId' | 'accountUserId'>): CommitRefusal | null {
    if (isReplaced || envelope.boardId !== boardId) return 'board-mutation-board-changed';
    if (envelope.accountUserId !== account().userId) return 'board-mutation-account-changed';
    return store.getState().editable ? null : 'board_read_only';
  }

  function commitBoardMutation(envelope: BoardEnvelope): CommitResult {
    const reason = refusalOf(envelope);
    if (reason) return { ok: false, reason };
    return changeHere('edit', () => backEnd.commit(envelope));
  }

  function travel(move: () => CommitResult | null): CommitResult | null {
    const reason = refusalOf({ boardId, accountUserId: owner });
    if (reason) return { ok: false, reason };
    return changeHere('undo', move);
  }

  return {
    boardId,
    store,
    commitBoardMutation,
    /** Lets listeners of the store check whether the current change was made in this window. */
    isOwnChange: (): boolean => ownChange !== null,
    /** The same for undo and redo. */
    isUndoOrRedo: (): boolean => ownChange === 'undo',
    /** Commits edits for the account that opened the board, as one undo step. */
    edit(edits: readonly BoardEdit[], undo?: BoardEnvelope['undo']): CommitResult {
      const commands = edits.map((edit) => ({ ...edit, commandId: crypto.randomUUID() }) as BoardCommand);
      return commitBoardMutation({ boardId, accountUserId: owner, commands, ...(undo && { undo }) });
    },
    /** Returns the steps that undo and redo can revert, the next one last. */
    history: () => backEnd.history,
    /** Reverts the latest step, or the latest one for which `isMeant` returns true. */
    undo: (isMeant?: EntryFilter) => travel(() => backEnd.undo(isMeant)),
    redo: (isMeant?: EntryFilter) => travel(() => backEnd.redo(isMeant)),
    /** Replaces the back end without closing the board. The new one continues the undo history. */
    setBackEnd(next: BoardBackEnd): void {
      release();
      next.history.continueFrom(backEnd.history);
      backEnd = next;
      release = next.subscribe(refresh);
      refresh();
    },
    /** Returns a copy of the undo history, for `continueHistory` when the board is opened again. */
    keepHistory(): BoardHistory {
      const kept = createBoardHistory();
      kept.continueFrom(backEnd.history);
      return kept;
    },
    continueHistory(earlier: Parameters<BoardHistory['continueFrom']>[0]): void {
      backEnd.history.continueFrom(earlier);
      refresh();
    },
    setAccess(next: typeof access): void {
      access = next;
      refresh();
    },
    /** Makes the board read-only while the window saves it before closing. */
    freeze(): void {
      frozen = true;
      refresh();
    },
    thaw(): void {
      frozen = false;
      refresh();
    },
    /** For work of the program that started before the board was frozen. The user's edits are still refused. */
    evenIfFrozen<Result>(edit: () => Result): Result {
      const wasFrozen = frozen;
      frozen = false;
      refresh();
      try {
        return edit();
      } finally {
        frozen = wasFrozen;
        refresh();
      }
    },
    /** Refuses all edits from now on, because the same board was opened again: this old content would overwrite it. */
    replace(): void {
      isReplaced = true;
    },
    /** Stops listening to the back end. The caller that created the back end has to close it. */
    close(): void {
      isClosed = true;
      release();
    },
    /** Changes of a closed board are not saved. */
    isClosed: (): boolean => isClosed,
  };
}
