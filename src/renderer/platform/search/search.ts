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
  search: (query: string, signal: AbortSignal) => Promise<SearchHit[]> | SearchHit[];
}

const HITS_PER_SOURCE = 6;

const sources = new Set<() => SearchSource>();

/** Asked anew for every search, so that its heading follows the language. */
export function addSearchSource(source: () => SearchSource): () => void {
  sources.add(source);
  return () => sources.delete(source);
}

export interface SearchResult {
  heading: string;
  hits: SearchHit[];
}

/** The program's own screens come last. A source that fails leaves the others their results. */
export async function searchEverywhere(query: string, signal: AbortSignal): Promise<SearchResult[]> {
  const wanted = query.trim();
  if (!wanted) return [];
  const results = await Promise.all(
    [...sources, pageSource].map(async (read) => {
      const { heading, search } = read();
      try {
        return { heading, hits: (await search(wanted, signal)).slice(0, HITS_PER_SOURCE) };
      } catch (error) {
        if (!signal.aborted) console.warn(`[search] "${heading}" could not be searched:`, error);
        return { heading, hits: [] };
      }
    }),
  );
  return results.filter(({ hits }) => hits.length > 0);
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
