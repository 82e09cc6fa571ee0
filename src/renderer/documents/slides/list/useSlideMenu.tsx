/*
 * Holds the state of the menu and dialogs for the rows of a slide list, and returns handlers
 * together with the elements to render. A chosen menu entry either runs a command at once or sets
 * a state that leads to the next step, such as the PDF dialog. The name field is left to the
 * caller, which reads `renaming` and hands the result to `rename`. Renaming and copying go through
 * `attempt`, which reports a failure and then reloads the list.
 */
import { FileDown } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { addToast, type MenuAnchor, type MenuGroup, PointMenu } from '../../../ui/index.ts';
import { CopyItemDialog } from '../../items/CopyItemDialog.tsx';
import { openSlideWindow } from '../../items/documentWindows.ts';
import { notifyCopied } from '../../items/notifyCopied.ts';
import { documentMenu } from '../../items/rowMenu.ts';
import { placeSlidesOnBoard } from '../board/slideCards.ts';
import { describeSlideError } from '../errorTexts.ts';
import { PdfDialog } from '../export/PdfDialog.tsx';
import { drawingSpaceOf } from '../session/drawingCalls.ts';
import { copySlides, deleteSlides, openSlides, renameSlides } from './slideCommands.ts';

type Row = DrawingDocumentSummaryRow;
const NO_GROUP: MenuGroup = { entries: [] };

/** The menu of the slides in a project's list. */
export function useSlideMenu(boardId: ProjectId, canEdit: boolean, reload: () => Promise<void>) {
  const { t } = useTranslation(['slideCards', 'markup', 'pages', 'common']);
  const [menu, setMenu] = useState<{ row: Row; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [copying, setCopying] = useState<Row | null>(null);
  const [printing, setPrinting] = useState<string | null>(null);

  // Errors of the task end here as a toast, so callers need no handling of their own. The list is
  // reloaded after a failure too, because the task may have changed something before it failed.
  async function attempt(failure: 'renameFailed' | 'copyFailed', task: () => Promise<unknown>): Promise<void> {
    try {
      await task();
    } catch (error) {
      console.warn('[slides] a change failed:', error);
      addToast({ type: 'error', title: t(failure), message: describeSlideError(error) });
    }
    await reload();
  }

  // Without a target, the copy stays in this project and shows up through the reload. With a
  // target it is not in this list, so the user is notified and gets a way to open it there.
  const copy = (row: Row, target?: { id: string; name: string }) =>
    attempt('copyFailed', async () => {
      const copied = await copySlides(boardId, row, target);
      if (target) notifyCopied(target, () => openSlides(target.id, copied.id));
    });

  function groupsFor(row: Row): MenuGroup[] {
    // The empty defaults keep the download entry in its place before the last group, even if
    // `documentMenu` returns fewer groups.
    const [open = NO_GROUP, change = NO_GROUP, remove = NO_GROUP] = documentMenu(
      { boardId, canEdit },
      {
        open: () => openSlides(boardId, row.id),
        openWindow: () => void openSlideWindow(boardId, row),
        rename: () => setRenaming(row.id),
        duplicate: () => void copy(row),
        copyTo: () => setCopying(row),
        place: () => placeSlidesOnBoard(boardId, row),
        // The list is reloaded only if the slides are really gone, not if `deleteSlides` resolves
        // to false.
        remove: () => void deleteSlides(boardId, row).then((isGone) => (isGone ? reload() : undefined)),
      },
    );
    const download = { label: t('markup:pdfExport.title'), icon: FileDown, run: () => setPrinting(row.id) };
    return [open, change, { entries: [download] }, remove];
  }

  return {
    openFor: menu?.row.id ?? null,
    show: (row: Row, anchor: MenuAnchor) => setMenu({ row, anchor }),
    hide: () => setMenu(null),
    renaming,
    async rename(row: Row, name: string | null): Promise<void> {
      // Ends the renaming before the request, so the field does not wait for the answer. An empty,
      // null or unchanged name causes neither a request nor a reload.
      setRenaming(null);
      if (name && name !== row.title) await attempt('renameFailed', () => renameSlides(boardId, row, name));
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
            place={{ documentSpace: drawingSpaceOf(boardId), id: printing }}
            boardId={boardId}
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
