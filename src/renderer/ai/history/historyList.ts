/** The account's AI results, loaded page by page, newest first. */
import { useCallback, useEffect, useRef, useState } from 'react';
import { resolveGenerationName } from '../../../shared/ai/generationNamePolicy.ts';
import type { HistoryDeleteAnswer, HistoryFilters, HistoryPageAnswer } from '../../../shared/channels/history.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent, useMainEvent } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { useDebouncedRun } from '../../platform/useDebouncedRun.ts';
import { useLoadMore } from '../../ui/windowing.ts';
import { aiToolOf, allAiTools, toolOfEntry } from '../tools/registry.ts';

const PAGE_SIZE = 20;

/** The id of a tool, or 'all'. */
export type HistoryTool = string | 'all';

export function nameOfEntry(entry: HistoryEntry): string {
  const tool = toolOfEntry(entry);
  return tool ? textOf(tool.label) : (entry.displayLabel ?? entry.type);
}

/**
 * Returns the official feature name, which can distinguish several results of the same tool. Returns null for tools
 * without one.
 */
export function productOfEntry(entry: HistoryEntry): string | null {
  return resolveGenerationName(entry)?.name ?? null;
}

/** The gallery only accepts results of server jobs, not those of tools that run in the window. */
export function canPublish(entry: HistoryEntry): boolean {
  return Boolean(entry.apiGenerationId && entry.resultAssetId) && productOfEntry(entry) !== null;
}

function typesOf(tool: HistoryTool): readonly string[] {
  const tools = tool === 'all' ? allAiTools() : [aiToolOf(tool)];
  return [...new Set(tools.flatMap((each) => each?.historyTypes ?? []))];
}

export function buildHistoryCardQuery({ page, pageSize, payload, ...filters }: HistoryFilters): HistoryFilters {
  const whole = (value: unknown, least: number) =>
    typeof value === 'number' && Number.isFinite(value) && Math.floor(value) >= least ? Math.floor(value) : null;
  return {
    ...filters,
    page: whole(page, 0) ?? 0,
    pageSize: whole(pageSize, 1) ?? PAGE_SIZE,
    payload: payload ?? 'card',
    returnMeta: true,
    purpose: 'sidebar',
  };
}

export interface HistoryListState {
  status: 'loading' | 'failed' | 'ready';
  entries: readonly HistoryEntry[];
  hasMore: boolean;
  /** True if entries can be missing, because the server could not be reached and some are from this computer. */
  isOffline?: boolean;
}

/**
 * The maximum number of entries that are searched automatically for some that the list can show. After that, the user
 * has to request more.
 */
const MOST_SEARCHED = 200;

/**
 * Loads more entries while the list is empty, for lists that only show a part of the loaded entries. Without this, a
 * list would seem empty whenever the latest page contains nothing for it.
 */
export function useMoreWhileEmpty(
  { entries, hasMore, more }: Pick<HistoryListState, 'entries' | 'hasMore'> & { more: () => void },
  shownCount: number,
): void {
  useLoadMore(hasMore && shownCount === 0 && entries.length < MOST_SEARCHED, entries, more);
}

export interface HistoryChoice {
  tool?: HistoryTool;
  search?: string;
  /** The month in the form "2026-01". */
  month?: string | null;
  pageSize?: number;
}

const NOTHING: HistoryListState = { status: 'loading', entries: [], hasMore: false };

function filtersOf({ tool = 'all', search, month, pageSize = PAGE_SIZE }: HistoryChoice, page: number) {
  return buildHistoryCardQuery({
    types: typesOf(tool),
    ...aiToolOf(tool)?.historyFilters,
    ...(search?.trim() && { search, searchedTools: findToolsByName(search) }),
    ...(month && boundsOf(month)),
    page,
    pageSize,
  });
}

/** Returns the features or types by which the entries of the tools with this text in their name are stored. */
function findToolsByName(search: string): readonly string[] {
  const text = search.trim().toLowerCase();
  // Single letters are in most names.
  if (text.length < 2) return [];
  const found = allAiTools().filter(({ label }) => textOf(label).toLowerCase().includes(text));
  return found.flatMap(({ historyFeatures, historyTypes }) => historyFeatures ?? historyTypes);
}

/** Returns the limits of a month in local time. The server uses UTC. */
function boundsOf(month: string): Pick<HistoryFilters, 'startDate' | 'endDate'> {
  const [year = 0, number = 1] = month.split('-').map(Number);
  const end = new Date(year, number, 1).getTime() - 1;
  return { startDate: new Date(year, number - 1, 1).toISOString(), endDate: new Date(end).toISOString() };
}

const shownLists = new Set<() => void>();

/** Call this for entries that this window has written itself. All others are announced by job events. */
export function refreshHistoryLists(): void {
  for (const refresh of shownLists) refresh();
}

