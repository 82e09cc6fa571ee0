/** Reads what a push has to send. A document with many new pages goes in parts, each of which is a whole document. */
import type { DrawingManifest } from '../../../../shared/drawing/drawingManifest.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { DrawingStorage } from '../drawingStorageContract.ts';
import { changedPages, type PageChange } from './changedPages.ts';
import { contentHash, manifestHash, storable } from './contentHashes.ts';
import { type LocalContent, readLocalBody } from './localContent.ts';
import { type DrawingServerSyncState, type SyncedPage, syncedHash } from './syncState.ts';

/** One request of all pages of an imported plan would hold up the program, and take longer than a call may. */
const PART_CHARS = 2_000_000;

export interface OutgoingChanges {
  /** As the server will have it. */
  manifest: DrawingManifest;
  manifestHash: string;
  contentHash: string;
  pages: readonly (PageChange & { body?: unknown })[];
  /** What to remember of every page afterwards. */
  entries: Readonly<Record<string, SyncedPage>>;
  /** More pages follow in the next part. */
  isPart: boolean;
  /** How many local writes came before. */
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
    // Pages that the server has already must go together with the head that they belong to.
    if (size > PART_CHARS && pages.length > 1 && syncedHash(state.pages[pageId]) === null) {
      later.add(pageId);
    } else if (change.deleted) {
      pages.push(change);
    } else {
      const { content: body, chars } = storable(await readLocalBody(storage, local, pageId));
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
