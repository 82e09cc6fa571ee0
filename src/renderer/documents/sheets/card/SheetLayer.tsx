import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { Button, Dialog, ListState, Message } from '../../../ui/index.ts';
import { useWaitingCards, type WaitingCards } from '../../items/cards/useWaitingCards.ts';
import { useSheetRows } from '../list/useSheetRows.ts';
import { attemptSheetChange, createBlankSheet, titleOf } from '../sheetCommands.ts';
import styles from './SheetLayer.module.css';
import { sheetCards, sheetIdOf } from './sheetCards.ts';

/** The board over which the dialog is open. */
const dialog = createStore<{ canvas: BoardCanvasCore | null }>(() => ({ canvas: null }));
const close = () => dialog.setState({ canvas: null });
export const chooseSheet = (canvas: BoardCanvasCore) => dialog.setState({ canvas });

const SHEETS: WaitingCards = {
  async list(boardId) {
    const answer = await invokeMain('sheets:pending-placements', { boardId });
    return answer.success ? answer.sheets : [];
  },
  markPlaced: (boardId, sheetIds) => invokeMain('sheets:mark-placed', { boardId, sheetIds }),
  idOf: sheetIdOf,
  ...sheetCards,
};

/** Places cards of sheets, and asks which one. */
export function SheetLayer() {
  const canvas = useCanvas();
  useWaitingCards(SHEETS);
  const isOpen = useStore(dialog, (state) => state.canvas === canvas);
  return isOpen && <SheetDialog canvas={canvas} />;
}

function SheetDialog({ canvas }: { canvas: BoardCanvasCore }) {
  const { t } = useTranslation('sheets');
  const { boardId } = canvas.board;
  const { status, rows, retry } = useSheetRows(boardId);
  const place = (sheet: { id: string; title: string }) => {
    close();
    sheetCards.place(canvas, sheet);
  };
  const create = () => {
    close();
    void attemptSheetChange(async () => place(await createBlankSheet(boardId)));
  };
  return (
    <Dialog
      open
      onClose={close}
      title={t('choose')}
      actions={
        <Button variant="primary" icon={Plus} onClick={create}>
          {t('create')}
        </Button>
      }
    >
      <ListState
        status={status}
        failure={t('listFailed')}
        onRetry={() => void retry()}
        isEmpty={rows.length === 0}
        empty={<Message title={t('emptyDetail')} />}
      >
        <ul className={styles.choices}>
          {rows.map((row) => (
            <li key={row.id}>
              <button type="button" onClick={() => place(row)}>
                {titleOf(row)}
              </button>
            </li>
          ))}
        </ul>
      </ListState>
    </Dialog>
  );
}