export function useHistoryList(choice: HistoryChoice) {
  const { tool, search, month, pageSize = PAGE_SIZE } = choice;
  const [state, setState] = useState(NOTHING);
  /** The number of the latest request. Answers to older requests are ignored. */
  const question = useRef(0);
  const lastPage = useRef(0);
  /** The entries that are being deleted. The server's lists still contain them. */
  const removedIds = useRef(new Set<string>());

  const read = useCallback(
    async (page: number): Promise<void> => {
      question.current += 1;
      const asked = question.current;
      const scope = captureAccountScope();
      let next: (before: HistoryListState) => HistoryListState;
      let readPage = page;
      try {
        const filters = filtersOf({ tool, search, month, pageSize }, page);
        const answer = (await invokeMain('history:query', filters)) as HistoryPageAnswer;
        const { hasMore } = answer;
        // Without the server's answer, an empty list does not mean that nothing was generated.
        if (page === 0 && !answer.entries.length && answer.source !== 'remote') throw codedError(answer.source);
        const listed = answer.entries.filter(({ id }) => !removedIds.current.has(id));
        const end = hasMore ? answer.entries.at(-1) : undefined;
        // Entries that another computer has deleted are missing between those of the first page.
        const isBelowPage = ({ createdAt }: HistoryEntry) =>
          end !== undefined && Date.parse(createdAt) <= Date.parse(end.createdAt);
        const canFindDeleted = page === 0 && answer.source === 'remote';
        next = (before) => {
          const kept = canFindDeleted ? before.entries.filter(isBelowPage) : before.entries;
          const [first, second] = page === 0 ? [listed, kept] : [kept, listed];
          const known = new Set(first.map(({ id }) => id));
          // Another computer may have created more entries than fit on the page. Those below it are not loaded yet,
          // so the list starts again.
          const hasGap = page === 0 && hasMore && listed.length > 0 && !before.entries.some(({ id }) => known.has(id));
          const isOffline = answer.source !== 'remote';
          // This computer only has some of the entries, so the list also starts again when the server answers again.
          const isBackOnline = page === 0 && before.isOffline === true && !isOffline;
          const entries = hasGap || isBackOnline ? listed : [...first, ...second.filter(({ id }) => !known.has(id))];
          // New entries are added in front of the ones that are already loaded.
          const isLast = page > 0 || entries.length === listed.length;
          return {
            status: 'ready',
            entries,
            hasMore: isLast ? hasMore : before.hasMore,
            isOffline: isOffline || (page > 0 && before.isOffline === true),
          };
        };
      } catch (error) {
        console.warn('[History] the list could not be read:', error);
        next = (before) => (before.entries.length ? before : { ...NOTHING, status: 'failed' });
        // Otherwise, the entries of this page would be missing when the list goes on.
        readPage = lastPage.current;
      }
      if (asked !== question.current || !isAccountScopeCurrent(scope)) return;
      lastPage.current = readPage;
      setState(next);
    },
    [tool, search, month, pageSize],
  );
  /** The user can choose other filters while a request is running. */
  const latestRead = useRef(read);
  latestRead.current = read;

  const reload = useCallback(() => {
    setState(NOTHING);
    void read(0);
  }, [read]);
  useEffect(reload, [reload]);
  const readSoon = useDebouncedRun(() => void read(0));
  useMainEvent('job:completed', readSoon);
  useEffect(() => {
    const update = () => void read(0);
    addEventListener('online', update);
    shownLists.add(update);
    return () => {
      removeEventListener('online', update);
      shownLists.delete(update);
    };
  }, [read]);

  return {
    ...state,
    reload,
    /**
     * After a deletion, the next page starts with entries that are already loaded. During one, it could contain only
     * deleted entries, and would be requested again and again.
     */
    async more(): Promise<void> {
      if (removedIds.current.size > 0) return;
      // If another computer has added entries, the computed page can contain only entries that are already loaded.
      await read(Math.max(lastPage.current + 1, Math.floor(state.entries.length / pageSize)));
    },
    /** Removes the entries from the list at once, and restores them if the server fails to delete them. */
    async remove(removed: readonly HistoryEntry[]): Promise<boolean> {
      const keys = removed.map(({ id }) => id);
      for (const id of keys) removedIds.current.add(id);
      setState((before) => ({ ...before, entries: before.entries.filter(({ id }) => !keys.includes(id)) }));
      const answer = await invokeMain('history:delete-bulk', { keys }).catch(() => null);
      for (const id of keys) removedIds.current.delete(id);
      const isGone = answer !== null && isDeleted(answer);
      // Restore the entries here, because the list is only read again from its start.
      if (!isGone && latestRead.current === read) {
        setState((before) => ({ ...before, entries: [...before.entries, ...removed].sort(newestFirst) }));
      }
      // The server's pages have moved up. If the next request fails, going on after the last page would skip entries.
      lastPage.current = -1;
      // Also ignores the answers to earlier requests, which may still contain the entries.
      void latestRead.current(0);
      return isGone;
    },
  };
}

/** Returns true also for entries that the server did not have, for example because another computer deleted them. */
function isDeleted({ success, source, reason }: HistoryDeleteAnswer): boolean {
  const wasMissing = reason === 'remote-not-found-local-pruned' || (source === 'remote' && reason === 'not-found');
  return success || wasMissing;
}

function newestFirst(one: HistoryEntry, other: HistoryEntry): number {
  return Date.parse(other.createdAt) - Date.parse(one.createdAt);
}
