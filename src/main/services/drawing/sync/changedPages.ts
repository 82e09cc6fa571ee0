/** Determines which pages a save must send, and what the server will have of every page afterwards. */
import type { LocalContent } from './localContent.ts';
import { type DrawingServerSyncState, type SyncedPage, syncedHash } from './syncState.ts';

export interface PageChange {
  pageId: string;
  /** The page's revision on the server on which the change is based; 0 for a page that the server does not have yet. */
  baseRevision: number;
  deleted?: true;
}

export function changedPages(
  { pages }: Pick<LocalContent, 'pages'>,
  state: Pick<DrawingServerSyncState, 'pages'>,
): { changes: PageChange[]; entries: Record<string, SyncedPage> } {
  const changes: PageChange[] = [];
  const entries: Record<string, SyncedPage> = {};
  for (const [pageId, hash] of pages) {
    const known = state.pages[pageId];
    const baseRevision = known?.revision ?? 0;
    entries[pageId] = { revision: baseRevision, hash };
    if (syncedHash(known) !== hash) changes.push({ pageId, baseRevision });
  }
  for (const [pageId, known] of Object.entries(state.pages)) {
    if (pages.has(pageId)) continue;
    const { revision } = known;
    entries[pageId] = { revision, deleted: true };
    if (!('deleted' in known)) changes.push({ pageId, baseRevision: revision, deleted: true });
  }
  return { changes, entries };
}
