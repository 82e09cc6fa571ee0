import { Frame } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { toBoardContent } from '../../../../shared/board/content/storedForm.ts';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { openBoardCanvasId } from '../../../../shared/board/rows/boardCanvasIds.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { nodeDisplayTitle } from '../../../board/nodes/nodeDisplayTitle.ts';
import { shownMaterialSize } from '../../../board/nodes/picture/materialFile.ts';
import { pictureOf } from '../../../board/nodes/picture/pictureOf.ts';
import { captureAccountScope, invokeMain } from '../../../bridge/index.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { projectLabel } from '../../../project/access/ownerLabel.ts';
import { projects } from '../../../project/index.ts';
import { listProjects } from '../../../project/projectItems.ts';
import type { BoardSession } from '../../../project/session/boardSession.ts';
import { readServerBoard } from '../../../project/session/readServerBoard.ts';
import { canvasLists } from '../../../project/state/canvasLists.ts';
import { addToast, ListState, Message, Select, SkeletonTiles } from '../../../ui/index.ts';
import { isImageToolSourceNode } from '../../board/generateDock.ts';
import type { ShownBoard } from '../../board/shownPicture.ts';
import { useResultBoard } from '../page/useResultBoard.ts';
import { PictureGrid, Thumbnail } from './PictureGrid.tsx';
import { assetsOfBoard } from './sourceAssets.ts';
import { type SourcePicture, sourceFailureText, sourceOfNode } from './sourcePicture.ts';

interface BoardPicturesProps {
  firstBoardId: string | null;
  onPick: (picture: SourcePicture) => void;
}

export function BoardPictures({ firstBoardId, onPick }: BoardPicturesProps) {
  const { t, i18n } = useTranslation(['aiTools', 'common', 'tools']);
  const folders = useStore(projects.store, (state) => state.projects);
  const items = listProjects(folders, { place: { kind: 'all' }, order: 'opened', language: i18n.language });
  const [chosen, setChosen] = useState(firstBoardId ?? items[0]?.board.id ?? null);
  const [attempt, setAttempt] = useState(0);
  if (!chosen) return <Message icon={Frame} title={t('source.noBoard')} />;
  return (
    <>
      <Select
        aria-label={t('common:pages.project')}
        allowDeselect={false}
        searchable={items.length > 8}
        data={items.map((item) => ({ value: item.board.id, label: projectLabel(item) }))}
        value={chosen}
        onChange={setChosen}
      />
      <OpenedBoard
        key={`${chosen} ${attempt}`}
        boardId={chosen}
        onPick={onPick}
        onRetry={() => setAttempt(attempt + 1)}
      />
    </>
  );
}

interface OpenedBoardProps extends Pick<BoardPicturesProps, 'onPick'> {
  boardId: ProjectId;
  onRetry: () => void;
}

function OpenedBoard({ boardId, onPick, onRetry }: OpenedBoardProps) {
  const { t } = useTranslation('aiTools');
  const { status, session } = useResultBoard(boardId);
  const canvases = useStore(canvasLists, (lists) => memberOf(lists, boardId)) ?? [];
  const [chosen, setChosen] = useState<BoardId | null>(null);
  const canvasId = chosen ?? session?.canvasId;
  return (
    <ListState
      status={status === 'open' ? 'ready' : status === 'failed' ? 'failed' : 'loading'}
      failure={t('source.boardFailed')}
      onRetry={onRetry}
      skeleton={<SkeletonTiles count={8} minWidth={140} />}
      isEmpty={false}
      empty={null}
    >
      {canvases.length > 1 && (
        <Select
          aria-label={t('source.places.board')}
          allowDeselect={false}
          data={canvases.map(({ id, name }) => ({ value: id, label: name }))}
          value={canvasId}
          onChange={setChosen}
        />
      )}
      {session && canvasId === session.canvasId && <SessionPictures session={session} onPick={onPick} />}
      {session && canvasId && canvasId !== session.canvasId && (
        <ClosedBoardPictures key={canvasId} boardId={boardId} canvasId={canvasId} onPick={onPick} />
      )}
    </ListState>
  );
}

function SessionPictures({ session, onPick }: { session: BoardSession; onPick: BoardPicturesProps['onPick'] }) {
  const nodes = useStore(session.board.store, ({ content }) => content.nodes);
  return <Pictures place={session} nodes={nodes} onPick={onPick} />;
}

interface ClosedBoardPicturesProps extends Pick<BoardPicturesProps, 'onPick'> {
  boardId: ProjectId;
  canvasId: BoardId;
}

/** Only one board of a project can be open. The others are read from the server, so that the result board stays open. */
function ClosedBoardPictures({ boardId, canvasId, onPick }: ClosedBoardPicturesProps) {
  const { t } = useTranslation('aiTools');
  const [loaded, reload] = useLoaded(() => readNodes(boardId, canvasId));
  // Results are placed beside their source, which is not on the open board.
  const pickWithoutNode = (picture: SourcePicture) => onPick({ ...picture, nodeId: null });
  return (
    <ListState
      status={loaded.status}
      failure={t('source.boardFailed')}
      onRetry={() => void reload()}
      skeleton={<SkeletonTiles count={8} minWidth={140} />}
      isEmpty={false}
      empty={null}
    >
      {loaded.status === 'ready' && (
        <Pictures
          place={{ assets: assetsOfBoard(boardId), board: { boardId } }}
          nodes={loaded.value}
          onPick={pickWithoutNode}
        />
      )}
    </ListState>
  );
}

async function readNodes(boardId: ProjectId, canvasId: BoardId): Promise<readonly BoardNode[]> {
  // With "shared", the account's own projects are read as well.
  const ownership = namesTeamBoard(boardId) ? 'team' : 'shared';
  const answer = await readServerBoard(invokeMain, boardId, { scope: captureAccountScope(), canvasId, ownership });
  // If the board was deleted, the server returns the first one instead.
  if (answer.kind !== 'board' || openBoardCanvasId(answer.board) !== canvasId) throw codedError('board_not_found');
  return toBoardContent(answer.board).nodes;
}

interface PicturesProps extends Pick<BoardPicturesProps, 'onPick'> {
  place: ShownBoard;
  nodes: readonly BoardNode[];
}

function Pictures({ place, nodes, onPick }: PicturesProps) {
  const { t } = useTranslation('aiTools');
  const pictures = nodes.filter(isImageToolSourceNode);
  if (!pictures.length) return <Message icon={Frame} title={t('source.boardEmpty')} />;

  async function pick(node: BoardNode): Promise<void> {
    try {
      onPick({ ...(await sourceOfNode(place, node)), materialSize: shownMaterialSize(node) });
    } catch (error) {
      console.warn('[ai] a picture of a board could not be prepared:', error);
      addToast({ type: 'error', message: sourceFailureText(error) });
    }
  }
  return (
    <PictureGrid
      pictures={pictures.map((node) => {
        const { assetId, turns } = pictureOf(node);
        return {
          key: node.id,
          name: nodeDisplayTitle(node),
          picture: <Thumbnail assets={place.assets} assetId={String(assetId)} turns={turns} />,
          pick: () => void pick(node),
        };
      })}
    />
  );
}
