/*
 * Shows the items of one place with a header, a list, menus and dialogs. It reads the shared
 * `itemList` store, while the selection, the open menu, the item being renamed and the item being
 * viewed are local state that `ItemList` and the menus change through callbacks. Each action on
 * items ends in `put`, `remove` or `move`, which clear the selection before they call the item
 * commands. Items that are in `removals` are filtered out of the selection before anything uses
 * it.
 */
import { FolderOpen, Images, LayoutGrid, SearchX, Star, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { FAVORITES, type LibraryItem } from '../../../shared/library/libraryRecords.ts';
import { editableProjects, ProjectDialog } from '../../documents/items/CopyItemDialog.tsx';
import { openLibraryFileAsSlides } from '../../documents/items/documentWindows.ts';
import { readProjectsOnce } from '../../project/readProjects.ts';
import { Button, IconButton, ListState, type MenuAnchor, Message, PointMenu, SkeletonTiles } from '../../ui/index.ts';
import { useTopOfNewResults } from '../../ui/windowing.ts';
import { fileNameOf } from '../draggedItems.ts';
import { CARD_SHAPE } from './ItemGrid.tsx';
import { ItemList } from './ItemList.tsx';
import styles from './ItemsPage.module.css';
import { ItemView } from './ItemView.tsx';
import { moveItems, putOnBoard, removeItems } from './itemCommands.ts';
import type { ItemQuery } from './itemList.ts';
import { itemMenu, itemsMenu, moveMenu } from './itemMenus.ts';
import { ALL } from './LibraryPlaces.tsx';
import { itemList, removals, useFolders } from './libraryStore.ts';
import { useItemSelection } from './useItemSelection.ts';

interface ItemsPageProps {
  title: string;
  place: string;
  query: ItemQuery;
  /** True if a search or a type filter is active. An empty list then doesn't mean that the folder is empty. */
  isNarrowed: boolean;
  /**
   * Clears the search and the type filter. It is offered when a narrowed list is empty.
   */
  onShowAll: () => void;
  onChooseProject: () => void;
  /**
   * The button for adding files, shown in an empty place that isn't narrowed and isn't the
   * favorites.
   */
  add: ReactNode;
  /**
   * Shown beside the title while nothing is chosen. The actions for the selection take their place
   * otherwise.
   */
  tools: ReactNode;
}

export function ItemsPage(props: ItemsPageProps) {
  const { title, place, query, isNarrowed, onShowAll, onChooseProject, add, tools } = props;
  const { t } = useTranslation(['library', 'common']);
  const { status, total, items } = useStore(itemList.store);
  const folders = useFolders();
  // State instead of a ref, because `ItemList` has to render again once the element exists.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  useTopOfNewResults(scroller, query);
  const selection = useItemSelection(items, query, itemList.loadRange);
  const [menu, setMenu] = useState<{ item: LibraryItem; anchor: MenuAnchor } | null>(null);
  const [moving, setMoving] = useState<MenuAnchor | null>(null);
  const [naming, setNaming] = useState<string | null>(null);
  const [looked, setLooked] = useState<LibraryItem | null>(null);
  /** The item that slides will be created from. */
  const [source, setSource] = useState<LibraryItem | null>(null);
  const removed = useStore(removals, ({ ids }) => ids);
  // If three items are selected and one of them is in `removals`, the header counts two, and the
  // actions receive these two.
  const chosen = selection.items.filter(({ id }) => !removed.has(id));

  // `wanted` is a finished array from the current render, so clearing the selection first doesn't
  // empty it.
  const put = (wanted: readonly LibraryItem[]) => {
    selection.clear();
    void putOnBoard(wanted, onChooseProject);
  };
  const remove = (wanted: readonly LibraryItem[]) => {
    selection.clear();
    removeItems(wanted);
  };
  // A null folder id is possible here. `chosen` still holds the items of this render after the
  // selection is cleared.
  const move = (folderId: string | null) => {
    selection.clear();
    void moveItems(
      chosen.map(({ id }) => id),
      folderId,
    );
  };

  // The menu acts on the whole selection only if it was opened on one of several chosen items.
  // With A and B chosen, a menu on A puts, moves or removes both, but a menu on C gets the entries
  // for C alone. Viewing, renaming and making slides are offered for single items.
  const menuOf = (item: LibraryItem) =>
    chosen.length > 1 && chosen.some(({ id }) => id === item.id)
      ? itemsMenu(folders, { put: () => put(chosen), move, remove: () => remove(chosen) })
      : itemMenu(item, {
          put: () => put([item]),
          look: () => setLooked(item),
          rename: () => setNaming(item.id),
          remove: () => remove([item]),
          // The dialog calls `editableProjects()` while it renders, so `source` is set after the
          // projects have been read.
          makeSlides: () => void readProjectsOnce().then(() => setSource(item)),
          folders,
        });

  return (
    <div className={styles.scroller} ref={setScroller}>
      <header className={styles.header}>
        {chosen.length > 0 ? (
          <>
            <h2 role="status">{t('selected', { count: chosen.length })}</h2>
            <Button variant="primary" icon={LayoutGrid} onClick={() => put(chosen)}>
              {t('putOnBoard')}
            </Button>
            <Button
              icon={FolderOpen}
              onClick={({ currentTarget }) => {
                // The rectangle is relative to the viewport. The menu starts at the button's left
                // edge, 4 pixels below it, and the button is passed along as the place for the
                // focus to return to.
                const { left, bottom } = currentTarget.getBoundingClientRect();
                setMoving({ x: left, y: bottom + 4, returnFocus: currentTarget });
              }}
            >
              {t('move')}
            </Button>
            <Button onClick={() => remove(chosen)}>{t('remove')}</Button>
            <IconButton icon={X} label={t('clearSelection')} onClick={selection.clear} />
          </>
        ) : (
          <>
            <h2>{title}</h2>
            {tools}
          </>
        )}
      </header>
      <ListState
        // The previous results stay visible while the user is typing.
        status={status === 'loading' && total > 0 ? 'ready' : status}
        failure={t('failed')}
        onRetry={() => void itemList.reload()}
        skeleton={<SkeletonTiles {...CARD_SHAPE} />}
        isEmpty={total === 0}
        empty={<EmptyState place={place} isNarrowed={isNarrowed} onShowAll={onShowAll} add={add} />}
      >
        <ItemList
          label={title}
          scroller={scroller}
          // Otherwise, Ctrl+A and Enter would also add items that were just removed.
          selection={{ ...selection, items: chosen }}
          naming={naming}
          menuOf={menu?.item.id ?? null}
          onNaming={setNaming}
          onMenu={setMenu}
          onPut={put}
          onRemove={remove}
        />
      </ListState>
      <PointMenu
        anchor={menu?.anchor ?? null}
        onClose={() => setMenu(null)}
        groups={() => (menu ? menuOf(menu.item) : [])}
      />
      <PointMenu anchor={moving} onClose={() => setMoving(null)} groups={() => moveMenu(folders, undefined, move)} />
      {source && (
        <ProjectDialog
          title={t('slidesIn')}
          targets={editableProjects()}
          onChoose={({ id }) => void openLibraryFileAsSlides(id, { id: source.id, fileName: fileNameOf(source) })}
          onClose={() => setSource(null)}
        />
      )}
      {looked && <ItemView item={looked} onPut={() => put([looked])} onClose={() => setLooked(null)} />}
    </div>
  );
}

/**
 * The cases are checked in order: a search or filter without results comes first, even in the
 * favorites, because the place itself may still contain items. The favorites offer no add button,
 * since added files don't become favorites.
 */
function EmptyState({
  place,
  isNarrowed,
  onShowAll,
  add,
}: Pick<ItemsPageProps, 'place' | 'isNarrowed' | 'onShowAll' | 'add'>) {
  const { t } = useTranslation('library');
  if (isNarrowed) {
    return (
      <Message icon={SearchX} title={t('nothingFound')} detail={t('nothingFoundDetail')}>
        <Button onClick={onShowAll}>{t('showAll')}</Button>
      </Message>
    );
  }
  if (place === FAVORITES)
    return <Message icon={Star} title={t('emptyFavorites')} detail={t('emptyFavoritesDetail')} />;
  const isAll = place === ALL;
  return (
    <Message
      icon={isAll ? Images : FolderOpen}
      title={t(isAll ? 'empty' : 'emptyFolder')}
      detail={t(isAll ? 'emptyDetail' : 'emptyFolderDetail')}
    >
      {add}
    </Message>
  );
}
