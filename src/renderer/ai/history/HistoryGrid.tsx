/*
 * Shows history entries as tiles with one shared context menu, for callers that supply the list,
 * the assets and the action for a picked entry. A click on a tile goes through a fixed actions
 * object to the current onPick, while the menu button or a context menu stores the entry and its
 * anchor in the grid's state. From that state, useEntryMenu builds the actions that fit the kind
 * of entry. The tiles are memoized, so the props passed to them must keep their identity for
 * loaded tiles to be skipped when the list grows.
 */
import { Copy, Download, ImagePlus, SlidersHorizontal, Sparkles, TextCursorInput, Trash2 } from 'lucide-react';
import { memo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { copyPicture, savePictureAs } from '../../board/nodes/picture/pictureFiles.ts';
import { EntryBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import {
  addToast,
  Button,
  ListState,
  type MenuAction,
  type MenuAnchor,
  type MenuGroup,
  Message,
  PointMenu,
  SkeletonTiles,
} from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../ui/rowControls.tsx';
import { timeAgo } from '../../ui/timeAgo.ts';
import { reopenEntry } from '../kit/page/openTool.ts';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { saveModel } from '../models/modelExport.ts';
import { canReopenTool, toolOfEntry } from '../tools/registry.ts';
import { saveVideo } from '../videos/saveVideo.ts';
import styles from './HistoryPanel.module.css';
import { pictureIdOf, reusePrompt } from './historyEntries.ts';
import { type HistoryListState, nameOfEntry } from './historyList.ts';
import { isModelEntry, isVideoEntry } from './saveEntries.ts';

/**
 * Only these two functions are required, so a caller can supply another source of files than a
 * complete BoardAssets.
 */
type EntryAssets = Pick<BoardAssets, 'loadAsset' | 'readFile'>;

interface HistoryGridProps {
  list: HistoryListState & { reload: () => void; more: () => void };
  assetsOf: (entry: HistoryEntry) => EntryAssets;
  /** Returns the author's name. Only needed for entries of several users. */
  authorOf?: (entry: HistoryEntry) => string;
  /** If all entries belong to one tool, the tiles show their date instead of the tool's name. */
  isOfOneTool?: boolean;
  pickLabel: string;
  onPick: (entry: HistoryEntry) => void | Promise<void>;
  onRemove?: (entry: HistoryEntry) => void;
  onEmpty?: (() => void) | undefined;
  selectedId?: string | null;
}

/**
 * The entry and its anchor are stored together, so the menu can't open at one tile with the
 * actions of another. Null in the state means that no menu is open.
 */
interface OpenMenu {
  entry: HistoryEntry;
  anchor: MenuAnchor;
}

/** Shows the results of a history as tiles, with the actions for each of them. */
export function HistoryGrid(props: HistoryGridProps) {
  const { list, assetsOf, authorOf, isOfOneTool = false, pickLabel, onEmpty, selectedId = null } = props;
  const { t, i18n } = useTranslation('textToImage');
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  // The actions below are created only once. Without this ref, they would keep calling the onPick
  // of the first render.
  const latest = useRef(props);
  latest.current = props;
  // The same object for all tiles, so that the loaded ones don't render again when more entries are loaded.
  const [actions] = useState<TileActions>(() => ({
    pick: (entry) => void latest.current.onPick(entry),
    // A null anchor is stored as null, so the same function opens and closes the menu.
    showMenu: (entry, anchor) => setMenu(anchor && { entry, anchor }),
  }));
  // Unlike the actions of the tiles, this is rebuilt at each render and may use the props
  // directly, because no memoized tile receives it.
  const menuOf = useEntryMenu(props);

  return (
    <ListState
      status={list.status}
      failure={t('historyFailed')}
      onRetry={list.reload}
      skeleton={<SkeletonTiles count={6} minWidth={120} />}
      isEmpty={list.entries.length === 0 && !list.hasMore}
      empty={
        <Message
          icon={Sparkles}
          title={t('historyEmpty')}
          detail={t(isOfOneTool ? 'historyEmptyOfTool' : 'historyEmptyDetail')}
        >
          {onEmpty && <Button onClick={onEmpty}>{t('title')}</Button>}
        </Message>
      }
    >
      <ul className={styles.entries}>
        {list.entries.map((entry) => (
          <EntryBoundary key={entry.id} name={nameOfEntry(entry)}>
            <Tile
              entry={entry}
              assets={assetsOf(entry)}
              author={authorOf?.(entry)}
              caption={isOfOneTool ? timeAgo(Date.parse(entry.createdAt), i18n.language) : nameOfEntry(entry)}
              pickLabel={pickLabel}
              isSelected={entry.id === selectedId}
              menuIsOpen={entry.id === menu?.entry.id}
              actions={actions}
            />
          </EntryBoundary>
        ))}
      </ul>
      {list.hasMore && (
        <Button variant="quiet" fullWidth onClick={list.more}>
          {t('more')}
        </Button>
      )}
      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => (menu ? menuOf(menu.entry) : [])}
        onClose={() => setMenu(null)}
      />
    </ListState>
  );
}

function useEntryMenu({
  assetsOf,
  pickLabel,
  onPick,
  onRemove,
}: HistoryGridProps): (entry: HistoryEntry) => MenuGroup[] {
  const { t } = useTranslation(['textToImage', 'canvas', 'aiTools', 'tools', 'video']);
  // The text is compared with pickLabel further down, so a caller that already opens the settings
  // on a click must pass this same translation. With another text, the menu would offer the action
  // twice.
  const settingsLabel = t('aiTools:result.settings');

  async function reuse(entry: HistoryEntry): Promise<void> {
    // A rejected call counts like one that found no prompt, and the user gets the same warning for
    // both.
    const isReused = await reusePrompt(entry).catch(() => false);
    if (!isReused) addToast({ type: 'warning', message: t('noPrompt') });
  }

  // The kind of entry decides which actions exist: a video or model with a result can only be
  // saved, while a picture can also be copied. A video or model without a result asset falls
  // through to the picture case.
  function fileActions(entry: HistoryEntry): MenuAction[] {
    const { resultAssetId, boardId = null } = entry;
    const name = nameOfEntry(entry);
    const pictureId = pictureIdOf(entry);
    if (isVideoEntry(entry) && resultAssetId) {
      const video = { assetId: resultAssetId, boardId, name };
      return [{ label: t('video:save'), icon: Download, run: () => void saveVideo(video) }];
    }
    if (isModelEntry(entry) && resultAssetId) {
      // The model is saved without a job id here, unlike in the detail dialog, which passes the
      // one of the entry.
      const model = { assetId: resultAssetId, boardId, name, jobId: null };
      return [{ label: t('tools:threed.download'), icon: Download, run: () => void saveModel(model) }];
    }
    // Without a picture there is nothing to save or copy, but the other groups of the menu remain.
    if (!pictureId) return [];
    // The files come from assetsOf, so saving and copying read from the same place as the
    // thumbnail.
    const picture = { assets: assetsOf(entry), assetId: pictureId };
    return [
      { label: t('canvas:picture.saveAs'), icon: Download, run: () => void savePictureAs({ ...picture, name }) },
      { label: t('canvas:picture.copy'), icon: Copy, run: () => void copyPicture(picture) },
    ];
  }

  // The groups are built for one entry at a time. Actions that don't apply stay in the arrays as
  // false or undefined, and without onRemove the second group has no action at all.
  return (entry) => [
    {
      entries: [
        { label: pickLabel, icon: ImagePlus, run: () => void onPick(entry) },
        ...fileActions(entry),
        // On the page of the tool, selecting an entry already does this.
        pickLabel !== settingsLabel &&
          canReopenTool(toolOfEntry(entry)) && {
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
    {
      entries: [onRemove && { label: t('removeEntry'), icon: Trash2, danger: true, run: () => onRemove(entry) }],
    },
  ];
}

interface TileActions {
  /**
   * Called for a click with a detail below 2: the keyboard gives 0 and a first click gives 1. The
   * second click of a double-click has 2 and is ignored.
   */
  pick: (entry: HistoryEntry) => void;
  showMenu: (entry: HistoryEntry, anchor: MenuAnchor | null) => void;
}

interface TileProps {
  entry: HistoryEntry;
  assets: EntryAssets;
  /**
   * Undefined hides the line with the author.
   */
  author: string | undefined;
  caption: string;
  pickLabel: string;
  isSelected: boolean;
  /**
   * A boolean instead of the menu's state, so that opening a menu only changes this prop for the
   * tile concerned and for the one whose menu was open before.
   */
  menuIsOpen: boolean;
  actions: TileActions;
}

/**
 * The memo only helps while all props stay equal, so assetsOf has to return the same object for
 * the same entry. A new object per call would render all tiles each time.
 */
const Tile = memo(function Tile(props: TileProps) {
  const { entry, assets, author, caption, pickLabel, isSelected, menuIsOpen, actions } = props;
  const { t } = useTranslation('textToImage');
  const name = nameOfEntry(entry);
  const pictureId = pictureIdOf(entry);
  // Binds the entry, so the context menu and the more button only have to supply an anchor, or
  // null to close.
  const showMenu = (anchor: MenuAnchor | null) => actions.showMenu(entry, anchor);
  return (
    <li data-selected={isSelected || undefined} {...contextMenuHandlers(showMenu)}>
      <button
        type="button"
        className={styles.picture}
        aria-label={`${name}: ${pickLabel}`}
        title={pickLabel}
        data-entry
        // Many people double-click pictures. That must not put two copies on the board.
        onClick={({ detail }) => detail < 2 && actions.pick(entry)}
      >
        {pictureId && <Thumbnail assets={assets} assetId={pictureId} />}
      </button>
      <div className={styles.caption}>
        <span>
          {caption}
          {author !== undefined && <small>{author}</small>}
        </span>
        <MoreButton
          label={t('entryMenu', { name })}
          isOpen={menuIsOpen}
          onOpen={showMenu}
          onClose={() => showMenu(null)}
        />
      </div>
    </li>
  );
});
