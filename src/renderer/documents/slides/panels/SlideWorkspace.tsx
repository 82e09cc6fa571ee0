import type { XY } from 'fabric';
import { FileInput, FileText } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { DECK_FILES } from '../../../../shared/files/slideSources.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isEditingText } from '../../../board/keyboard/isEditableTarget.ts';
import { chooseFiles } from '../../../bridge/index.ts';
import { filesOfDrop } from '../../../platform/arrivingFiles.ts';
import { windowClose } from '../../../platform/closing/index.ts';
import { usePrintShortcut } from '../../../platform/downloads/usePrintShortcut.ts';
import { publicNameOf, useAccountName } from '../../../platform/session/accountName.ts';
import { accountOf, useSession } from '../../../platform/session/session.ts';
import { useReturnToWindow } from '../../../platform/useReturnToWindow.ts';
import { isHomeProject } from '../../../project/access/homeProject.ts';
import { addToast, type MenuAnchor, PointMenu } from '../../../ui/index.ts';
import { followWorkArea } from '../../../ui/workArea.ts';
import { DeckDialog } from '../deck/DeckDialog.tsx';
import { isDeck } from '../deck/isDeck.ts';
import { createWorkspace, type Workspace } from '../editor/createWorkspace.ts';
import { leavePanelField } from '../editor/leavePanelField.ts';
import { describeSlideError } from '../errorTexts.ts';
import { PdfDialog } from '../export/PdfDialog.tsx';
import { DocumentPicker } from '../import/DocumentPicker.tsx';
import { ImportDialog } from '../import/ImportDialog.tsx';
import { isImportable } from '../import/sourceFiles.ts';
import { OpenSlidesDialog } from '../list/OpenSlidesDialog.tsx';
import { createSlides, openSlides, saveSlidesAs } from '../list/slideCommands.ts';
import type { SlideSession } from '../session/slideSession.ts';
import { WorkspaceContext } from '../workspaceContext.ts';
import { CalibrateDialog } from './CalibrateDialog.tsx';
import { StageOverlay } from './CanvasStage.tsx';
import { Header } from './Header.tsx';
import { Notices } from './Notices.tsx';
import { objectMenu } from './objectMenu.ts';
import { PageStrip } from './PageStrip.tsx';
import { PropertyPanel } from './PropertyPanel.tsx';
import { ToolRail } from './ToolRail.tsx';
import { canEdit, useShortcuts } from './useShortcuts.ts';
import styles from './Workspace.module.css';

const NOBODY = { id: '' };

export interface SlideWorkspaceProps {
  session: SlideSession;
  boardId: ProjectId;
  /** The board that the user came from, for the back button. */
  canvas: string | null;
}

