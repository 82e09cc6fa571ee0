import { CloudOff, SearchX, Star, SwatchBook } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import {
  type MaterialFacet,
  type MaterialFilters,
  onlineLibraryAttributes,
} from '../../../shared/library/online/materialAttributes.ts';
import {
  ONLINE_SORTS,
  type OnlineLibraryListItem,
  type OnlineSort,
} from '../../../shared/library/online/onlineRecords.ts';
import { currentAccount } from '../../bridge/index.ts';
import { Button, Message, RetryButton, Select } from '../../ui/index.ts';
import { facetLabel } from './materialLabels.ts';
import styles from './Online.module.css';
import { OnlineItems } from './OnlineItems.tsx';
import { onlineFavorites } from './onlineFavorites.ts';
import { catalog, type OnlinePlace, onlineList, queryOf, reloadOnline } from './onlineStore.ts';
import { readRecentItems } from './usedItems.ts';

interface MaterialsPageProps {
  place: OnlinePlace;
  title: string;
  search: string;
  onClearSearch: () => void;
  onChooseProject: () => void;
}

/** Debounces the search, so that not every letter sends a request. */
const TYPING_MS = 200;

export function MaterialsPage({ place, title, search, onClearSearch, onChooseProject }: MaterialsPageProps) {
  const { t } = useTranslation('library');
  const { groups, isSettled } = useStore(catalog);
  const favoriteIds = useStore(onlineFavorites, ({ ids }) => (place.kind === 'favorites' ? ids : null));
  const { status, total, items, page } = useStore(onlineList.store);
  const [facets, setFacets] = useState<MaterialFilters>({});
  const [sortBy, setSortBy] = useState<OnlineSort>('popular');
  const isFiltered = Object.keys(facets).length > 0;
  const isNarrowed = search.trim() !== '' || isFiltered;

  // biome-ignore lint/correctness/useExhaustiveDependencies: `queryOf` reads the favorites from their store
  const query = useMemo(
    () => ({ ...queryOf(place, groups), search, sortBy, ...(isFiltered && { materialFilters: facets }) }),
    [place, groups, favoriteIds, search, sortBy, facets, isFiltered],
  );
  useEffect(() => {
    if (!isSettled) return;
    const timer = setTimeout(() => void onlineList.show(query), query.search ? TYPING_MS : 0);
    return () => clearTimeout(timer);
  }, [query, isSettled]);

  const showAll = () => {
    onClearSearch();
    setFacets({});
  };
  return (
    <OnlineItems
      title={title}
      query={{ search, facets, sortBy }}
      status={status}
      failure={t(isNarrowed ? 'online.searchOffline' : 'online.failed')}
      onRetry={reloadOnline}
      total={total}
      items={place.kind === 'recent' ? latestFirst(items) : items}
      onSeen={onlineList.see}
      notice={page?.stale && <OfflineNotice onRetry={reloadOnline} />}
      tools={
        <>
          {onlineLibraryAttributes.filters.map((facet) => (
            <FacetChoice
              key={facet}
              facet={facet}
              value={facets[facet] ?? null}
              found={page?.materialFacets?.find(({ id }) => id === facet)?.values ?? (page?.materialFacets ? [] : null)}
              onChange={(value) => {
                const { [facet]: _, ...others } = facets;
                setFacets(value ? { ...others, [facet]: value } : others);
              }}
            />
          ))}
          {place.kind !== 'recent' && (
            <Select
              className={styles.order}
              aria-label={t('order')}
              allowDeselect={false}
              data={ONLINE_SORTS.map((value) => ({ value, label: t(`online.orders.${value}`) }))}
              value={sortBy}
              onChange={(value) => value && setSortBy(value as OnlineSort)}
            />
          )}
        </>
      }
      empty={isNarrowed ? <NothingFound onShowAll={showAll} /> : <EmptyPlace place={place} />}
      onChooseProject={onChooseProject}
    />
  );
}

interface FacetChoiceProps {
  facet: MaterialFacet;
  value: string | null;
  /** The values that occur in the results of the other filters; null while there are no results. */
  found: readonly string[] | null;
  onChange: (value: string | null) => void;
}

function FacetChoice({ facet, value, found, onChange }: FacetChoiceProps) {
  const { t } = useTranslation('library');
  const name = t(`online.facetNames.${facet}`);
  return (
    <Select
      className={styles.facet}
      aria-label={name}
      placeholder={name}
      clearable
      data={Object.keys(onlineLibraryAttributes.facets[facet]).map((id) => ({
        value: id,
        label: facetLabel(facet, id),
        disabled: value === null && found !== null && !found.includes(id),
      }))}
      value={value}
      onChange={onChange}
    />
  );
}

export function OfflineNotice({ onRetry }: { onRetry: () => void }) {
  const { t } = useTranslation('library');
  return (
    <div className={styles.notice} role="status">
      <CloudOff size={16} strokeWidth={1.6} aria-hidden />
      <span>{t('online.offline')}</span>
      <RetryButton size="sm" onRetry={onRetry} />
    </div>
  );
}

export function NothingFound({ onShowAll }: { onShowAll: () => void }) {
  const { t } = useTranslation('library');
  return (
    <Message icon={SearchX} title={t('nothingFound')} detail={t('online.nothingFoundDetail')}>
      <Button onClick={onShowAll}>{t('showAll')}</Button>
    </Message>
  );
}

function EmptyPlace({ place: { kind } }: { place: OnlinePlace }) {
  const { t } = useTranslation('library');
  if (kind === 'favorites') {
    return <Message icon={Star} title={t('online.emptyFavorites')} detail={t('online.emptyFavoritesDetail')} />;
  }
  if (kind === 'recent') {
    return <Message icon={SwatchBook} title={t('online.emptyRecent')} detail={t('online.emptyRecentDetail')} />;
  }
  return <Message icon={SwatchBook} title={t('emptyFolder')} />;
}

/**
 * Recently used items are sorted here, because the server doesn't know in which order they were used. There are few
 * enough to load them all in one request.
 */
function latestFirst(items: ReadonlyMap<number, OnlineLibraryListItem>): ReadonlyMap<number, OnlineLibraryListItem> {
  const order = readRecentItems(currentAccount().userId ?? '').map(({ itemId }) => itemId);
  const sorted = [...items.values()].sort((one, other) => order.indexOf(one.id) - order.indexOf(other.id));
  return new Map(sorted.entries());
}
