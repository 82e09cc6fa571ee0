import { useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { showPanel, useIsPanelOpen } from '../../board/screen/sidePanel.ts';
import { projects } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { SidePanel } from '../../ui/index.ts';
import { workArea } from '../../ui/workArea.ts';
import { CopyFilesDialog } from './CopyFilesDialog.tsx';
import { FileBrowser } from './FileBrowser.tsx';
import { fileCards, renameFileCards } from './fileCards.tsx';

/** Shows the files of a project in a panel beside its board. */
export function FilePanel({ canvas }: { canvas: BoardCanvasCore }) {
  const { t } = useTranslation('fileLibrary');
  const isOpen = useIsPanelOpen('files');
  const isEditable = useStore(canvas.board.store, ({ editable }) => editable);
  const [copied, setCopied] = useState<readonly LibraryFile[] | null>(null);
  const updateCards = useCallback((files: readonly LibraryFile[]) => renameFileCards(canvas, files), [canvas]);
  const { boardId } = canvas.board;
  const name = findBoard(projects.store.getState().projects, boardId)?.board.name ?? '';
  return (
    <SidePanel open={isOpen} onClose={() => showPanel(null)} title={t('title')} width={380}>
      <FileBrowser
        place={{ boardId }}
        project={{ id: boardId, name }}
        onCopy={setCopied}
        onRead={updateCards}
        {...(isEditable && {
          onPutOnBoard: (file: LibraryFile) => {
            canvas.endEditing();
            fileCards.placeAndShow(canvas, { ...file, title: file.name });
            // The new card is selected, so Delete must not delete the file. Wait until the menu has returned the focus.
            queueMicrotask(() => workArea.current?.focus({ preventScroll: true }));
          },
        })}
      />
      {copied && <CopyFilesDialog files={copied} onClose={() => setCopied(null)} />}
    </SidePanel>
  );
}
