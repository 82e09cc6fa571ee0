/*
 * Shows the dialogs that bring slides onto a board, and has wanted slides placed soon after an
 * editable board opens. A shared store says which dialog is open and on which canvas, and each
 * layer reacts only to its own. Files lead to the deck dialog, everything else to the chooser,
 * which can also create blank slides. New or chosen slides first get their card, then the rows of
 * the project are loaded again, from which the cards take their titles.
 */
import { Plus } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { documentKindOf } from '../../../../shared/board/assets/boardDocuments.ts';
import type { Point } from '../../../../shared/board/model.ts';
import type { DrawingDocumentSummaryRow } from '../../../../shared/drawing/drawingDocument.ts';
import { OFFICE_DESKTOP_FLAG } from '../../../../shared/office/officeDesktopSwitch.ts';
import { officeKindOfName } from '../../../../shared/office/officeFiles.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { finishOnBoard } from '../../../board/assets/finishOnBoard.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { addDocuments } from '../../../board/clipboard/files.ts';
import { isFlagOn } from '../../../bridge/index.ts';
import { addToast, Button } from '../../../ui/index.ts';
import { type CardTitles, useCardTitles } from '../../items/cards/useCardTitles.ts';
import { addOfficeFiles } from '../../office/board/officeCards.ts';
import { DeckDialog } from '../deck/DeckDialog.tsx';
import { describeSlideError } from '../errorTexts.ts';
import { OpenSlidesDialog } from '../list/OpenSlidesDialog.tsx';
import { createBlankSlides, openSlides } from '../list/slideCommands.ts';
import { type PlacedSlides, placeChosenSlides, placeSlides, placeWantedSlides } from './slideCards.ts';
import { closeSlideDialog, slideDialogs } from './slideDialogs.ts';
import { loadSlideRows, slideRows } from './slideRows.ts';

/**
 * When a board opens, it first restores its last view. Cards are placed after this delay, so that they appear in the
 * visible part.
 */
const VIEW_SETTLES_MS = 600;

/**
 * Defined outside the component, so that each render passes the same object to `useCardTitles`.
 */
const TITLES: CardTitles = {
  type: 'slideDocumentNode',
  idField: 'documentId',
  documentsOf: (boardId) => memberOf(slideRows.getState().rowsByBoard, boardId),
  reload: (boardId) => loadSlideRows(boardId).then(() => true),
  subscribe: (follow) => slideRows.subscribe(follow),
};

export function SlideLayer() {
  const { t } = useTranslation('slideCards');
  const canvas = useCanvas();
  useCardTitles(TITLES);
  const open = useStore(slideDialogs, (state) => state.open);
  const isEditable = useStore(canvas.board.store, ({ editable }) => editable);
  // If the canvas changes or editing is no longer allowed within the 600 ms, the timer is cleared
  // and nothing is placed.
  useEffect(() => {
    if (!isEditable) return;
    const settled = setTimeout(() => placeWantedSlides(canvas), VIEW_SETTLES_MS);
    return () => clearTimeout(settled);
  }, [canvas, isEditable]);
  // Has to stay below the hooks, because React needs the same hooks in each render, with or
  // without a dialog.
  if (open?.canvas !== canvas) return null;

  const { boardId } = canvas.board;
  const place = (row: PlacedSlides, at?: Point) => {
    placeSlides(canvas, row, at);
    void loadSlideRows(boardId).catch(() => {}); // The card repeats the request.
  };
  const chooseSlides = async (row: DrawingDocumentSummaryRow) => {
    try {
      // Unlike in `place`, this step is awaited, because it can fail and the user has to be told.
      // A failed loading of the rows afterwards has its own handler and doesn't show this message.
      await placeChosenSlides(canvas, row);
      void loadSlideRows(boardId).catch(() => {}); // The card repeats the request.
    } catch (error) {
      console.warn('[slides] could not be copied to the board:', error);
      addToast({ type: 'error', title: t('copyFailed'), message: describeSlideError(error) });
    }
  };
  if (open.kind === 'decks') {
    // The choices to keep the files or add them as office files are offered only if every file
    // qualifies. With two files of which one has no matching kind, the choice is missing for both.
    const { files, at } = open;
    return (
      <DeckDialog
        files={files}
        boardId={boardId}
        onKeep={files.every(({ name }) => documentKindOf(name)) ? () => addDocuments(canvas, files, at) : undefined}
        onAddAsOffice={
          isFlagOn(OFFICE_DESKTOP_FLAG) && files.every(({ name }) => officeKindOfName(name))
            ? () => void addOfficeFiles(canvas, files, at)
            : undefined
        }
        onMade={(made) => place(made, at)}
        onOpen={(id) => openSlides(boardId, id, canvas.viewId)}
        onClose={closeSlideDialog}
      />
    );
  }
  const create = () => {
    closeSlideDialog();
    canvas.endEditing();
    // `place` gets only the new row here, so `at` stays undefined. The second handler reports a
    // failed creation, but not an error thrown by `place`.
    void finishOnBoard(canvas, () =>
      createBlankSlides(boardId).then(place, (error: unknown) => {
        addToast({ type: 'error', title: t('createFailed'), message: describeSlideError(error) });
      }),
    );
  };
  return (
    <OpenSlidesDialog
      boardId={boardId}
      title={t('choose')}
      actions={
        <Button variant="primary" icon={Plus} data-autofocus onClick={create}>
          {t('create')}
        </Button>
      }
      onOpen={(_, row) => {
        closeSlideDialog();
        canvas.endEditing();
        // `chooseSlides` handles its own errors, so `finishOnBoard` needs no handler for a failed
        // copy.
        void finishOnBoard(canvas, () => chooseSlides(row));
      }}
      onClose={closeSlideDialog}
    />
  );
}
