/*
 * Connects the whole library window: it holds the place, search, type filter and order, and
 * renders the page that belongs to them. These values form a query, and an effect passes it to the
 * shared `itemList` store, from which `ItemsPage` reads the results. Events from the main process
 * and the return of the connection go through one debounced reading of places and items. Added
 * files, whether chosen or dropped, take the same path through `add`.
 */
import { Plus } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import type { LibraryAssetType } from '../../../shared/library/libraryRecords.ts';
import { FAVORITES } from '../../../shared/library/libraryRecords.ts';
import { MAX_SEARCH_LENGTH } from '../../../shared/library/online/onlineRecords.ts';
import { isEditingText } from '../../board/keyboard/isEditableTarget.ts';
import { matchesShortcut } from '../../board/keyboard/shortcuts.ts';
import { chooseFiles, invokeMain, useMainEvent } from '../../bridge/index.ts';
import { accountOf, useSession } from '../../platform/session/session.ts';
import { Button, SearchField, Select } from '../../ui/index.ts';
import { useDroppedFiles } from '../../ui/useDroppedFiles.ts';
import { OnlinePage, useOnlineCatalog } from '../online/OnlinePage.tsx';
import { OnlinePlaces } from '../online/OnlinePlaces.tsx';
import type { OnlinePlace } from '../online/onlineStore.ts';
import { ADDED_FILES, addFiles } from './addFiles.ts';
import { ItemsPage } from './ItemsPage.tsx';
import { finishRemovals, keepRemovedItem, undoLastRemoval } from './itemCommands.ts';
import type { ItemQuery } from './itemList.ts';
import { ALL, LibraryPlaces, PROJECTS } from './LibraryPlaces.tsx';
import styles from './LibraryWindow.module.css';
import { itemList, places, readPlaces } from './libraryStore.ts';
import { ProjectChoice } from './ProjectChoice.tsx';
import { useMissingFiles } from './useMissingFiles.ts';

/**
 * The values are also the ends of the translation keys, such as `orders.newest`. A new order needs
 * a text there.
 */
const ORDERS = ['newest', 'oldest', 'name'] as const;
/**
 * Also used as translation keys, such as `types.video`. The first value stands for no filter.
 */
const TYPES = ['all', 'image', 'video', 'model_3d', 'document'] as const;
/** Debounces the search, so that not every letter sends a request. */
const TYPING_MS = 150;
/** Items that are added together cause one event each. These events are combined. */
const CHANGES = { delayMs: 100, maxWaitMs: 600 };

/**
 * Shared by the events below at module level, so that a change and a regained connection in quick
 * succession are combined too.
 */
const reading = createDebouncedRun(() => {
  void readPlaces();
  void itemList.reload();
}, CHANGES);

/**
 * The window closes when the user signs out, so soon after its start there is always an account. It stays open while the
 * session is expired, so that the user sees which files could not be added.
 */
export function LibraryWindow() {
  // The key mounts a new `Library` for another account, so that place, search and filters of the
  // previous one are not carried over.
  const userId = accountOf(useSession())?.id;
  return userId ? <Library key={userId} /> : null;
}

