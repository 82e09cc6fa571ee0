/** Shows online items as cards, with the actions for them. */
import { Download, Eye, LayoutGrid, LibraryBig, Star, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { Button, IconButton, ListState, type MenuAnchor, PointMenu, SkeletonTiles } from '../../ui/index.ts';
import { useTopOfNewResults } from '../../ui/windowing.ts';
import { CARD_SHAPE, ItemGrid } from '../window/ItemGrid.tsx';
import page from '../window/ItemsPage.module.css';
import { pressHandler, useItemSelection } from '../window/useItemSelection.ts';
import { OnlineCard } from './OnlineCard.tsx';
import { OnlineItemView } from './OnlineItemView.tsx';
import { downloadOnlineItem, keepOnlineItems, putOnlineItemsOnBoard } from './onlineCommands.ts';
import { onlineFavorites, toggleFavorite } from './onlineFavorites.ts';

/**
 * `total` counts the matches, while `items` holds the records loaded so far, keyed by their
 * position in the results. ReferencesPage, for example, fills the map with the indexes 0 to total
 * - 1.
 */
interface OnlineItemsProps {
  title: string;
  /** The search, filters and order that the items match. */
  query: object;
  status: 'loading' | 'failed' | 'ready';
  /**
   * Text for the failed state; it is handed on with `onRetry` to ListState.
   */
  failure: string;
  onRetry: () => void;
  total: number;
  items: ReadonlyMap<number, OnlineLibraryListItem>;
  /**
   * May be left out when the caller already holds every item, as ReferencesPage does.
   */
  onSeen?: (from: number, to: number) => void;
  /** Shown beside the title. */
  tools: ReactNode;
  notice?: ReactNode;
  empty: ReactNode;
  /**
   * Without it, the card gets no `name` prop at all, rather than one that is undefined.
   */
  nameOf?: (item: OnlineLibraryListItem) => string;
  onChooseProject: () => void;
}

/**
 * Kept outside the component so that the default for `onSeen` is the same function at every
 * render.
 */
const ignore = () => {};

export function OnlineItems(props: OnlineItemsProps) {
  const { title, status, failure, onRetry, total, items, onSeen = ignore, tools, notice, empty, nameOf } = props;
  const { t } = useTranslation('library');
  // State instead of a ref, because the hook and the grid below need another render once the
  // element exists. It is null during the first one.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  useTopOfNewResults(scroller, props.query);
  const selection = useItemSelection(items, props.query);
  // Holds the item together with the place where its menu opened; null means that no menu is open.
  const [menu, setMenu] = useState<{ item: OnlineLibraryListItem; anchor: MenuAnchor } | null>(null);
  // The item whose detailed view is open, set by the look entry of the menu.
  const [looked, setLooked] = useState<OnlineLibraryListItem | null>(null);

  // The header button, the grid, the cards, the menus and the detailed view all come here to put
  // items on the board. It clears the selection even if `wanted` is a single item outside it, and
  // it does not wait for the result.
  const put = (wanted: readonly OnlineLibraryListItem[]) => {
    selection.clear();
    void putOnlineItemsOnBoard(wanted, props.onChooseProject);
  };
  // While anything is selected, the header shows the count and its actions instead of the title
  // and tools. Below it, loading with 40 known results is passed on as ready, while loading with 0
  // results shows the skeleton. A failure is passed on unchanged, even if results are known.
  return (
    <div className={page.scroller} ref={setScroller}>
      <header className={page.header}>
        {selection.items.length > 0 ? (
          <>
            <h2 role="status">{t('selected', { count: selection.items.length })}</h2>
            <Button variant="primary" icon={LayoutGrid} onClick={() => put(selection.items)}>
              {t('putOnBoard')}
            </Button>
            <IconButton icon={X} label={t('clearSelection')} onClick={selection.clear} />
          </>
        ) : (
          <>
            <h2>{title}</h2>
            <div className={page.tools}>{tools}</div>
          </>
        )}
      </header>
      {notice}
      <ListState
        // The previous results stay visible while the user is typing.
        status={status === 'loading' && total > 0 ? 'ready' : status}
        failure={failure}
        onRetry={onRetry}
        skeleton={<SkeletonTiles {...CARD_SHAPE} />}
        isEmpty={total === 0}
        empty={empty}
      >
        <ItemGrid
          label={title}
          scroller={scroller}
          total={total}
          items={items}
          selection={selection}
          onSeen={onSeen}
          onPut={put}
        >
          {(item, position) => {
            // Also decides what a drag carries: a selected card takes the whole selection along,
            // any other card only itself.
            const isSelected = selection.has(item.id);
            // Opening a card puts it on the board, and looking at it is left to the menu. `onMenu`
            // may report an empty anchor, which then closes the menu.
            return (
              <OnlineCard
                key={item.id}
                item={item}
                {...(nameOf && { name: nameOf(item) })}
                position={position}
                count={total}
                isSelected={isSelected}
                menuIsOpen={menu?.item.id === item.id}
                dragged={isSelected ? selection.items : [item]}
                onPress={pressHandler(selection, item, position)}
                onOpen={() => put([item])}
                onToggle={() => selection.toggle(item)}
                onMenu={(anchor) => setMenu(anchor && { item, anchor })}
              />
            );
          }}
        </ItemGrid>
      </ListState>
      <PointMenu
        anchor={menu?.anchor ?? null}
        onClose={() => setMenu(null)}
        groups={() => (menu ? menuOf(menu.item) : [])}
      />
      {looked && <OnlineItemView item={looked} onPut={() => put([looked])} onClose={() => setLooked(null)} />}
    </div>
  );

  /** If the item is one of several selected items, the menu is for all of them. */
  function menuOf(item: OnlineLibraryListItem) {
    // A menu on an unselected card concerns that card alone, even while others are selected. The
    // same holds if the selection has just one item.
    const { items: chosen } = selection;
    if (chosen.length > 1 && selection.has(item.id)) {
      // Only images can be kept. With three images and two other items chosen, the board entry
      // takes all five and the keep entry three; without images, the keep entry is left out.
      const images = chosen.filter(({ fileType }) => fileType === 'image');
      return [
        {
          entries: [
            { label: t('putOnBoard'), icon: LayoutGrid, run: () => put(chosen) },
            images.length > 0 && {
              label: t('online.keep'),
              icon: LibraryBig,
              // Unlike `put`, this leaves the selection as it is.
              run: () => void keepOnlineItems(images),
            },
          ],
        },
      ];
    }
    // Read when the menu entries are built, without a subscription, so the label follows the store
    // at that moment.
    const isFavorite = onlineFavorites.getState().ids.includes(item.id);
    return [
      {
        entries: [
          { label: t('putOnBoard'), icon: LayoutGrid, run: () => put([item]) },
          { label: t('look'), icon: Eye, run: () => setLooked(item) },
        ],
      },
      {
        entries: [
          {
            label: t(isFavorite ? 'unfavorite' : 'favorite'),
            icon: Star,
            // `toggleFavorite` reads the store again and chooses the direction itself; it does not
            // depend on the label.
            run: () => void toggleFavorite(item.id),
          },
          item.fileType === 'image' && {
            label: t('online.keep'),
            icon: LibraryBig,
            // A list of one item goes through the same batch code, so there is one closing message
            // here too.
            run: () => void keepOnlineItems([item]),
          },
          { label: t('saveAs'), icon: Download, run: () => void downloadOnlineItem(item) },
        ],
      },
    ];
  }
}
