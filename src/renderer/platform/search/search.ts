/** What the search field of the top bar looks through. Boards, projects and files add their own sources. */
import type { LucideIcon } from 'lucide-react';
import { i18n, textOf } from '../../locales/index.ts';
import { openPage } from '../pages/navigation.ts';
import { allPages } from '../pages/pageRegistry.ts';

export interface SearchHit {
  /** Unlike that of any other hit, for example a board's id. */
  id: string;
  title: string;
  /** Where it lies, or what kind of thing it is. */
  detail?: string;
  icon: LucideIcon;
  open: () => void;
}

export interface SearchSource {
  heading: string;
  /** Its hits may come much later, so they are listed below all others, which then stay where they are. */
  isSlow?: boolean;
  search: (query: string, signal: AbortSignal) => Promise<SearchHit[]> | SearchHit[];
}

const HITS_PER_SOURCE = 6;

const sources = new Set<() => SearchSource>();

/** Asked anew for every search, so that its heading follows the language. */
export function addSearchSource(source: () => SearchSource): () => void {
  sources.add(source);
  return () => sources.delete(source);
}

export interface SearchResults {
  query: string;
  groups: { heading: string; hits: SearchHit[] }[];
  /** False while some sources are still searching. */
  isComplete: boolean;
}

/**
 * Shows what is found so far each time a source has answered. The program's own screens come after the other quick sources. A
 * source that fails leaves the others their results.
 */
export function searchEverywhere(query: string, signal: AbortSignal, show: (results: SearchResults) => void): void {
  const wanted = query.trim();
  if (!wanted) {
    show({ query, groups: [], isComplete: true });
    return;
  }
  const all = [...sources, pageSource].map((read) => read());
  const ordered = [...all.filter(({ isSlow }) => !isSlow), ...all.filter(({ isSlow }) => isSlow)];
  const found = ordered.map(({ heading }) => ({ heading, hits: [] as SearchHit[] }));
  let left = ordered.length;
  ordered.forEach(async ({ heading, search }, index) => {
    let hits: SearchHit[] = [];
    try {
      hits = (await search(wanted, signal)).slice(0, HITS_PER_SOURCE);
    } catch (error) {
      if (!signal.aborted) console.warn(`[search] "${heading}" could not be searched:`, error);
    }
    if (signal.aborted) return;
    found[index] = { heading, hits };
    left -= 1;
    show({ query, groups: found.filter((group) => group.hits.length > 0), isComplete: left === 0 });
  });
}

/** Hangul and Latin alike, without regard to case or to how the letters are composed. */
export function matchesQuery(text: string, query: string): boolean {
  const plain = (value: string) => value.normalize('NFC').toLocaleLowerCase();
  return plain(text).includes(plain(query));
}

function pageSource(): SearchSource {
  return {
    heading: i18n.t('common:search.pages'),
    search: (query) =>
      allPages()
        .filter(({ ofOne }) => !ofOne)
        .map(({ route, title, icon }) => ({ id: route, title: textOf(title), icon, open: () => openPage(route) }))
        .filter(({ title }) => matchesQuery(title, query)),
  };
}