function Library() {
  const { t } = useTranslation(['library', 'common']);
  const [place, setOwnPlace] = useState(ALL);
  /** While this is set, the online library is shown. */
  const [onlinePlace, setOnlinePlace] = useState<OnlinePlace | null>(null);
  // Choosing a place in the own library also leaves the online library. `setOwnPlace` alone would
  // change the place behind it.
  const setPlace = (next: string) => {
    setOnlinePlace(null);
    setOwnPlace(next);
  };
  const [search, setSearch] = useState('');
  const [filterType, setFilterType] = useState<'all' | LibraryAssetType>('all');
  const [sortBy, setSortBy] = useState<(typeof ORDERS)[number]>('newest');
  const folders = useStore(places, (state) => state.folders);
  // Undefined for the fixed places, and also for a folder that isn't in the list, for example
  // before the places have been read.
  const folder = folders.find(({ id }) => id === place);

  const windowTitle = t('title');
  useEffect(() => {
    document.title = windowTitle;
  }, [windowTitle]);
  useMissingFiles();
  useMainEvent('library:data-changed', (change) => {
    // The event can come without details. The reading is scheduled either way.
    if (change) keepRemovedItem(change.addedAgain);
    reading.schedule();
  });
  useMainEvent('library:finish-removals', finishRemovals);
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      // The order matters: `undoLastRemoval` has an effect and must not run for other keys or
      // while the user edits text, where the shortcut undoes typing. The key's default action is
      // prevented only if something was undone.
      if (matchesShortcut(event, 'Mod+Z') && !isEditingText(event.target) && undoLastRemoval()) event.preventDefault();
    };
    addEventListener('keydown', press);
    return () => removeEventListener('keydown', press);
  }, []);
  useMainEvent('library:select-tab', () => setPlace(PROJECTS));
  useOnlineCatalog();
  useEffect(() => {
    void readPlaces();
    // Asks once at the start whether a tab was requested before this window could listen for
    // `library:select-tab`. Without one, the place stays as it is.
    void invokeMain('library:take-pending-tab').then((tab) => tab && setOwnPlace(PROJECTS));
    // Also sent when the user signs in again. The library can't be read while the session is expired.
    const reload = () => reading.schedule();
    addEventListener('online', reload);
    return () => removeEventListener('online', reload);
  }, []);

  // Memoized, because the effect below runs for each new object. The list of projects has no items
  // of its own, so its query is the same as for all items. The favorites are passed as a folder
  // id.
  const query = useMemo((): ItemQuery => {
    const where = place === ALL || place === PROJECTS ? {} : { folderId: place };
    return { ...where, search, filterType, sortBy };
  }, [place, search, filterType, sortBy]);
  useEffect(() => {
    // Each new query cancels the timer of the previous one. If three letters are typed 80 ms
    // apart, the first two timers are cleared before their 150 ms are over, and one request is
    // sent for the whole word. With an empty search, a change of place, type or order waits 0 ms.
    const timer = setTimeout(() => void itemList.show(query), query.search ? TYPING_MS : 0);
    return () => clearTimeout(timer);
  }, [query]);

  const showAll = () => {
    setSearch('');
    setFilterType('all');
  };
  // Dropped and chosen files both arrive here. In a folder, they are saved there and the folder
  // stays open. In the favorites, the folder id is null and the window switches to all items. An
  // empty choice changes neither the filters nor the place.
  const add = (files: readonly File[]) => {
    // Otherwise, the new items seem to be missing. The search of the online library can stay.
    if (files.length > 0 && !onlinePlace) {
      showAll();
      // New items are no favorites, and the list of projects shows no items.
      if (!folder) setOwnPlace(ALL);
    }
    void addFiles(files, folder?.id ?? null);
  };
  const isOver = useDroppedFiles(add);
  const addButton = (
    <Button icon={Plus} variant="primary" onClick={() => void chooseFiles(ADDED_FILES).then(add)}>
      {t('addFiles')}
    </Button>
  );
  // A folder's own name comes first. An id that isn't in the list falls through to the title for
  // all items.
  const title = folder?.name ?? t(place === FAVORITES ? 'favorites' : place === PROJECTS ? 'chooseProject' : 'all');

  return (
    <div className={styles.window}>
      <header className={styles.bar}>
        <h1>{windowTitle}</h1>
        <div className={styles.search}>
          <SearchField
            label={t(onlinePlace ? 'online.searchAll' : 'search')}
            value={search}
            maxLength={MAX_SEARCH_LENGTH}
            onChange={setSearch}
          />
        </div>
        {addButton}
      </header>
      <div className={styles.body}>
        <LibraryPlaces place={onlinePlace ? '' : place} onPlace={setPlace}>
          <OnlinePlaces place={onlinePlace} onPlace={setOnlinePlace} />
        </LibraryPlaces>
        <main className={styles.content}>
          {onlinePlace ? (
            <OnlinePage
              place={onlinePlace}
              search={search}
              onClearSearch={() => setSearch('')}
              onChooseProject={() => setPlace(PROJECTS)}
            />
          ) : place === PROJECTS ? (
            <ProjectChoice title={title} search={search} onChosen={() => setPlace(ALL)} />
          ) : (
            <ItemsPage
              key={place}
              title={title}
              place={place}
              query={query}
              isNarrowed={search.trim() !== '' || filterType !== 'all'}
              onShowAll={showAll}
              onChooseProject={() => setPlace(PROJECTS)}
              add={addButton}
              tools={
                <>
                  <Select
                    className={styles.choice}
                    aria-label={t('type')}
                    allowDeselect={false}
                    data={TYPES.map((value) => ({ value, label: t(`types.${value}`) }))}
                    value={filterType}
                    onChange={(value) => value && setFilterType(value as LibraryAssetType)}
                  />
                  <Select
                    className={styles.choice}
                    aria-label={t('order')}
                    allowDeselect={false}
                    data={ORDERS.map((value) => ({ value, label: t(`orders.${value}`) }))}
                    value={sortBy}
                    onChange={(value) => value && setSortBy(value as typeof sortBy)}
                  />
                </>
              }
            />
          )}
        </main>
      </div>
      {isOver && <div className={styles.over}>{t('dropHere')}</div>}
    </div>
  );
}
