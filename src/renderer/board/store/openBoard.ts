/**
 * A board that is open in this window. Everything that changes it, a canvas gesture as well as an AI result, goes
 * through its one commit; what stands behind it is a `BoardBackEnd`.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type {
  BoardBackEnd,
  BoardCommand,
  BoardContent,
  BoardEnvelope,
  CommitRefusal,
  CommitResult,
} from '../../../shared/board/model.ts';
import { currentAccount } from '../../bridge/index.ts';

export interface BoardView {
  content: BoardContent;
  canUndo: boolean;
  canRedo: boolean;
  /** False on a board that may only be read, and while the window keeps it still for saving. */
  editable: boolean;
}

/** A command without its id: the commit numbers them. */
export type BoardEdit = BoardCommand extends infer Command
  ? Command extends BoardCommand
    ? Omit<Command, 'commandId'>
    : never
  : never;

export interface OpenBoardOptions {
  boardId: string;
  backEnd: BoardBackEnd;
  readOnly?: boolean;
  /** Who is signed in now. */
  account?: () => { userId: string | null };
}

export type OpenBoard = ReturnType<typeof createOpenBoard>;

export function createOpenBoard({ boardId, backEnd, readOnly = false, account = currentAccount }: OpenBoardOptions) {
  const owner = account().userId;
  let access: 'read-write' | 'read-only' = readOnly ? 'read-only' : 'read-write';
  let frozen = false;
  let isOwnChange = false;
  const store: StoreApi<BoardView> = createStore(view);
  let release = backEnd.subscribe(refresh);

  function view(): BoardView {
    const { content, canUndo, canRedo } = backEnd;
    return { content, canUndo, canRedo, editable: access === 'read-write' && !frozen };
  }

  function refresh(): void {
    store.setState(view());
  }

  function changeHere<Result>(change: () => Result): Result {
    isOwnChange = true;
    try {
      return change();
    } finally {
      refresh();
      isOwnChange = false;
    }
  }

  function refusalOf(envelope: Pick<BoardEnvelope, 'boardId' | 'accountUserId'>): CommitRefusal | null {
    if (envelope.boardId !== boardId) return 'board-mutation-board-changed';
    if (envelope.accountUserId !== account().userId) return 'board-mutation-account-changed';
    return store.getState().editable ? null : 'board_read_only';
  }

  function commitBoardMutation(envelope: BoardEnvelope): CommitResult {
    const reason = refusalOf(envelope);
    if (reason) return { ok: false, reason };
    return changeHere(() => backEnd.commit(envelope));
  }

  function travel(move: () => CommitResult | null): CommitResult | null {
    const reason = refusalOf({ boardId, accountUserId: owner });
    if (reason) return { ok: false, reason };
    return changeHere(move);
  }

  return {
    boardId,
    store,
    commitBoardMutation,
    /** For listeners of the store: whether this window makes the change that they are called for. */
    isOwnChange: (): boolean => isOwnChange,
    /** The commit for the board's own tools: one step of undo for whoever opened the board. */
    edit(edits: readonly BoardEdit[], undo?: BoardEnvelope['undo']): CommitResult {
      const commands = edits.map((edit) => ({ ...edit, commandId: crypto.randomUUID() }) as BoardCommand);
      return commitBoardMutation({ boardId, accountUserId: owner, commands, ...(undo && { undo }) });
    },
    undo: () => travel(() => backEnd.undo()),
    redo: () => travel(() => backEnd.redo()),
    /** Whoever is at work on the board goes on; the steps of undo are those of the new back end. */
    setBackEnd(next: BoardBackEnd): void {
      release();
      backEnd = next;
      release = next.subscribe(refresh);
      refresh();
    },
    setAccess(next: typeof access): void {
      access = next;
      refresh();
    },
    /** While the window saves before a close, the board can be seen but not changed. */
    freeze(): void {
      frozen = true;
      refresh();
    },
    thaw(): void {
      frozen = false;
      refresh();
    },
    /** Ends the view of the board; the back end belongs to whoever made it. */
    close(): void {
      release();
    },
  };
}
