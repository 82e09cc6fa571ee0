import { useStore } from 'zustand';
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { projects } from '../../project/index.ts';
import { findBoard, type PlacedBoard } from '../../project/state/projectsState.ts';

/** Everybody who may edit a project may edit its documents. They are stored on the server only, so it has to be there. */
export function canEditDocuments(place: PlacedBoard | null): boolean {
  if (!place || place.board.isOnlyHere === true) return false;
  const { role } = resolveBoardAuthority(place);
  return role !== null && role !== 'viewer';
}

export function useCanEditDocuments(boardId: string): boolean {
  return useStore(projects.store, (state) => canEditDocuments(findBoard(state.projects, boardId)));
}
