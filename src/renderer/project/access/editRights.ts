import { useStore } from 'zustand';
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { projects } from '../index.ts';
import { findBoard, type PlacedBoard } from '../state/projectsState.ts';

/**
 * Whether the account may create, rename and delete the boards and documents of a project. Everybody with edit access
 * may, not only the owner. Both lists are stored on the server only, so a project that is only on this computer has none.
 */
export function canEditProjectItems(place: PlacedBoard | null): boolean {
  if (!place || place.board.isOnlyHere === true) return false;
  const { role } = resolveBoardAuthority(place);
  return role !== null && role !== 'viewer';
}

export function useCanEditProjectItems(boardId: string): boolean {
  return useStore(projects.store, (state) => canEditProjectItems(findBoard(state.projects, boardId)));
}
