import { AppWindow, Copy, FileDown, FolderInput, Frame, PencilLine, SquareArrowOutUpRight, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import { addToast, type MenuAction, type MenuAnchor, type MenuGroup, PointMenu } from '../../../ui/index.ts';
import { CopyItemDialog, copyTargetsOf } from '../../items/CopyItemDialog.tsx';
import { openSlideWindow } from '../../items/documentWindows.ts';
import { offeredRowActions, type RowActionId } from '../../items/rowActions.ts';
import { placeSlidesOnBoard } from '../board/slideCards.ts';
import { describeSlideError } from '../errorWords.ts';
import { PdfDialog } from '../export/PdfDialog.tsx';
import type { PdfVariant } from '../export/slidePdf.ts';
import { drawingSpaceOf } from '../session/drawingCalls.ts';
import { copySlides, deleteSlides, openSlides, renameSlides } from './slideCommands.ts';

type Row = DrawingDocumentSummaryRow;

/** What can be done with the slides of a project's list. */
export function useSlideMenu(boardId: string, canEdit: boolean, reload: () => Promise<void>) {
  const { t } = useTranslation(['slideCards', 'markup', 'pages', 'common']);
  const [menu, setMenu] = useState<{ row: Row; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [copying, setCopying] = useState<Row | null>(null);
  const [printing, setPrinting] = useState<{ id: string; variant: PdfVariant } | null>(null);

  async function attempt(failure: 'renameFailed' | 'copyFailed', task: () => Promise<unknown>): Promise<void> {
    try {
      await task();
    } catch (error) {
      console.warn('[slides] a change failed:', error);
      addToast({ type: 'error', title: t(failure), message: describeSlideError(error) });
    }
    await reload();
  }

  const copy = (row: Row, target?: { id: string; name: string }) =>
    attempt('copyFailed', async () => {
      await copySlides(boardId, row, target);
      if (target) addToast({ type: 'success', message: t('copied', { name: target.name }) });
    });

  function groupsFor(row: Row): MenuGroup[] {
    const offered = offeredRowActions({
      kind: 'slides',
      canWrite: canEdit,
      canEditProject: canEdit,
      canDuplicate: true,
      canPlace: true,
      hasCopyTargets: copyTargetsOf({ boardId }).length > 0,
      removalRight: null,
    });
    const entry = (id: RowActionId, action: MenuAction) => offered.includes(id) && action;
    const open = () => openSlides(boardId, row.id);
    const remove = () => void deleteSlides(boardId, row).then((isGone) => (isGone ? reload() : undefined));
    return [
      {
        entries: [
          entry('open', { label: t('common:boardList.open'), icon: SquareArrowOutUpRight, run: open }),
          { label: t('common:documentWindow.open'), icon: AppWindow, run: () => void openSlideWindow(boardId, row) },
        ],
      },
      {
        entries: [
          entry('rename', { label: t('rename'), icon: PencilLine, run: () => setRenaming(row.id) }),
          entry('duplicate', { label: t('pages:copy.duplicate'), icon: Copy, run: () => void copy(row) }),
          entry('copyTo', { label: t('pages:copy.toProject'), icon: FolderInput, run: () => setCopying(row) }),
          entry('place', { label: t('placeOnBoard'), icon: Frame, run: () => placeSlidesOnBoard(boardId, row) }),
        ],
      },
      {
        entries: [
          entry('download', {
            label: t('pdfWithNotes'),
            icon: FileDown,
            run: () => setPrinting({ id: row.id, variant: 'notes' }),
          }),
          entry('download', {
            label: t('pdfClean'),
            icon: FileDown,
            run: () => setPrinting({ id: row.id, variant: 'clean' }),
          }),
        ],
      },
      { entries: [entry('remove', { label: t('markup:documents.remove'), icon: Trash2, danger: true, run: remove })] },
    ];
  }

  return {
    openFor: menu?.row.id ?? null,
    show: (row: Row, anchor: MenuAnchor) => setMenu({ row, anchor }),
    hide: () => setMenu(null),
    renaming,
    async rename(row: Row, name: string | null): Promise<void> {
      setRenaming(null);
      if (name && name !== row.title) await attempt('renameFailed', () => renameSlides(boardId, row.id, name));
    },
    elements: (
      <>
        <PointMenu
          anchor={menu?.anchor ?? null}
          groups={() => (menu ? groupsFor(menu.row) : [])}
          onClose={() => setMenu(null)}
        />
        {printing && (
          <PdfDialog
            place={{ documentSpace: drawingSpaceOf(boardId), id: printing.id }}
            chosen={printing.variant}
            onClose={() => setPrinting(null)}
          />
        )}
        {copying && (
          <CopyItemDialog
            boardId={boardId}
            onChoose={(target) => void copy(copying, target)}
            onClose={() => setCopying(null)}
          />
        )}
      </>
    ),
  };
}
