import {
  Copy,
  Download,
  Ellipsis,
  ImagePlus,
  SlidersHorizontal,
  Sparkles,
  TextCursorInput,
  Trash2,
} from 'lucide-react';
import { memo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { copyPicture, savePictureAs } from '../../board/nodes/picture/pictureFiles.ts';
import {
  ActionMenu,
  addToast,
  Button,
  IconButton,
  ListState,
  type MenuAction,
  type MenuGroup,
  Message,
  SkeletonTiles,
} from '../../ui/index.ts';
import { reopenEntry } from '../kit/page/openTool.ts';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { toolOfEntry } from '../tools/registry.ts';
import { saveVideo } from '../videos/saveVideo.ts';
import styles from './HistoryPanel.module.css';
import { pictureIdOf, reusePrompt } from './historyEntries.ts';
import { type HistoryListState, nameOfEntry } from './historyList.ts';
import { isVideoEntry } from './saveEntries.ts';

type EntryAssets = Pick<BoardAssets, 'loadAsset' | 'readFile'>;

interface HistoryGridProps {
  list: HistoryListState & { reload: () => void; more: () => void };
  assetsOf: (entry: HistoryEntry) => EntryAssets;
  /** For entries of several people. */
  authorOf?: (entry: HistoryEntry) => string;
  pickLabel: string;
  onPick: (entry: HistoryEntry) => void | Promise<void>;
  onRemove?: (entry: HistoryEntry) => void;
  onEmpty?: (() => void) | undefined;
  selectedId?: string | null;
}

/** The results of a history as tiles, each with what can be done with it. */
export function HistoryGrid(props: HistoryGridProps) {
  const { list, assetsOf, authorOf, pickLabel, onRemove, onEmpty, selectedId = null } = props;
  const { t } = useTranslation('textToImage');
  const latest = useRef(props);
  latest.current = props;
  // The same object for all tiles, so that loading more entries doesn't draw the loaded ones again.
  const [actions] = useState<TileActions>(() => ({
    pick: (entry) => void latest.current.onPick(entry),
    remove: (entry) => latest.current.onRemove?.(entry),
  }));

  return (
    <ListState
      status={list.status}
      failure={t('historyFailed')}
      onRetry={list.reload}
      skeleton={<SkeletonTiles count={6} minWidth={120} />}
      isEmpty={list.entries.length === 0 && !list.hasMore}
      empty={
        <Message icon={Sparkles} title={t('historyEmpty')} detail={t('historyEmptyDetail')}>
          {onEmpty && <Button onClick={onEmpty}>{t('title')}</Button>}
        </Message>
      }
    >
      <ul className={styles.entries}>
        {list.entries.map((entry) => (
          <Tile
            key={entry.id}
            entry={entry}
            assets={assetsOf(entry)}
            author={authorOf?.(entry)}
            pickLabel={pickLabel}
            isSelected={entry.id === selectedId}
            isRemovable={onRemove !== undefined}
            actions={actions}
          />
        ))}
      </ul>
      {list.hasMore && (
        <Button variant="quiet" fullWidth onClick={list.more}>
          {t('more')}
        </Button>
      )}
    </ListState>
  );
}

interface TileActions {
  pick: (entry: HistoryEntry) => void;
  remove: (entry: HistoryEntry) => void;
}

interface TileProps {
  entry: HistoryEntry;
  assets: EntryAssets;
  author: string | undefined;
  pickLabel: string;
  isSelected: boolean;
  isRemovable: boolean;
  actions: TileActions;
}

const Tile = memo(function Tile({ entry, assets, author, pickLabel, isSelected, isRemovable, actions }: TileProps) {
  const { t } = useTranslation(['textToImage', 'canvas', 'aiTools', 'video']);
  const settingsLabel = t('aiTools:result.settings');
  const name = nameOfEntry(entry);
  const pictureId = pictureIdOf(entry);

  async function reuse(): Promise<void> {
    const isReused = await reusePrompt(entry).catch(() => false);
    if (!isReused) addToast({ type: 'warning', message: t('noPrompt') });
  }

  function fileActions(): MenuAction[] {
    const { resultAssetId, boardId = null } = entry;
    if (isVideoEntry(entry) && resultAssetId) {
      const video = { assetId: resultAssetId, boardId, name };
      return [{ label: t('video:save'), icon: Download, run: () => void saveVideo(video) }];
    }
    if (!pictureId) return [];
    const picture = { assets, assetId: pictureId };
    return [
      { label: t('canvas:picture.saveAs'), icon: Download, run: () => void savePictureAs({ ...picture, name }) },
      { label: t('canvas:picture.copy'), icon: Copy, run: () => void copyPicture(picture) },
    ];
  }

  const menu = (): MenuGroup[] => [
    {
      entries: [
        { label: pickLabel, icon: ImagePlus, run: () => actions.pick(entry) },
        ...fileActions(),
        // On the page of the tool, picking an entry does this already.
        pickLabel !== settingsLabel &&
          toolOfEntry(entry)?.page !== undefined && {
            label: settingsLabel,
            icon: SlidersHorizontal,
            run: () => void reopenEntry(entry),
          },
        toolOfEntry(entry)?.id === 'create' && {
          label: t('reuse'),
          icon: TextCursorInput,
          run: () => void reuse(),
        },
      ],
    },
    {
      entries: [
        isRemovable && { label: t('removeEntry'), icon: Trash2, danger: true, run: () => actions.remove(entry) },
      ],
    },
  ];

  return (
    <li data-selected={isSelected || undefined}>
      <button
        type="button"
        className={styles.picture}
        aria-label={`${name}: ${pickLabel}`}
        title={pickLabel}
        onClick={() => actions.pick(entry)}
      >
        {pictureId && <Thumbnail assets={assets} assetId={pictureId} />}
      </button>
      <div className={styles.caption}>
        <span>
          {name}
          {author !== undefined && <small>{author}</small>}
        </span>
        <ActionMenu groups={menu}>
          <IconButton icon={Ellipsis} size="sm" label={t('entryMenu', { name })} />
        </ActionMenu>
      </div>
    </li>
  );
});
