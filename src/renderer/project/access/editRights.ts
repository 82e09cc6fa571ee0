import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { projects } from '../index.ts';
import type { ProjectItem } from '../projectItems.ts';
import { findBoard, type PlacedBoard } from '../state/projectsState.ts';
import { findHomeProjectAmong, isHomeProject } from './homeProject.ts';

/** The rights of the account for a whole project, in lists and menus. */
export interface ProjectRights {
  /** Includes moving and copying. */
  rename: boolean;
  star: boolean;
  trash: boolean;
}

/** All members of a team can rename, move and copy its projects. Only its owner and admins can delete them. */
export function projectRightsOf({ board, folder }: ProjectItem): ProjectRights {
  if (board.isOnlyHere === true) return { rename: false, star: false, trash: false };
  const { ownership, role } = resolveBoardAuthority({ board, project: folder });
  const isOwn = ownership === 'owned';
  const isMember = ownership === 'team' && role !== null && role !== 'external_editor';
  return {
    rename: isOwn || isMember,
    star: isOwn || ownership === 'team',
    trash: isOwn || (isMember && role !== 'editor'),
  };
}

/**
 * Returns true if the account may create, rename and delete the boards and documents of a project. Everybody with edit
 * access may, not only the owner. Both lists are stored on the server, so a project that exists only on this computer
 * has none.
 */
export function canEditProjectItems(place: PlacedBoard | null): boolean {
  if (!place || place.board.isOnlyHere === true) return false;
  const { role } = resolveBoardAuthority(place);
  // All boards of the team are marked as read-only, because only the collaboration server writes their content.
  if (role === 'external_editor' && place.board.readOnly === true) return false;
  return role !== null && role !== 'viewer';
}

export function useCanEditProjectItems(boardId: ProjectId): boolean {
  const canEdit = useStore(projects.store, (state) => canEditProjectItems(findBoard(state.projects, boardId)));
  const isUnlisted = useStore(projects.store, () => projects.isDeleted(boardId));
  const [, setChecked] = useState<ProjectId | null>(null);
  useEffect(() => {
    // A card on a board can open a document of the home project on a computer that doesn't know that project yet.
    if (isUnlisted) void findHomeProjectAmong([boardId]).then(() => setChecked(boardId));
  }, [isUnlisted, boardId]);
  return canEdit || isHomeProject(boardId);
}
