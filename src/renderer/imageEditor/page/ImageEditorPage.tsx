import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { NewProjectButton, useHasNoProject } from '../../ai/kit/page/NewProjectButton.tsx';
import { canGenerateOn } from '../../ai/run/teamScope.ts';
import { turnsOf } from '../../board/nodes/picture/pictureOf.ts';
import { NO_PRESENCE } from '../../board/people/people.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { openPage, pageLink } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { canEditProjectItems } from '../../project/access/editRights.ts';
import { projectLabel } from '../../project/access/ownerLabel.ts';
import { projects } from '../../project/index.ts';
import { listProjects } from '../../project/projectItems.ts';
import { useOpenBoard } from '../../project/session/useOpenBoard.ts';
import { useViewOnly } from '../../project/session/useViewOnly.ts';
import { leaveBoard } from '../../project/tabs.ts';
import { Button, Message, Progress, RetryButton, Select } from '../../ui/index.ts';
import { canvasOfWorkingCopy } from '../document/saving/workingCopy.ts';
import { StartScreen } from '../start/StartScreen.tsx';
import styles from './ImageEditorPage.module.css';
import { OpenedDocument } from './OpenedDocument.tsx';
import { openDocument, openInEditor, pictureOfParams, pictureParams } from './openRequests.ts';
import { type DocumentOpening, useDocumentSession } from './useDocumentSession.ts';

/**
 * The page for `#/imageEditor?id=<project>&document=<document>`. `canvas` is the board of the project, and `node` is
 * the node that shows the document. Without a document, the page shows its start screen.
 */
export default function ImageEditorPage({ params }: PageProps) {
  const { id, canvas } = params;
  const { i18n } = useTranslation(['common', 'tools']);
  const { projects: folders, currentBoardId } = useStore(projects.store);
  const items = listProjects(folders, { place: { kind: 'all' }, order: 'opened', language: i18n.language });
  const boards = items
    // Guests of a team can edit documents on its boards, although they can't use AI there.
    .filter(({ board, folder }) => canGenerateOn(board.id) || canEditProjectItems({ board, project: folder }))
    .map((item) => ({ value: item.board.id, label: projectLabel(item) }));
  const isOffered = (wanted: string | null | undefined) => boards.some(({ value }) => value === wanted);
  const boardId = id ?? [currentBoardId, boards[0]?.value].find(isOffered) ?? null;
  const hasNoProject = useHasNoProject(boards);
  // Without a project, the user could edit a document, but not save it.
  if (!boardId && hasNoProject) return <NoProject />;
  return (
    <EditorOfBoard
      // Don't reuse it for another board of the project: a save that is still running would add its image there.
      key={`${boardId} ${canvas}`}
      boardId={boardId}
      canvasId={canvas ?? null}
      boards={boards}
      params={params}
    />
  );
}

function NoProject() {
  const { t } = useTranslation('imageEditor');
  return (
    <Message title={t('title')} detail={t('start.noProject')}>
      <NewProjectButton />
    </Message>
  );
}

interface EditorOfBoardProps extends PageProps {
  boardId: ProjectId | null;
  canvasId: BoardId | null;
  boards: readonly { value: string; label: string }[];
}

