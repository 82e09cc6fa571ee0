import { Copy, FolderInput, PencilLine, SquareArrowOutUpRight, Star, StarOff, Trash2, UsersRound } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../shared/ids.ts';
import { projectRightsOf } from '../project/access/editRights.ts';
import { copyProject, openProject, toggleStar, trashProject } from '../project/commands/projectCommands.ts';
import { kindOf, type ProjectItem } from '../project/projectItems.ts';
import { openShareDialog } from '../sharing/shareDialogState.ts';
import type { MenuGroup } from '../ui/index.ts';
import { MoveDialog } from './MoveDialog.tsx';
import { removeFromComputer } from './project/boardCommands.ts';

/** Returns the menu of a project, and the dialogs that it can open. */
export function useProjectMenu({
  rename,
  onCopied,
}: {
  rename: (boardId: ProjectId) => void;
  onCopied?: (boardId: ProjectId, copyId: ProjectId) => void;
}): {
  groupsFor: (item: ProjectItem) => MenuGroup[];
  dialogs: ReactNode;
} {
  const { t } = useTranslation(['common', 'project']);
  const [moving, setMoving] = useState<ProjectItem | null>(null);

  function groupsFor(item: ProjectItem): MenuGroup[] {
    const { id, name, starred } = item.board;
    const kind = kindOf(item);
    const rights = projectRightsOf(item);
    return [
      { entries: [{ label: t('boardList.open'), icon: SquareArrowOutUpRight, run: () => openProject(id) }] },
      {
        entries: [
          rights.rename && { label: t('boardList.rename'), icon: PencilLine, shortcut: 'F2', run: () => rename(id) },
          rights.star && {
            label: t(starred ? 'boardList.unstar' : 'boardList.star'),
            icon: starred ? StarOff : Star,
            run: () => void toggleStar(id, starred === true),
          },
          kind !== 'local' && {
            label: t('actions.share'),
            icon: UsersRound,
            run: () => openShareDialog({ kind: 'project', boardId: id }),
          },
          rights.rename && { label: t('boardList.moveToFolder'), icon: FolderInput, run: () => setMoving(item) },
          rights.rename && {
            label: t('boardList.copy'),
            icon: Copy,
            run: () => void copyProject(id, name, (copyId) => onCopied?.(id, copyId)),
          },
        ],
      },
      {
        entries: [
          rights.trash && {
            label: t('boardList.toTrash'),
            icon: Trash2,
            shortcut: 'Delete',
            danger: true,
            run: () => void trashProject(id),
          },
          kind === 'local' && {
            label: t('project:conflict.discard'),
            icon: Trash2,
            danger: true,
            run: () => void removeFromComputer(id),
          },
        ],
      },
    ];
  }

  return { groupsFor, dialogs: moving && <MoveDialog item={moving} onClose={() => setMoving(null)} /> };
}