export default function SlideWorkspace({ session, boardId, canvas }: SlideWorkspaceProps) {
  const { t } = useTranslation('markup');
  const stage = useRef<HTMLDivElement>(null);
  const [workspace, setWorkspace] = useState<Workspace | null>(null);
  const [dialog, setDialog] = useState<'open' | 'pdf' | 'print' | 'documents' | null>(null);
  const [importing, setImporting] = useState<File[] | null>(null);
  const [decks, setDecks] = useState<File[]>([]);
  const [isBusy, setBusy] = useState(true);
  const [menu, setMenu] = useState<MenuAnchor | null>(null);
  const canvasVersion = useStore(session.store, (state) => state.canvasVersion);
  const isChanging = useStore(session.store, (state) => state.isChanging);
  const shownPage = useStore(session.store, ({ document, isMasterOpen }) =>
    isMasterOpen ? 'master' : document?.activePageId,
  );
  const author = useRef('');
  author.current = publicNameOf(useAccountName(accountOf(useSession()) ?? NOBODY));
  const fail = useCallback((error: unknown) => {
    addToast({ type: 'error', message: describeSlideError(error) });
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another session needs a new canvas
  useEffect(() => {
    const place = stage.current;
    if (!place) return;
    const element = document.createElement('canvas');
    // Otherwise, texts are drawn in another font than the one with which the canvas library measures them.
    element.lang = '';
    place.prepend(element);
    const words = () => ({ legend: t('measures.legend'), pieces: (count: number) => t('measures.pieces', { count }) });
    const made = createWorkspace(element, session, {
      words,
      stampLabel: (kind) => t(`stamps.${kind}`),
      author: () => author.current,
      choosePictures: chooseFiles,
      takeFiles: (files) => take(made, files),
      onFailure: fail,
      onUngroupable: () => addToast({ type: 'warning', message: t('notice.ungroupable'), replaceKey: 'ungroupable' }),
      onMeasureProblem: (reason) => addToast({ type: 'warning', message: t(reason), replaceKey: 'measure-problem' }),
    });
    const watcher = new ResizeObserver(() =>
      made.surface.view.resize({ width: place.clientWidth, height: place.clientHeight }),
    );
    made.surface.view.resize({ width: place.clientWidth, height: place.clientHeight });
    watcher.observe(place);
    const leaveWorkArea = followWorkArea(
      place,
      () => made.surface.focusOpenText() || place.focus({ preventScroll: true }),
    );
    let isClosing = false;
    const release = windowClose.holdWork({
      freeze() {
        isClosing = true;
      },
      thaw() {
        isClosing = false;
      },
      async drain() {
        // A document window also saves when the user switches to another program, and must then leave the open text alone.
        const isSaved = await (isClosing ? session.saveBeforeLeaving() : session.saveDrawn({ withPreview: true }));
        if (!isSaved) throw new Error('close_save_pending');
      },
    });
    setWorkspace(made);
    return () => {
      watcher.disconnect();
      leaveWorkArea();
      const notify = () => addToast({ type: 'error', message: t('notice.saveFailed'), replaceKey: 'slides-unsaved' });
      // Release the window afterwards: closing waits for large images that are still being added, and for a full disk.
      void made
        .dispose(notify)
        .then((isSaved) => !isSaved && notify())
        .finally(release);
    };
  }, [session]);

  useEffect(() => {
    if (!workspace || canvasVersion === 0) return;
    let isLatest = true;
    setBusy(true);
    workspace
      .showPage()
      .catch(fail)
      .finally(() => isLatest && setBusy(false));
    return () => {
      isLatest = false;
    };
  }, [workspace, canvasVersion, fail]);
  useShortcuts(workspace);
  usePrintShortcut(() => setDialog((open) => open ?? 'print'));
  // The main process doesn't watch slides that this window can't edit.
  useReturnToWindow(() => void (session.store.getState().access !== 'editing' && session.claimAgain()));

  /** The PDF is created from the saved pages, so it would lack changes that could not be saved. */
  async function saveForPdf(): Promise<void> {
    if (!(await session.flush({ isLeaving: false }))) throw codedError('drawing_document_unsaved');
  }

  /** Imports each page of a PDF or presentation, and each image, as a new page. */
  function takePages(files: readonly File[]): void {
    const others = files.filter((file) => !isDeck(file));
    setDecks(files.filter(isDeck));
    if (others.length) setImporting(others);
  }

  /** Handles dropped and pasted files: images are placed on the page, PDFs and presentations become new pages. */
  function take({ insertPictures }: Workspace, files: readonly File[] | Promise<readonly File[]>, place?: XY): void {
    const images = files instanceof Promise ? files.then(importDocuments) : importDocuments(files);
    if (images instanceof Promise || images.length) void insertPictures(images, place && { dropPoint: place });
  }

  /** Returns the images that are not a part of the import. */
  function importDocuments(files: readonly File[]): readonly File[] {
    const presentations = files.filter(isDeck);
    if (presentations.length) setDecks(presentations);
    const known = files.filter(isImportable);
    if (known.length + presentations.length < files.length) addToast({ type: 'error', message: t('unsupportedImage') });
    if (!known.some(({ type }) => type === 'application/pdf')) return known;
    setImporting(known);
    return [];
  }

  return (
    <WorkspaceContext value={workspace}>
      <div className={styles.workspace}>
        {workspace && (
          <>
            <Header
              onNew={() => void createSlides(boardId, canvas).catch(fail)}
              onOpen={() => setDialog('open')}
              onSaveAs={() => void saveSlidesAs(session, { boardId, canvas }).catch(fail)}
              onDownload={() => setDialog('pdf')}
              onPrint={() => setDialog('print')}
            />
            <PageStrip
              onDropFiles={takePages}
              importWays={() => [
                {
                  entries: [
                    {
                      label: t('documentPicker.fromComputer'),
                      icon: FileInput,
                      run: () => void chooseFiles(`application/pdf,image/*,${DECK_FILES}`).then(takePages),
                    },
                    { label: t('documentPicker.open'), icon: FileText, run: () => setDialog('documents') },
                  ],
                },
              ]}
            />
            <ToolRail />
          </>
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: handles the keys and dropped files of the canvas */}
        <div
          ref={stage}
          className={styles.stage}
          data-slide-stage={shownPage ?? ''}
          tabIndex={-1}
          aria-busy={isBusy || isChanging}
          onPointerDownCapture={leavePanelField}
          onContextMenu={(event) => {
            // In an open text, the browser's menu offers paste and spelling.
            if (isEditingText(event.target)) return;
            event.preventDefault();
            workspace?.editor.selectForMenu(event.nativeEvent);
            setMenu({ x: event.clientX, y: event.clientY });
          }}
          // If the stage appears below the files right before the drop, there is only a `dragenter` event.
          onDragEnter={(event) => event.preventDefault()}
          onDragOver={(event) => event.preventDefault()}
          onDrop={(event) => {
            if (!workspace) return;
            event.preventDefault();
            const place = workspace.surface.canvas.getScenePoint(event.nativeEvent);
            if (canEdit(workspace)) take(workspace, filesOfDrop(event.nativeEvent), place);
          }}
        >
          {workspace && <Notices />}
          {workspace && <StageOverlay />}
        </div>
        {workspace && <PropertyPanel />}
      </div>
      {workspace && (
        <>
          <CalibrateDialog />
          <PointMenu anchor={menu} groups={() => objectMenu(workspace)} onClose={() => setMenu(null)} />
          {dialog === 'open' && (
            <OpenSlidesDialog
              boardId={boardId}
              onClose={() => setDialog(null)}
              onOpen={(id, row) => {
                setDialog(null);
                // Slides of another project must not be exported with the name of this one.
                const ownId = row.boardId && !isHomeProject(row.boardId) ? row.boardId : boardId;
                openSlides(ownId, id, ownId === boardId ? canvas : null);
              }}
            />
          )}
          {dialog === 'documents' && (
            <DocumentPicker boardId={boardId} onChoose={(file) => takePages([file])} onClose={() => setDialog(null)} />
          )}
          {(dialog === 'pdf' || dialog === 'print') && (
            <PdfDialog
              place={session}
              boardId={boardId}
              beforeReading={saveForPdf}
              onPaper={dialog === 'print'}
              onClose={() => setDialog(null)}
            />
          )}
          {decks.length > 0 && (
            <DeckDialog files={decks} boardId={boardId} session={session} onClose={() => setDecks([])} />
          )}
          {importing && decks.length === 0 && (
            <ImportDialog
              files={importing}
              boardId={boardId}
              session={session}
              onClose={() => setImporting(null)}
              onDone={() => setImporting(null)}
            />
          )}
        </>
      )}
    </WorkspaceContext>
  );
}
