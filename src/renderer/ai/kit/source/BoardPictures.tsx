import { Frame } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardNode } from '../../../../shared/board/model.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { nodeDisplayTitle } from '../../../board/nodes/nodeDisplayTitle.ts';
import { pictureOf } from '../../../board/nodes/picture/pictureOf.ts';
import { projects } from '../../../project/index.ts';
import { listProjects } from '../../../project/projectItems.ts';
import type { BoardSession } from '../../../project/session/boardSession.ts';
import { addToast, ListState, Message, Select, SkeletonTiles } from '../../../ui/index.ts';
import { isImageToolSourceNode } from '../../board/generateDock.ts';
import { useResultBoard } from '../page/useResultBoard.ts';
import { PictureGrid, Thumbnail } from './PictureGrid.tsx';
import { type SourcePicture, sourceFailureText, sourceOfNode } from './sourcePicture.ts';

interface BoardPicturesProps {
  firstBoardId: string | null;
  onPick: (picture: SourcePicture) => void;
}

export function BoardPictures({ firstBoardId, onPick }: BoardPicturesProps) {
  const { t, i18n } = useTranslation('aiTools');
  const folders = useStore(projects.store, (state) => state.projects);
  const items = listProjects(folders, { place: { kind: 'all' }, order: 'opened', language: i18n.language });
  const [chosen, setChosen] = useState(firstBoardId ?? items[0]?.board.id ?? null);
  const [attempt, setAttempt] = useState(0);
  if (!chosen) return <Message icon={Frame} title={t('source.noBoard')} />;
  return (
    <>
      <Select
        aria-label={t('source.places.board')}
        allowDeselect={false}
        searchable={items.length > 8}
        data={items.map(({ board }) => ({ value: board.id, label: board.name }))}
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
  return (
    <ListState
      status={status === 'open' ? 'ready' : status === 'failed' ? 'failed' : 'loading'}
      failure={t('source.boardFailed')}
      onRetry={onRetry}
      skeleton={<SkeletonTiles count={8} minWidth={140} />}
      isEmpty={false}
      empty={null}
    >
      {session && <Pictures session={session} onPick={onPick} />}
    </ListState>
  );
}

function Pictures({ session, onPick }: { session: BoardSession; onPick: BoardPicturesProps['onPick'] }) {
  const { t } = useTranslation('aiTools');
  const nodes = useStore(session.board.store, ({ content }) => content.nodes);
  const pictures = nodes.filter(isImageToolSourceNode);
  if (!pictures.length) return <Message icon={Frame} title={t('source.boardEmpty')} />;

  async function pick(node: BoardNode): Promise<void> {
    try {
      onPick(await sourceOfNode(session, node));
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
          picture: <Thumbnail assets={session.assets} assetId={String(assetId)} turns={turns} />,
          pick: () => void pick(node),
        };
      })}
    />
  );
}
