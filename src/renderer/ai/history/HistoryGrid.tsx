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
  const { list, assetsOf, authorOf, pickLabel, onPick, onRemove, onEmpty, selectedId = null } = props;
  const { t } = useTranslation(['textToImage', 'canvas', 'aiTools', 'video']);
  const settingsLabel = t('aiTools:result.settings');

  async function reuse(entry: HistoryEntry): Promise<void> {
    const isReused = await reusePrompt(entry).catch(() => false);
    if (!isReused) addToast({ type: 'warning', message: t('noPrompt') });
  }

  function filesOf(entry: HistoryEntry): MenuAction[] {
    const assetId = pictureIdOf(entry);
    const { resultAssetId, boardId = null } = entry;
    if (isVideoEntry(entry) && resultAssetId) {
      const video = { assetId: resultAssetId, boardId, name: nameOfEntry(entry) };
      return [{ label: t('video:save'), icon: Download, run: () => void saveVideo(video) }];
    }
    if (!assetId) return [];
    const assets = assetsOf(entry);
    return [
      {
        label: t('canvas:picture.saveAs'),
        icon: Download,
        run: () => void savePictureAs({ assets, assetId, name: nameOfEntry(entry) }),
      },
      { label: t('canvas:picture.copy'), icon: Copy, run: () => void copyPicture({ assets, assetId }) },
    ];
  }

  return (
    <ListState
      status={list.status}
      failure={t('historyFailed')}
      onRetry={list.reload}
      skeleton={<SkeletonTiles count={6} minWidth={120} />}
      isEmpty={list.entries.length === 0}
      empty={
        <Message icon={Sparkles} title={t('historyEmpty')} detail={t('historyEmptyDetail')}>
          {onEmpty && <Button onClick={onEmpty}>{t('title')}</Button>}
        </Message>
      }
    >
      <ul className={styles.entries}>
        {list.entries.map((entry) => (
          <li key={entry.id} data-selected={entry.id === selectedId || undefined}>
            <button
              type="button"
              className={styles.picture}
              aria-label={`${nameOfEntry(entry)}: ${pickLabel}`}
              title={pickLabel}
              onClick={() => void onPick(entry)}
            >
              <EntryPicture assets={assetsOf(entry)} entry={entry} />
            </button>
            <div className={styles.caption}>
              <span>
                {nameOfEntry(entry)}
                {authorOf && <small>{authorOf(entry)}</small>}
              </span>
              <ActionMenu
                groups={() => [
                  {
                    entries: [
                      { label: pickLabel, icon: ImagePlus, run: () => void onPick(entry) },
                      ...filesOf(entry),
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
                        run: () => void reuse(entry),
                      },
                    ],
                  },
                  ...(onRemove
                    ? [
                        {
                          entries: [
                            { label: t('removeEntry'), icon: Trash2, danger: true, run: () => onRemove(entry) },
                          ],
                        },
                      ]
                    : []),
                ]}
              >
                <IconButton icon={Ellipsis} size="sm" label={t('entryMenu', { name: nameOfEntry(entry) })} />
              </ActionMenu>
            </div>
          </li>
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

function EntryPicture({ assets, entry }: { assets: EntryAssets; entry: HistoryEntry }) {
  const assetId = pictureIdOf(entry);
  return assetId && <Thumbnail assets={assets} assetId={assetId} />;
}
