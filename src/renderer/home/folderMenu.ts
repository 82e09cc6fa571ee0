import { PencilLine, Trash2 } from 'lucide-react';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { i18n } from '../locales/index.ts';
import type { MenuAction } from '../ui/index.ts';

export interface FolderRow {
  folder: ProjectRecord;
  /** True if it belongs to a team. The general folder of a team cannot be deleted. */
  isTeam: boolean;
  canRename: boolean;
  /** In a team, only the owner and admins can delete folders. */
  canDelete: boolean;
  /** True while a folder is being deleted, because only one can be deleted at a time. */
  isDeleting: boolean;
}

export type FolderMenuEntry = MenuAction & { id: 'rename' | 'delete' };

export function folderMenuEntries(
  { folder, isTeam, canRename, canDelete, isDeleting }: FolderRow,
  actions: { rename: () => void; remove: () => void },
): FolderMenuEntry[] {
  if (!canRename) return [];
  const rename = {
    id: 'rename',
    label: i18n.t('common:boardList.rename'),
    icon: PencilLine,
    run: actions.rename,
  } as const;
  if (isDeleting || !canDelete || (isTeam && folder.isDefault)) return [rename];
  const remove = { id: 'delete', label: i18n.t('tools:project.deleteFolder'), icon: Trash2, danger: true } as const;
  return [rename, { ...remove, run: actions.remove }];
}
