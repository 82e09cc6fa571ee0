/** Compares a document's local content with the last synchronized version and with the server's content. */
import type { LocalContent } from './localContent.ts';
import type { ServerContent } from './serverContent.ts';
import { type DrawingServerSyncState, syncedHash } from './syncState.ts';

export interface LocalChanges {
  /** Pages that differ from the last synchronized version, including deleted ones. */
  pages: ReadonlySet<string>;
  /** True if some changes exist only on this computer: neither on the server nor in a conflict copy. */
  unsaved: boolean;
}

/** `copy` is the conflict copy of an interrupted replacement, if the copy is complete. */
export function localChanges(
  local: LocalContent,
  state: DrawingServerSyncState,
  copy: ReplacementCopy | null,
): LocalChanges {
  const incoming = state.replacing?.incoming ?? {};
  const pages = new Set<string>();
  let unsaved = local.manifestHash !== state.manifestHash && local.manifestHash !== copy?.manifestHash;
  for (const [id, hash] of local.pages) {
    if (hash === syncedHash(state.pages[id])) continue;
    pages.add(id);
    if (hash !== incoming[id] && hash !== copy?.pages[id]) unsaved = true;
  }
  for (const [id, page] of Object.entries(state.pages)) {
    if (!syncedHash(page) || local.pages.has(id) || local.missing.has(id)) continue;
    pages.add(id);
    if (!copy || id in copy.pages) unsaved = true;
  }
  return { pages, unsaved };
}

export type ReplacementCopy = NonNullable<NonNullable<DrawingServerSyncState['replacing']>['copy']>;

/** Compares only the pages that were read; the others have not changed on the server. */
export function isSameContent(local: LocalContent, server: ServerContent): boolean {
  return (
    local.manifestHash === server.manifestHash &&
    [...server.pages].every(([id, { hash }]) => local.missing.has(id) || local.pages.get(id) === hash)
  );
}
