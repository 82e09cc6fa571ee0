/*
 * Loads all photos of the given folders page by page, then searches and filters them in memory.
 * The filtered list becomes a map from position to item, which OnlineItems displays together with
 * the filter controls. Changing the search or a filter only repeats the filtering, while a retry
 * runs the loading again. The search text belongs to the parent and the filters to this component.
 */
import { Images } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { MAX_LIBRARY_PAGE_SIZE, type OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n, textOf } from '../../locales/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { Message, Select } from '../../ui/index.ts';
import {
  designReferenceCaption,
  filterDesignReferences,
  type ReferenceFilters,
  referenceFacets,
  referenceTags,
  tagLabel,
} from './designReferences.ts';
import { NothingFound, OfflineNotice } from './MaterialsPage.tsx';
import styles from './Online.module.css';
import { OnlineItems } from './OnlineItems.tsx';

interface ReferencesPageProps {
  folderIds: readonly string[];
  title: string;
  search: string;
  onClearSearch: () => void;
  onChooseProject: () => void;
}

/** Shows interior photos. There are few enough to filter them here, by more criteria than the server supports. */
export function ReferencesPage({ folderIds, title, search, onClearSearch, onChooseProject }: ReferencesPageProps) {
  const { t } = useTranslation('library');
  const [loaded, reload] = useLoaded(() => readAll(folderIds));
  // Each facet holds at most one value here, although the type allows several. A cleared facet
  // becomes an empty list, which the filter treats as no restriction.
  const [filters, setFilters] = useState<ReferenceFilters>({});
  // Empty while loading and after a failure, so `total` is 0 and OnlineItems does not take the
  // loading state for ready.
  const all = loaded.status === 'ready' ? loaded.value.items : [];
  const found = useMemo(() => filterDesignReferences(all, filters, search, koreanLabel), [all, filters, search]);
  // The keys are positions: two photos a and b become 0 → a and 1 → b.
  const items = useMemo(() => new Map(found.entries()), [found]);
  // If photos were loaded but none are found, the search or filters must be the reason, so the
  // empty state offers to reset them. Otherwise the folder itself is empty.
  const isNarrowed = all.length > 0;
  return (
    <OnlineItems
      title={title}
      query={{ search, filters }}
      status={loaded.status}
      failure={t('online.failed')}
      onRetry={() => void reload()}
      total={found.length}
      items={items}
      nameOf={(item) => designReferenceCaption(item, textOf)}
      notice={loaded.status === 'ready' && loaded.value.isStale && <OfflineNotice onRetry={() => void reload()} />}
      tools={referenceFacets(filters).map((facet) => {
        // Clearing the room hides the wall and floor controls. Their values stay in `filters` but
        // are ignored until a room is chosen again.
        const name = t(`designReferences.facets.${facet}`);
        return (
          <Select
            key={facet}
            className={styles.facet}
            aria-label={name}
            placeholder={name}
            clearable
            data={referenceTags(facet).map((value) => ({ value, label: tagLabel(value, textOf) }))}
            value={filters[facet]?.[0] ?? null}
            onChange={(value) => setFilters({ ...filters, [facet]: value ? [value] : [] })}
          />
        );
      })}
      empty={
        isNarrowed ? (
          <NothingFound
            onShowAll={() => {
              // Both are needed, since either one alone could still hide every photo.
              onClearSearch();
              setFilters({});
            }}
          />
        ) : (
          <Message icon={Images} title={t('emptyFolder')} />
        )
      }
      onChooseProject={onChooseProject}
    />
  );
}

async function readAll(folderIds: readonly string[]): Promise<{ items: OnlineLibraryListItem[]; isStale: boolean }> {
  const items: OnlineLibraryListItem[] = [];
  // Awaited before any photo is returned, because without these texts `koreanLabel` would fall
  // back to the bare tags.
  await i18n.loadLanguages('ko'); // Labels are also searched in Korean, whatever the language of the window is.
  for (;;) {
    // The offset is the number of items read so far. With pages of 100 and 250 photos, the
    // requests start at 0, 100 and 200.
    const range = { limit: MAX_LIBRARY_PAGE_SIZE, offset: items.length };
    const page = await invokeMain('online-library:list-items', { folderIds, ...range });
    items.push(...page.items);
    // An empty page also ends the loop: the offset would no longer grow, and the same request
    // would repeat forever. The stale mark is taken from the last page.
    if (!page.hasMore || !page.items.length) return { items, isStale: page.stale };
  }
}

/**
 * A tag without a Korean text is returned unchanged, so it can still be searched. The cast names
 * one existing key to satisfy the typed translation function.
 */
function koreanLabel(tag: string): string {
  return String(
    i18n.t(`library:designReferences.tags.${tag}` as 'library:designReferences.noPhoto', {
      lng: 'ko',
      defaultValue: tag,
    }),
  );
}
