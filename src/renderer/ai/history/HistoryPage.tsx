/*
 * Runs the full history page: the filters choose what useHistoryList loads, and the page keeps the
 * selection, the open dialog, the sharing dialog and the menu on top of that list. All of this
 * state refers to entries by id and is resolved against the loaded entries at each render, so an
 * entry that leaves the list also leaves the selection, the dialog and the menu. Opening,
 * selecting and the menu of a card go through one fixed actions object. Removals from the header,
 * the menu and the dialog share one function that asks first. Selecting everything continues over
 * several pages, because the rest of the list has to be loaded before.
 */
import { Download, Images, Sparkles, Trash2, X } from 'lucide-react';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { needsKey } from '../../board/keyboard/isEditableTarget.ts';
import { matchesShortcut } from '../../board/keyboard/shortcuts.ts';
import { invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import {
  addToast,
  Button,
  IconButton,
  ListState,
  type MenuAnchor,
  type MenuGroup,
  Message,
  PointMenu,
  SearchField,
  Select,
  SkeletonTiles,
  TextButton,
} from '../../ui/index.ts';
import { useLoadMore, useTopOfNewResults } from '../../ui/windowing.ts';
import { SubmissionDialog } from '../gallery/SubmissionDialog.tsx';
import { reopenEntry } from '../kit/page/openTool.ts';
import { allAiTools, canReopenTool, toolOfEntry } from '../tools/registry.ts';
import { confirmRemoval } from './confirmRemoval.ts';
import { HistoryCard, type HistoryCardActions } from './HistoryCard.tsx';
import { HISTORY_CARD_SHAPE, HistoryCards } from './HistoryCards.tsx';
import { HistoryDialog } from './HistoryDialog.tsx';
import styles from './HistoryPage.module.css';
import { canPublish, useHistoryList } from './historyList.ts';
import { useLegacyHistoryLabelMigration } from './legacyLabels.ts';
import { saveEntry } from './saveEntries.ts';

const PAGE_SIZE = 50;
/**
 * Stands for no filter in both selects. For the month it is turned into null before the list is
 * requested, while the tool is passed on unchanged.
 */
const ALL = 'all';

/** Shows all AI results of the account. */
export default function HistoryPage() {
  const { t, i18n } = useTranslation(['history', 'common', 'aiTools', 'tools']);
  const [tool, setTool] = useState<string>(ALL);
  const [month, setMonth] = useState<string>(ALL);
  const [typed, setTyped] = useState('');
  // The field shows typed, but the list and the empty state use this delayed value, so they always
  // refer to the same search.
  const search = useDebounced(typed);
  const list = useHistoryList({ tool, search, month: month === ALL ? null : month, pageSize: PAGE_SIZE });
  const { entries } = list;
  // Until the months have loaded, or if that fails, the select only offers the entry for any time.
  const [months] = useLoaded(() => invokeMain('history:list-months'));
  // State instead of a ref, because the hooks and HistoryCards need another render once the
  // element exists. It is null during the first one.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  useTopOfNewResults(scroller, { tool, search, month });
  // May hold ids that the current filters don't list. The page only counts and removes those in
  // chosen.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  /** True while "select all" loads the rest of the list. Otherwise, a download would only contain the first pages. */
  const [isSelectingAll, setSelectingAll] = useState(false);
  /** The id instead of the position, because new results are added in front. */
  const lastSelectedId = useRef<string | null>(null);
  const [openId, setOpenId] = useState<string | null>(null);
  // Set independently of openId, so the sharing dialog can lie on top of the detail dialog, which
  // is still there after closing it.
  const [sharing, setSharing] = useState<string | null>(null);
  const [menu, setMenu] = useState<{ id: string; anchor: MenuAnchor } | null>(null);
  useLegacyHistoryLabelMigration();

  const isFiltered = tool !== ALL || month !== ALL || search !== '';
  const chosen = entries.filter(({ id }) => selected.has(id));
  // This is -1 if no dialog is open or if the open entry is no longer in the list. The position is
  // searched again at each render, so new results in front don't change which entry is shown.
  const openAt = entries.findIndex(({ id }) => id === openId);
  // Index -1 gives undefined, which closes the dialog. With 50 entries, the hook below asks for
  // more from position 47 on.
  const openEntry = entries[openAt];
  // The dialog can also go beyond the loaded entries.
  useLoadMore(list.hasMore && openAt !== -1 && openAt >= entries.length - 3, entries, list.more);
  // Continues page by page while the flag is set and the list has more.
  useLoadMore(isSelectingAll && list.hasMore, entries, list.more);
  useEffect(() => {
    if (!isSelectingAll) return;
    // Replaces the selection after each loaded page, so it grows with the list. The flag is only
    // cleared once nothing is left to load, and by then the last page is included.
    setSelected(new Set(entries.map(({ id }) => id)));
    if (!list.hasMore) setSelectingAll(false);
  }, [isSelectingAll, entries, list.hasMore]);
  const menuEntry = entries.find(({ id }) => id === menu?.id);
  // Also ends a running "select all". Otherwise, the effect above would fill the selection again
  // with the next page.
  const clearSelection = () => {
    lastSelectedId.current = null;
    setSelectingAll(false);
    setSelected(new Set());
  };

  async function remove(removed: readonly HistoryEntry[]): Promise<void> {
    // Asks before anything changes, so cancelling keeps the selection and the open dialog.
    if (!(await confirmRemoval(removed.length))) return;
    // The entries to remove were passed in as an array, so clearing the selection doesn't affect
    // them. Removing a single entry from the menu clears the selection too.
    clearSelection();
    setOpenId(null);
    if (!(await list.remove(removed))) addToast({ type: 'error', message: t('notRemoved') });
  }

  function select(position: number, { shiftKey }: Pick<MouseEvent, 'shiftKey'>): void {
    // Without Shift, or if the last selected entry is no longer listed, this is -1 and the range
    // is just the clicked card.
    const last = shiftKey ? entries.findIndex(({ id }) => id === lastSelectedId.current) : -1;
    const from = last === -1 ? position : last;
    // Works in both directions: from 7 to 3 it takes slice(3, 8), which is positions 3 to 7. For a
    // single card at 4, it is slice(4, 5).
    const range = entries.slice(Math.min(from, position), Math.max(from, position) + 1).map(({ id }) => id);
    // The clicked card becomes the start of the next range, also after a click with Shift.
    lastSelectedId.current = entries[position]?.id ?? null;
    // A choice by hand ends "select all", because the next page would overwrite it.
    setSelectingAll(false);
    setSelected((before) => {
      const next = new Set(before);
      // A range with Shift only adds, even if the clicked card is already selected. A plain click
      // toggles its card.
      const isAdding = shiftKey || !before.has(entries[position]?.id ?? '');
      for (const id of range) isAdding ? next.add(id) : next.delete(id);
      return next;
    });
  }

  const selectAll = () => setSelectingAll(true);
  // The key listener and the card actions are created once. Through this ref, they reach the
  // select of the latest render, which knows the current entries and not those of the first one.
  const latest = useRef({ select, selectAll });
  latest.current = { select, selectAll };
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      // Leaves the shortcut to an element that needs the key itself.
      if (needsKey(event.target, event.key) || !matchesShortcut(event, 'Mod+A')) return;
      // Otherwise, the browser selects the texts of the page.
      event.preventDefault();
      latest.current.selectAll();
    };
    addEventListener('keydown', press);
    return () => removeEventListener('keydown', press);
  }, []);
  // One object for the whole life of the page, so the cards don't get a new prop at each render.
  // The state setters never change, and select goes through the ref.
  const [actions] = useState<HistoryCardActions>(() => ({
    open: ({ id }) => setOpenId(id),
    select: (position, event) => latest.current.select(position, event),
    showMenu: ({ id }, anchor) => setMenu(anchor && { id, anchor }),
  }));

  // Editing and sharing are left out if the entry doesn't allow them, while download and removal
  // are always offered.
  const menuOf = (entry: HistoryEntry): MenuGroup[] => [
    {
      entries: [
        canReopenTool(toolOfEntry(entry)) && { label: t('edit'), run: () => void reopenEntry(entry) },
        { label: t('download'), icon: Download, run: () => void saveEntry(entry) },
        canPublish(entry) && { label: t('share'), icon: Images, run: () => setSharing(entry.id) },
      ],
    },
    { entries: [{ label: t('remove'), icon: Trash2, danger: true, run: () => void remove([entry]) }] },
  ];

  return (
    <div className={styles.page} ref={setScroller}>
      {chosen.length > 0 ? (
        <header className={styles.header}>
          <IconButton icon={X} label={t('clearSelection')} onClick={clearSelection} />
          <h1 role="status">{t('selected', { count: chosen.length })}</h1>
          <Button icon={Trash2} disabled={isSelectingAll} onClick={() => void remove(chosen)}>
            {t('removeConfirm')}
          </Button>
        </header>
      ) : (
        <header className={styles.header} data-composer>
          <h1>{t('title')}</h1>
          <SearchField className={styles.search} label={t('search')} value={typed} onChange={setTyped} />
          <Select
            className={styles.filter}
            aria-label={t('tool')}
            allowDeselect={false}
            data={[
              { value: ALL, label: t('allTools') },
              ...allAiTools().map(({ id, label }) => ({ value: id, label: textOf(label) })),
            ]}
            value={tool}
            onChange={(value) => value && setTool(value)}
          />
          <Select
            className={styles.filter}
            aria-label={t('month')}
            allowDeselect={false}
            data={[
              { value: ALL, label: t('anyTime') },
              ...(months.status === 'ready' ? months.value : []).map((value) => ({
                value,
                label: monthName(value, i18n.language),
              })),
            ]}
            value={month}
            onChange={(value) => value && setMonth(value)}
          />
          <Button icon={Images} onClick={() => openPage('gallery')}>
            {t('common:pages.gallery')}
          </Button>
        </header>
      )}
      {list.isOffline && entries.length > 0 && (
        <p className={styles.note} role="status">
          {t('offline')} <TextButton onClick={list.reload}>{t('common:actions.retry')}</TextButton>
        </p>
      )}
      <ListState
        status={list.status}
        failure={t('failed')}
        onRetry={list.reload}
        skeleton={
          <SkeletonTiles count={15} height={HISTORY_CARD_SHAPE.height} minWidth={HISTORY_CARD_SHAPE.minWidth} />
        }
        isEmpty={entries.length === 0 && !list.hasMore}
        empty={
          <EmptyState
            isFiltered={isFiltered}
            clearFilters={() => {
              setTool(ALL);
              setMonth(ALL);
              // The tool and the month apply at once, but the search only follows after the delay
              // of useDebounced. The list can therefore be requested twice.
              setTyped('');
            }}
          />
        }
      >
        <HistoryCards
          scroller={scroller}
          list={list}
          card={(entry, position) => (
            <HistoryCard
              key={entry.id}
              entry={entry}
              position={position}
              isSelected={selected.has(entry.id)}
              isSelecting={chosen.length > 0}
              menuIsOpen={menu?.id === entry.id}
              actions={actions}
            />
          )}
        />
      </ListState>
      <PointMenu
        anchor={menuEntry ? (menu?.anchor ?? null) : null}
        groups={() => (menuEntry ? menuOf(menuEntry) : [])}
        onClose={() => setMenu(null)}
      />
      {openEntry && (
        <HistoryDialog
          entry={openEntry}
          onRemove={() => void remove([openEntry])}
          onShare={() => setSharing(openEntry.id)}
          onClose={() => setOpenId(null)}
          previous={openAt > 0 ? () => setOpenId(entries[openAt - 1]?.id ?? null) : null}
          next={openAt < entries.length - 1 ? () => setOpenId(entries[openAt + 1]?.id ?? null) : null}
        />
      )}
      {sharing && <SubmissionDialog historyId={sharing} onClose={() => setSharing(null)} />}
    </div>
  );
}

