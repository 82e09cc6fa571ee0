/**
 * A board that is edited in memory. `persist` saves every change. Private boards pass it; tests and the board lab
 * don't.
 */

import { bindToBoard } from '../../../shared/board/content/boardBinding.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import { applyBoardCommands } from '../../../shared/board/editing/commands.ts';
import { createBoardHistory, type EntryFilter, type HistoryMove } from '../../../shared/board/editing/history.ts';
import type { BoardBackEnd, BoardContent, CommitReceipt, CommitResult } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';

export interface MemoryBackEndOptions {
  boardId: ProjectId;
  /** The stored board content. Invalid content results in an empty board. */
  body: unknown;
  /** Persists the new content before it is shown. If it throws, the change is discarded. */
  persist?: (content: BoardContent) => CommitReceipt;
}

export interface MemoryBackEnd extends BoardBackEnd {
  /**
   * Replaces the content with a version from another window or the server. The undo history is kept, and undo does not
   * revert changes of others.
   */
  adopt(body: unknown): void;
}

type Listener = Parameters<BoardBackEnd['subscribe']>[0];

export function createMemoryBackEnd({ boardId, body, persist = memoryReceipt }: MemoryBackEndOptions): MemoryBackEnd {
  const history = createBoardHistory();
  const listeners = new Set<Listener>();
  const read = (stored: unknown) => bindToBoard(toBoardContent(stored), boardId);
  let content = read(body);

  function show(next: BoardContent, local: boolean): void {
    content = next;
    for (const listener of [...listeners]) listener({ content, local });
  }

  function move(take: typeof history.undo, isMeant?: EntryFilter): CommitResult | null {
    const before = content;
    let receipt = memoryReceipt();
    const write = (next: BoardContent) => {
      if (next !== before) receipt = persist(next);
    };
    const moved: HistoryMove | null = take(before, write, isMeant);
    if (!moved) return null;
    show(moved.content, true);
    return { ok: true, changed: moved.content !== before, commandIds: [], receipt, skipped: moved.skipped };
  }

  return {
    get content() {
      return content;
    },
    history,
    commit({ commands, undo = {} }) {
      const outcome = applyBoardCommands(content, commands, boardId);
      if (!outcome.ok) return outcome;
      const commandIds = commands.map(({ commandId }) => commandId);
      if (outcome.content === content) return { ok: true, changed: false, commandIds, receipt: memoryReceipt() };
      const receipt = persist(outcome.content);
      if (undo === 'with-addition') history.recordWithAddition(content, outcome.content);
      else if (undo !== 'none') history.record(content, outcome.content, undo);
      show(outcome.content, true);
      return { ok: true, changed: true, commandIds, receipt };
    },
    undo: (isMeant) => move(history.undo, isMeant),
    redo: (isMeant) => move(history.redo, isMeant),
    adopt: (next) => show(read(next), false),
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    dispose() {
      listeners.clear();
      history.destroy();
    },
  };
}

function memoryReceipt(): CommitReceipt {
  return {
    savedLocally: Promise.resolve(),
    savedRemotely: Promise.resolve({ revision: null, acceptedSequence: null }),
  };
}
