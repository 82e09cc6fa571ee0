import { FilePlus2, FileSpreadsheet, FileText } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { useCanvas, useCanvasState } from '../../../board/canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { holdWindowDuring } from '../../../platform/closing/holdWindowDuring.ts';
import { ActionMenu, Button } from '../../../ui/index.ts';
import { ChooseDocumentDialog } from '../../items/cards/ChooseDocumentDialog.tsx';
import { type CardTitles, useCardTitles } from '../../items/cards/useCardTitles.ts';
import { useWaitingCards, type WaitingCards } from '../../items/cards/useWaitingCards.ts';
import { useOfficeList } from '../list/useOfficeList.ts';
import { OfficeIcon } from '../OfficeIcon.tsx';
import { callOffice } from '../officeCalls.ts';
import { type AddedFile, chooseOfficeFiles, createOfficeFile } from '../officeCommands.ts';
import { loadOfficeRows, officeRows, refreshOfficeRows, retryMissingPictures } from '../officeRows.ts';
import { EmbeddedEditor } from './EmbeddedEditor.tsx';
import { type CardOfficeFile, officeCards, officeFileOf, placeUploaded } from './officeCards.ts';

/** The board for which the dialog is open. */
const dialog = createStore<{ canvas: BoardCanvasCore | null }>(() => ({ canvas: null }));
const close = () => dialog.setState({ canvas: null });
export const chooseOfficeFile = (canvas: BoardCanvasCore) => dialog.setState({ canvas });

const FILES: WaitingCards<CardOfficeFile> = {
  list: async (boardId) => (await callOffice('office-files:pending-placements', { boardId })).files,
  markPlaced: (boardId, fileIds, cardRemoved) =>
    callOffice('office-files:mark-placed', { boardId, fileIds, cardRemoved }),
  idOf: (node: BoardNode) => officeFileOf(node)?.id ?? null,
  ...officeCards,
};

const TITLES: CardTitles = {
  type: 'officeFileNode',
  idField: 'officeFileId',
  documentsOf: (boardId) => memberOf(officeRows.getState().rowsByBoard, boardId),
  reload: (boardId) => loadOfficeRows(boardId).then(() => true),
  subscribe: (follow) => officeRows.subscribe(follow),
};

/** Shows the dialog for adding a file to the board, and keeps the cards up to date. */
export function OfficeLayer() {
  const canvas = useCanvas();
  const { boardId } = canvas.board;
  useWaitingCards(FILES);
  useCardTitles(TITLES);
  const hasCards = useCanvasState(({ scene }) => scene.items.some(({ node }) => node.type === 'officeFileNode'));
  const isOpen = useStore(dialog, (state) => state.canvas === canvas);
  // The cards show nothing without the list. `useCardTitles` only reloads it later.
  useEffect(() => {
    if (!hasCards) return;
    retryMissingPictures();
    refreshOfficeRows(boardId);
  }, [hasCards, boardId]);
  return (
    <>
      {isOpen && <OfficeDialog canvas={canvas} />}
      <EmbeddedEditor boardId={boardId} />
    </>
  );
}

function OfficeDialog({ canvas }: { canvas: BoardCanvasCore }) {
  const { t } = useTranslation('officeFiles');
  const { boardId } = canvas.board;
  const { status, rows, retry } = useOfficeList(boardId);
  const place = (file: AddedFile | null) => {
    close();
    if (file) placeUploaded(canvas, file, () => officeCards.placeAndShow(canvas, file));
  };
  const create = (kind: 'docx' | 'hwpx' | 'xlsx') =>
    void holdWindowDuring(createOfficeFile(boardId, kind).then(place), 'close_import_running');
  const ways = () => [
    {
      entries: [
        { label: t('newWord'), icon: FileText, run: () => create('docx') },
        { label: t('newHangul'), icon: FileText, run: () => create('hwpx') },
        { label: t('newEstimate'), icon: FileSpreadsheet, run: () => create('xlsx') },
        { label: t('addFromComputer'), icon: FilePlus2, run: () => void chooseOfficeFiles(boardId, place) },
      ],
    },
  ];
  return (
    <ChooseDocumentDialog
      title={t('choose')}
      rows={rows}
      status={status}
      texts={{ failed: t('listFailed'), empty: t('empty') }}
      onRetry={() => void retry()}
      onChoose={place}
      onClose={close}
      actions={
        <ActionMenu groups={ways}>
          <Button variant="primary" data-autofocus>
            {t('add')}
          </Button>
        </ActionMenu>
      }
    >
      {({ title, kind }) => (
        <>
          <OfficeIcon kind={kind} />
          <span>{title}</span>
          <small>{t(`kinds.${kind}`)}</small>
        </>
      )}
    </ChooseDocumentDialog>
  );
}