interface EmptyStateProps {
  isFiltered: boolean;
  clearFilters: () => void;
}

/**
 * An empty result of a filter offers to clear the filters, while an empty history leads to the
 * page that creates pictures.
 */
function EmptyState({ isFiltered, clearFilters }: EmptyStateProps) {
  const { t } = useTranslation(['history', 'common']);
  if (isFiltered) {
    return (
      <Message title={t('nothingFound')}>
        <Button onClick={clearFilters}>{t('clearFilters')}</Button>
      </Message>
    );
  }
  return (
    <Message icon={Sparkles} title={t('empty')} detail={t('emptyDetail')}>
      <Button variant="primary" onClick={() => openPage('ai/create')}>
        {t('common:pages.textToImage')}
      </Button>
    </Message>
  );
}

function monthName(month: string, language: string): string {
  // A date without a time is read as midnight UTC but formatted in local time. The first of March
  // would appear as February west of UTC, whereas the 15th stays in its month in all time zones.
  return new Intl.DateTimeFormat(language, { year: 'numeric', month: 'long' }).format(Date.parse(`${month}-15`));
}

/** Debounces the search text, because each change sends a request to the server. */
function useDebounced(value: string): string {
  const [settled, setSettled] = useState(value);
  useEffect(() => {
    // Each change cancels the previous timer, so the value settles after 250 ms without typing.
    // Because of the trim, adding a space after "cat" settles on the same text and changes
    // nothing.
    const timer = setTimeout(() => setSettled(value.trim()), 250);
    return () => clearTimeout(timer);
  }, [value]);
  return settled;
}
