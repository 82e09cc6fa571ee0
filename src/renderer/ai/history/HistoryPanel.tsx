import { Copy, Download, Ellipsis, ImagePlus, Sparkles, TextCursorInput, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { copyPicture, savePictureAs } from '../../board/nodes/picture/pictureFiles.ts';
import { showPanel, useIsPanelOpen } from '../../board/screen/sidePanel.ts';
import { textOf } from '../../locales/index.ts';
import {
  ActionMenu,
  addToast,
  Button,
  IconButton,
  ListState,
  type MenuAction,
  Message,
  Select,
  SidePanel,
  SkeletonTiles,
} from '../../ui/index.ts';
import { generateDock, toggleDock } from '../board/generateDock.ts';
import { useSelectionInView } from '../board/useSelectionInView.ts';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { allAiTools, toolOfEntry } from '../tools/registry.ts';
import styles from './HistoryPanel.module.css';
import { pictureIdOf, putOnBoard, reusePrompt } from './historyEntries.ts';
import { type HistoryTool, nameOfEntry, useHistoryList } from './historyList.ts';
import { useLegacyHistoryLabelMigration } from './legacyLabels.ts';

/** Beside a board: everything that was made, ready to be used again. */
export function HistoryPanel({ canvas }: { canvas: BoardCanvasCore }) {
  const { t } = useTranslation(['textToImage', 'tools']);
  const isOpen = useIsPanelOpen('history');
  useSelectionInView(canvas, isOpen);
  return (
    <SidePanel open={isOpen} onClose={() => showPanel(null)} title={t('history')}>
      <HistoryList
        assets={canvas.assets}
        onPick={async (entry) => {
          if (!(await putOnBoard(canvas, entry))) addToast({ type: 'warning', message: t('tools:ai.sourceMissing') });
        }}
        pickLabel={t('putOnBoard')}
        onEmpty={() => generateDock.getState().isOpen || toggleDock()}
      />
    </SidePanel>
  );
}

interface HistoryListProps {
  /** Lists only the results of this tool. */
  tool?: string;
  assets: Pick<BoardAssets, 'loadAsset' | 'readFile'>;
  pickLabel: string;
  onPick: (entry: HistoryEntry) => void | Promise<void>;
  onEmpty?: () => void;
  selectedId?: string | null;
}

export function HistoryList({
  tool: fixedTool,
  assets,
  pickLabel,
  onPick,
  onEmpty,
  selectedId = null,
}: HistoryListProps) {
  const { t } = useTranslation(['textToImage', 'tools', 'common', 'canvas']);
  const [chosenTool, setTool] = useState<HistoryTool>('all');
  const tool = fixedTool ?? chosenTool;
  const list = useHistoryList(tool);
  useLegacyHistoryLabelMigration();
  const toolNames = allAiTools().map(({ id, label }) => ({ value: id, label: textOf(label) }));

  async function reuse(entry: HistoryEntry): Promise<void> {
    const isReused = await reusePrompt(entry).catch(() => false);
    if (!isReused) addToast({ type: 'warning', message: t('noPrompt') });
  }
  async function remove(entry: HistoryEntry): Promise<void> {
    if (!(await list.remove(entry))) addToast({ type: 'error', message: t('notRemoved') });
  }

  function filesOf(entry: HistoryEntry): MenuAction[] {
    const assetId = pictureIdOf(entry);
    if (!assetId) return [];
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
    <div className={styles.history}>
      {!fixedTool && (
        <Select
          size="sm"
          aria-label={t('filter')}
          allowDeselect={false}
          data={[{ value: 'all', label: t('allTools') }, ...toolNames]}
          value={tool}
          onChange={(value) => value && setTool(value)}
        />
      )}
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
                <EntryPicture assets={assets} entry={entry} />
              </button>
              <div className={styles.caption}>
                <span>{nameOfEntry(entry)}</span>
                <ActionMenu
                  groups={() => [
                    {
                      entries: [
                        { label: pickLabel, icon: ImagePlus, run: () => void onPick(entry) },
                        ...filesOf(entry),
                        toolOfEntry(entry)?.id === 'create' && {
                          label: t('reuse'),
                          icon: TextCursorInput,
                          run: () => void reuse(entry),
                        },
                      ],
                    },
                    {
                      entries: [{ label: t('removeEntry'), icon: Trash2, danger: true, run: () => void remove(entry) }],
                    },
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
    </div>
  );
}

function EntryPicture({ assets, entry }: { assets: HistoryListProps['assets']; entry: HistoryEntry }) {
  const assetId = pictureIdOf(entry);
  return assetId && <Thumbnail assets={assets} assetId={assetId} />;
}
