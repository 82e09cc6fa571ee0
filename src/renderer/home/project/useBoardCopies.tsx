/*
 * Connects the copy entries of a board's menu with the dialog for choosing another project. The
 * project is looked up in the projects store, and its kind decides whether there are entries at
 * all. Choosing the second entry stores the board in state, which keeps the dialog in the returned
 * node until it is closed.
 */
import { Copy, FolderOutput } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { projects } from '../../project/index.ts';
import { kindOf } from '../../project/projectItems.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import type { MenuAction } from '../../ui/index.ts';
import { copyBoard } from './boardCommands.ts';
import { CopyBoardDialog } from './CopyBoardDialog.tsx';

/** Returns the menu entries that copy a board, and the dialog that one of them opens. */
export function useBoardCopies(boardId: ProjectId): {
  copiesOf: (board: BoardCanvasEntry) => MenuAction[];
  /**
   * The caller has to render this, or the second entry has no visible effect.
   */
  copyDialog: ReactNode;
} {
  const { t } = useTranslation('project');
  const [copying, setCopying] = useState<BoardCanvasEntry | null>(null);
  const folders = useStore(projects.store, (state) => state.projects);
  // Null if the project is not listed. The menu then has no copy entries, and an open dialog
  // disappears.
  const place = findBoard(folders, boardId);
  const item = place && { board: place.board, folder: place.project };
  return {
    copiesOf(board) {
      // The server does not copy boards from projects of other users.
      if (!item || !['own', 'team'].includes(kindOf(item))) return [];
      // Duplicating passes the project's own record as the target, so copyBoard sees equal ids and
      // reports a duplicate.
      return [
        { label: t('boards.duplicate'), icon: Copy, run: () => void copyBoard(boardId, board, item.board) },
        { label: t('boards.copyTo'), icon: FolderOutput, run: () => setCopying(board) },
      ];
    },
    copyDialog: item && copying && <CopyBoardDialog item={item} board={copying} onClose={() => setCopying(null)} />,
  };
}
