/** Compares the local content of a document with what both sides last agreed on, and with the server's content. */
import type { LocalContent } from './localContent.ts';
import type { ServerContent } from './serverContent.ts';
import { type DrawingServerSyncState, syncedHash } from './syncState.ts';

export interface LocalChanges {
  /** Pages that are not as both sides last agreed, deleted ones too. */
  pages: ReadonlySet<string>;
  /** Some of it exists on this computer only: neither on the server nor in a conflict copy. */
  unsaved: boolean;
}

/** `copy`: the conflict copy of a replacement that a crash cut short, if it is complete. */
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

/** Pages that were not read have not moved on the server. */
export function isSameContent(local: LocalContent, server: ServerContent): boolean {
  return (
    local.manifestHash === server.manifestHash &&
    [...server.pages].every(([id, { hash }]) => local.missing.has(id) || local.pages.get(id) === hash)
  );
}
