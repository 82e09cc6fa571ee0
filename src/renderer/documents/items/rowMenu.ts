/*
 * Turns the rights and callbacks that a screen passes in into the menu groups of one document, and
 * words the remark about its current editor. `offeredRowActions` decides which actions appear, and
 * each of them is then joined with its label, icon and callback. Texts are looked up on each call,
 * not once at import.
 */
import { AppWindow, Copy, FolderInput, Frame, PencilLine, SquareArrowOutUpRight, Trash2 } from 'lucide-react';
import type { ProjectId } from '../../../shared/ids.ts';
import { i18n } from '../../locales/index.ts';
import type { MenuGroup } from '../../ui/index.ts';
import { copyTargetsOf } from './CopyItemDialog.tsx';
import { offeredRowActions, type RowActionId } from './rowActions.ts';

/**
 * `offeredRowActions` grants "download" to slides only, so callers pass no callback for it and
 * `labels` needs no entry.
 */
type DocumentAction = Exclude<RowActionId, 'download'>;

/** The menu of a document in a list. The screen must have loaded the "pages" texts. */
export function documentMenu(
  { boardId, canEdit }: { boardId: ProjectId; canEdit: boolean },
  { openWindow, ...run }: Readonly<Record<DocumentAction, () => void>> & { openWindow?: () => void },
): MenuGroup[] {
  // Without `canEdit` only "open" is left, because `removalRight: null` makes removal depend on
  // `canWrite`.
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
  // An action that is not offered leaves `false` in its place, so a reader's last group is
  // `[false]`.
  const entriesOf = (...ids: DocumentAction[]) =>
    ids.map((id) => offered.includes(id) && { ...labels[id], run: run[id] });
  const inWindow = openWindow && { label: i18n.t('common:documentWindow.open'), icon: AppWindow, run: openWindow };
  return [
    { entries: [...entriesOf('open'), inWindow] },
    { entries: entriesOf('rename', 'duplicate', 'copyTo', 'place') },
    { entries: entriesOf('remove') },
  ];
}

/** Returns the text below a document's name that says who is editing it. */
export function editorRemark(
  holder: { displayName: string | null; email: string | null } | undefined,
): string | undefined {
  // With neither name nor email, the remark says "somebody"; without a holder there is none.
  const name = holder?.displayName ?? holder?.email;
  return holder && (name ? i18n.t('pages:lease.lockedBy', { name }) : i18n.t('pages:lease.lockedBySomebody'));
}
