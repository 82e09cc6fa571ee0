import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';

const NO_BOARD = createStore(() => null);

/** Returns the current version of a node on an open board, or null if it was deleted. */
export function useNode(session: BoardSession | null, nodeId: string | null): BoardNode | null {
  const view = useStore(session?.board.store ?? NO_BOARD);
  return view?.content.nodes.find(({ id }) => id === nodeId) ?? null;
}
