import { Sparkles } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { accountAssets } from '../../../project/pictures/accountAssets.ts';
import { Button, ListState, Message, SkeletonTiles } from '../../../ui/index.ts';
import { nameOfEntry, useHistoryList, useMoreWhileEmpty } from '../../history/historyList.ts';
import { isModelEntry, isVideoEntry } from '../../history/saveEntries.ts';
import { PictureGrid, Thumbnail } from './PictureGrid.tsx';
import type { SourcePicture } from './sourcePicture.ts';

export function HistoryPictures({ onPick }: { onPick: (picture: SourcePicture) => void }) {
  const { t } = useTranslation('aiTools');
  const list = useHistoryList({});
  const pictures = list.entries.flatMap((entry) => {
    const { id, resultAssetId: assetId } = entry;
    if (!assetId || isModelEntry(entry) || isVideoEntry(entry)) return [];
    const name = nameOfEntry(entry);
    const pick = () => onPick({ assetId, name, boardId: null, nodeId: null });
    return [{ key: id, name, picture: <Thumbnail assets={accountAssets} assetId={assetId} />, pick }];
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
