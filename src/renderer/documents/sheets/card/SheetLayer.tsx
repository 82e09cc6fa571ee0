/*
 * Connects sheets with the cards that stand for them on a board. The layer passes two adapters to
 * the hooks shared by document cards, one for cards that wait to be placed and one for titles, and
 * shows a dialog to choose or create a sheet. A small store outside React holds the canvas that
 * asked for the dialog, so other code can open it with chooseSheet. Choosing and creating both end
 * in the same function, which closes the dialog and places the card.
 */
import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { finishOnBoard } from '../../../board/assets/finishOnBoard.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { Button } from '../../../ui/index.ts';
import { ChooseDocumentDialog } from '../../items/cards/ChooseDocumentDialog.tsx';
import { type CardTitles, useCardTitles } from '../../items/cards/useCardTitles.ts';
import { useWaitingCards, type WaitingCards } from '../../items/cards/useWaitingCards.ts';
import { useSheetRows } from '../list/useSheetRows.ts';
import { attemptSheetChange, createBlankSheet, titleOf } from '../sheetCommands.ts';
import { sheets } from '../state/index.ts';
import { sheetCards, sheetIdOf } from './sheetCards.ts';

/** The board for which the dialog is open. */
const dialog = createStore<{ canvas: BoardCanvasCore | null }>(() => ({ canvas: null }));
const close = () => dialog.setState({ canvas: null });
export const chooseSheet = (canvas: BoardCanvasCore) => dialog.setState({ canvas });

/**
 * Defined outside the component, so the hook gets the same object at each render.
 */
const SHEETS: WaitingCards = {
  async list(boardId) {
    const answer = await invokeMain('sheets:pending-placements', { boardId });
    // A failed request counts as an empty list, so no error is shown from here.
    return answer.success ? answer.sheets : [];
  },
  markPlaced: (boardId, sheetIds, cardRemoved) => invokeMain('sheets:mark-placed', { boardId, sheetIds, cardRemoved }),
  idOf: sheetIdOf,
  ...sheetCards,
};

const TITLES: CardTitles = {
  type: 'sheetNode',
  idField: 'sheetId',
  // Reads the store at the time of the call, so the titles don't depend on a render of the layer.
  documentsOf: (boardId) => memberOf(sheets.lists.store.getState().rowsByBoard, boardId),
  reload: sheets.lists.load,
  subscribe: (follow) => sheets.lists.store.subscribe(follow),
};

/** Places cards of sheets, and asks which one. */
export function SheetLayer() {
  const canvas = useCanvas();
  useWaitingCards(SHEETS);
  useCardTitles(TITLES);
  // Compares the canvas itself, so the dialog opens only in the layer of the board that asked for
  // it.
  const isOpen = useStore(dialog, (state) => state.canvas === canvas);
  // The dialog is mounted only while it is open, so its rows aren't requested before that.
  return isOpen && <SheetDialog canvas={canvas} />;
}

function SheetDialog({ canvas }: { canvas: BoardCanvasCore }) {
  const { t } = useTranslation('sheets');
  const { boardId } = canvas.board;
  const { status, rows, retry } = useSheetRows(boardId);
  const place = (sheet: { id: string; title: string }) => {
    close();
    sheetCards.placeAndShow(canvas, sheet);
  };
  const create = () => {
    close();
    // The card is placed only after the new sheet exists, because its id is needed. If the
    // creation throws, place isn't called.
    void finishOnBoard(canvas, () => attemptSheetChange(async () => place(await createBlankSheet(boardId))));
  };
  return (
    <ChooseDocumentDialog
      title={t('choose')}
      rows={rows}
      status={status}
      texts={{ failed: t('listFailed'), empty: t('emptyDetail') }}
      onRetry={() => void retry()}
      onChoose={place}
      onClose={close}
      actions={
        <Button variant="primary" icon={Plus} data-autofocus onClick={create}>
          {t('create')}
        </Button>
      }
    >
      {(row) => <span>{titleOf(row)}</span>}
    </ChooseDocumentDialog>
  );
}
