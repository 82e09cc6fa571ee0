/**
 * Collects the changes for a push. A document with many new pages is sent in parts, and the document is valid after
 * each of them.
 */
import type { DrawingManifest } from '../../../../shared/drawing/drawingManifest.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { DrawingStorage } from '../drawingStorageContract.ts';
import { changedPages, type PageChange } from './changedPages.ts';
import { contentHash, manifestHash, toStorableContent } from './contentHashes.ts';
import { type LocalContent, readLocalBody } from './localContent.ts';
import { type DrawingServerSyncState, type SyncedPage, syncedHash } from './syncState.ts';

/**
 * Sending all pages of an imported plan in one request would block the event loop and exceed the time limit of a call.
 */
const PART_CHARS = 2_000_000;

export interface OutgoingChanges {
  /** The manifest as the server will store it. */
  manifest: DrawingManifest;
  manifestHash: string;
  contentHash: string;
  pages: readonly (PageChange & { body?: unknown })[];
  /** The sync state to store for every page afterwards. */
  entries: Readonly<Record<string, SyncedPage>>;
  /** True if more pages follow in the next part. */
  isPart: boolean;
  /** The number of local writes when the content was read. */
  writes: number;
}

export async function readOutgoingChanges(
  storage: DrawingStorage,
  local: LocalContent,
  state: DrawingServerSyncState,
): Promise<OutgoingChanges> {
  const { manifest, missing, writes } = local;
  if (missing.size > 0) throw codedError('drawing_document_page_not_found');
  const { changes, entries } = changedPages(local, state);
  const pages: (PageChange & { body?: unknown })[] = [];
  const later = new Set<string>();
  let size = 0;
  for (const change of manifest.unsaved ? [] : changes) {
    const { pageId } = change;
    // Pages that are already on the server must be sent together with their manifest.
    if (size > PART_CHARS && pages.length > 1 && syncedHash(state.pages[pageId]) === null) {
      later.add(pageId);
    } else if (change.deleted) {
      pages.push(change);
    } else {
      const { content: body, chars } = toStorableContent(await readLocalBody(storage, local, pageId));
      pages.push({ ...change, body });
      size += chars;
    }
  }
  const part = later.size > 0 ? withoutPages(manifest, later) : manifest;
  const partHash = later.size > 0 ? manifestHash(part) : local.manifestHash;
  const isSent = ([id]: [string, unknown]) => !later.has(id);
  return {
    manifest: part,
    manifestHash: partHash,
    contentHash: contentHash(partHash, new Map([...local.pages].filter(isSent))),
    pages,
    entries: Object.fromEntries(Object.entries(entries).filter(isSent)),
    isPart: later.size > 0,
    writes,
  };
}

function withoutPages(manifest: DrawingManifest, left: ReadonlySet<string>): DrawingManifest {
  const pages = manifest.pages.filter(({ id }) => !left.has(id)).map((page, order) => ({ ...page, order }));
  return { ...manifest, pages };
}
