import { Sparkles } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { Button, ListState, Message, SkeletonTiles } from '../../../ui/index.ts';
import { type HistoryListState, nameOfEntry, useHistoryList, useMoreWhileEmpty } from '../../history/historyList.ts';
import { isModelEntry, isVideoEntry } from '../../history/saveEntries.ts';
import { useTeamHistory } from '../../history/TeamHistoryList.tsx';
import { teamScopeOf } from '../../run/teamScope.ts';
import { PictureGrid, Thumbnail } from './PictureGrid.tsx';
import { assetsOfBoard } from './sourceAssets.ts';
import type { SourcePicture } from './sourcePicture.ts';

interface HistoryPicturesProps {
  boardId: ProjectId | null;
  onPick: (picture: SourcePicture) => void;
}

/** Results for a team board are in the history of the team. */
export function HistoryPictures({ boardId, onPick }: HistoryPicturesProps) {
  const team = boardId === null ? null : teamScopeOf(boardId);
  if (!team) return <AccountPictures onPick={onPick} />;
  return <TeamPictures organizationId={team.organizationId} boardId={boardId} onPick={onPick} />;
}

function AccountPictures({ onPick }: Pick<HistoryPicturesProps, 'onPick'>) {
  return <Pictures list={useHistoryList({})} boardOf={() => null} onPick={onPick} />;
}

function TeamPictures({ organizationId, boardId, onPick }: HistoryPicturesProps & { organizationId: string }) {
  const list = useTeamHistory({ organizationId, boardId });
  return <Pictures list={list} boardOf={(madeOn) => madeOn ?? null} onPick={onPick} />;
}

interface PicturesProps extends Pick<HistoryPicturesProps, 'onPick'> {
  list: HistoryListState & { reload: () => void; more: () => void };
  boardOf: (madeOn: string | null | undefined) => string | null;
}

function Pictures({ list, boardOf, onPick }: PicturesProps) {
  const { t } = useTranslation('aiTools');
  const pictures = list.entries.flatMap((entry) => {
    const { id, resultAssetId: assetId } = entry;
    if (!assetId || isModelEntry(entry) || isVideoEntry(entry)) return [];
    const name = nameOfEntry(entry);
    const boardId = boardOf(entry.boardId);
    const pick = () => onPick({ assetId, name, boardId, nodeId: null });
    return [{ key: id, name, picture: <Thumbnail assets={assetsOfBoard(boardId)} assetId={assetId} />, pick }];
  });
  useMoreWhileEmpty(list, pictures.length);
  return (
    <ListState
      status={list.status}
      failure={t('source.historyFailed')}
      onRetry={list.reload}
      skeleton={<SkeletonTiles count={8} minWidth={140} />}
      isEmpty={pictures.length === 0 && !list.hasMore}
      empty={<Message icon={Sparkles} title={t('source.historyEmpty')} />}
    >
      <PictureGrid pictures={pictures} />
      {list.hasMore && (
        <Button variant="quiet" fullWidth onClick={list.more}>
          {t('source.more')}
        </Button>
      )}
    </ListState>
  );
}