function EditorOfBoard({ boardId, canvasId, boards, params }: EditorOfBoardProps) {
  const { t } = useTranslation([
    'imageEditor',
    'common',
    'aiTools',
    'activity',
    'textToImage',
    'img2style',
    'focusExtend',
    'tools',
  ]);
  const board = useOpenBoard(boardId ?? '', canvasId);
  const session = board.status === 'open' ? board.session : null;
  const viewOnly = useViewOnly(session);
  useEffect(() => () => leaveBoard(boardId ?? ''), [boardId]);
  // Without the latest edits of others, a new document would be placed on top of their items.
  useEffect(() => session?.show(), [session]);
  const { document: docId, node: nodeId, name, open } = params;
  const turns = params.turns === undefined ? undefined : turnsOf(Number(params.turns) * 90);
  const address = { boardId, canvasId, docId, nodeId, name, open, turns, picture: pictureOfParams(params) };
  const { opening, retry } = useDocumentSession(address, session);
  // The other people on a shared board see which image is being edited.
  const editingNodeId = nodeId ?? address.picture?.nodeId;
  useEffect(() => {
    const people = session?.people;
    if (!editingNodeId || !people) return;
    people.show({ ...NO_PRESENCE, editingNodeId });
    return () => people.show(NO_PRESENCE);
  }, [session, editingNodeId]);
  const openedId = opening.status === 'open' ? opening.session.docId : null;
  const openedName = opening.status === 'open' ? opening.name : '';
  const openedPicture = opening.status === 'open' ? opening.picture : null;
  // The address of the start screen doesn't name the board.
  const place = { boardId, canvasId: canvasId ?? session?.canvasId ?? null };

  const isNew = opening.status === 'open' && opening.request !== null && opening.request === open;

  // Puts the id of a new document into the address, so that it is opened again after a reload. Other documents are
  // ignored here: right after the address has changed, the previous document is still open.
  useEffect(() => {
    if (!openedId || !isNew) return;
    const { open: _, ...kept } = params;
    const address = {
      ...kept,
      document: openedId,
      ...(boardId && { id: boardId }),
      ...(openedName && { name: openedName }),
      ...(openedPicture && pictureParams(openedPicture)),
    };
    location.replace(pageLink('imageEditor', address));
  }, [openedId, openedName, openedPicture, isNew, boardId, params]);

  if (opening.status === 'none') {
    return (
      <StartScreen
        boardId={boardId}
        destination={
          <Select
            className={styles.destination}
            label={t('start.destination')}
            allowDeselect={false}
            searchable={boards.length > 8}
            data={[...boards]}
            value={boardId}
            onChange={(next) => next && openPage('imageEditor', { id: next })}
          />
        }
        onNew={(document) => openInEditor({ kind: 'new', document }, place)}
        onFile={(file) => openInEditor({ kind: 'file', file }, place)}
        onPicture={(picture) => openInEditor({ kind: 'picture', picture }, place)}
        onWorkingCopy={async ({ docId, boardId: own, nodeId: node, fileName: name }) => {
          // A document whose project was deleted is saved on the selected board.
          if (own === null || projects.isDeleted(own)) openDocument(docId, { boardId, node, name });
          else openDocument(docId, { boardId: own, canvasId: await canvasOfWorkingCopy(docId), node, name });
        }}
      />
    );
  }
  if (opening.status === 'open') {
    return (
      <OpenedDocument
        key={opening.session.docId}
        {...opening}
        place={place}
        isCropping={params.tool === 'crop'}
        isReadOnly={viewOnly !== null}
        back={linkBack({ boardId, canvasId })}
      />
    );
  }
  return <Waiting opening={opening} boardId={boardId} canvasId={canvasId} onRetry={retry} />;
}

interface PlaceProps {
  boardId: ProjectId | null;
  canvasId: BoardId | null;
}

function linkBack({ boardId, canvasId }: PlaceProps): string {
  return boardId ? pageLink('board', { id: boardId, ...(canvasId && { canvas: canvasId }) }) : pageLink('home');
}

function Opening({ progress }: Pick<Extract<DocumentOpening, { status: 'opening' }>, 'progress'>) {
  const { t } = useTranslation('imageEditor');
  const { done = 0, total = 0 } = progress ?? {};
  return (
    <div className={styles.waiting} role="status">
      <Progress label={t('opening')} percent={total ? (done / total) * 100 : null} />
    </div>
  );
}

interface WaitingProps extends PlaceProps {
  opening: Extract<DocumentOpening, { status: 'opening' | 'failed' }>;
  onRetry: () => void;
}

const FAILURES = ['psd_unreadable', 'psd_too_large', 'image_unreadable', 'image_doc_missing'] as const;

function Waiting({ opening, onRetry, ...place }: WaitingProps) {
  const { t } = useTranslation(['imageEditor', 'common']);
  if (opening.status === 'opening') return <Opening progress={opening.progress} />;
  const known = FAILURES.find((code) => code === opening.code);
  return (
    <Message
      role="alert"
      title={t('failed.title')}
      detail={known ? t(`failed.${known}`) : commonFailureTextOr(opening.code, t('failed.other'))}
    >
      <Button onClick={() => location.assign(linkBack(place))}>{t('backToBoard')}</Button>
      {known ? (
        <Button onClick={() => openPage('imageEditor', place.boardId ? { id: place.boardId } : {})}>
          {t('failed.another')}
        </Button>
      ) : (
        <RetryButton onRetry={onRetry} />
      )}
    </Message>
  );
}
