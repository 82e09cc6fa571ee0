/**
 * Remembers the last synchronized version of what has unsent edits. These can then be merged with the edits of others. It is
 * only in memory: after a restart, they become a conflict copy instead.
 */
import { DRAWING_MASTER_PAGE_ID } from '../../../../shared/drawing/drawingPages.ts';
import type { ScopedDrawingRepository } from '../syncContract.ts';
import { manifestHash, pageHash } from './contentHashes.ts';
import { type DrawingServerSyncState, syncedHash } from './syncState.ts';

/** Used like the id of a page. */
export const MANIFEST = 'manifest';

interface SyncedVersion {
  hash: string;
  /** Null if only its hash is known, because the edits are from before a restart. */
  content: object | null;
}

export function createSyncedVersions() {
  const documents = new Map<string, Map<string, SyncedVersion>>();

  function remember(documentId: string, partId: string, version: SyncedVersion): void {
    const parts = documents.get(documentId) ?? new Map<string, SyncedVersion>();
    documents.set(documentId, parts.set(partId, version));
  }

  return {
    remember,
    /** Returns null if the version is unknown. */
    contentOf(documentId: string, partId: string, hash: string | null): object | null {
      const version = documents.get(documentId)?.get(partId);
      return version?.hash === hash ? version.content : null;
    },
    /** Call it when the server has all edits. */
    forget: (documentId: string) => void documents.delete(documentId),

    /** Call it before the page is written, or with null if only the list of pages or the master page can change. */
    async keep(
      { repository }: ScopedDrawingRepository,
      { documentId, manifestHash: listHash, pages }: DrawingServerSyncState,
      pageId: string | null,
    ): Promise<void> {
      const hashes = new Map([[MANIFEST, listHash]]);
      for (const id of [DRAWING_MASTER_PAGE_ID, pageId]) if (id) hashes.set(id, syncedHash(pages[id]));
      const unknown = [...hashes].filter(([id, hash]) => hash && documents.get(documentId)?.get(id)?.hash !== hash);
      if (unknown.length === 0) return;
      await repository.withDocument(documentId, async ({ storage }) => {
        const { manifest, masterPage } = await storage.readDocumentState(documentId);
        if (!manifest) return;
        for (const [id, hash] of unknown) {
          const stored =
            id === DRAWING_MASTER_PAGE_ID
              ? masterPage
              : id === MANIFEST
                ? manifest
                : (await storage.readPage(documentId, id, manifest.pageSetup)).page;
          const current = id === MANIFEST ? manifestHash(manifest) : stored && (await pageHash(stored));
          if (hash) remember(documentId, id, { hash, content: current === hash ? stored : null });
        }
      });
    },
  };
}
