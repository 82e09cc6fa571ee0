import { Copy, FolderInput, Frame, PencilLine, SquareArrowOutUpRight, Trash2 } from 'lucide-react';
import { i18n } from '../../locales/index.ts';
import type { MenuGroup } from '../../ui/index.ts';
import { copyTargetsOf } from './CopyItemDialog.tsx';
import { offeredRowActions, type RowActionId } from './rowActions.ts';

type DocumentAction = Exclude<RowActionId, 'download'>;

/** The menu of a page or sheet in a list. The screen must have loaded the texts of "pages". */
export function documentMenu(
  { boardId, canEdit }: { boardId: string; canEdit: boolean },
  run: Readonly<Record<DocumentAction, () => void>>,
): MenuGroup[] {
  const offered = offeredRowActions({
    kind: 'document',
    canWrite: canEdit,
    canEditProject: canEdit,
    canDuplicate: true,
    canPlace: true,
    hasCopyTargets: copyTargetsOf({ boardId }).length > 0,
    removalRight: null,
  });
  const labels = {
    open: { label: i18n.t('common:boardList.open'), icon: SquareArrowOutUpRight },
    rename: { label: i18n.t('pages:rename'), icon: PencilLine },
    duplicate: { label: i18n.t('pages:copy.duplicate'), icon: Copy },
    copyTo: { label: i18n.t('pages:copy.toProject'), icon: FolderInput },
    place: { label: i18n.t('pages:placeOnBoard'), icon: Frame },
    remove: { label: i18n.t('pages:remove'), icon: Trash2, danger: true },
  };
  const groups: DocumentAction[][] = [['open'], ['rename', 'duplicate', 'copyTo', 'place'], ['remove']];
  return groups.map((ids) => ({
    entries: ids.map((id) => offered.includes(id) && { ...labels[id], run: run[id] }),
  }));
}

/** Says who edits a document, below its name. */
export function editorRemark(
  holder: { displayName: string | null; email: string | null } | undefined,
): string | undefined {
  const name = holder?.displayName ?? holder?.email;
  return holder && (name ? i18n.t('pages:lease.lockedBy', { name }) : i18n.t('pages:lease.lockedBySomebody'));
}
