/**
 * Replaces the local content of a document by the server's. Local edits that the server never got are kept before that, as a
 * document of their own: the conflict copy.
 *
 * After a crash at any step the document opens, and the next pull finishes the replacement without a second copy.
 */
import { createDocumentId } from '../../../../shared/drawing/drawingIds.ts';
import type { DrawingManifest } from '../../../../shared/drawing/drawingManifest.ts';
import {
  DRAWING_MASTER_PAGE_ID,
  type DrawingMasterPage,
  type DrawingPage,
} from '../../../../shared/drawing/drawingPages.ts';
import type { RecordVersion } from '../../../../shared/drawing/recordVersion.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { cutText } from '../../../../shared/records/texts.ts';
import { drawingDocumentPagePreviewPath } from '../drawingPaths.ts';
import type { DrawingStorage } from '../drawingStorageContract.ts';
import type { LockedDrawingDocument } from '../repositoryContract.ts';
import type { ScopedDrawingRepository } from '../syncContract.ts';
import { manifestHash, pageHash } from './contentHashes.ts';
import type { ReplacementCopy } from './localChanges.ts';
import type { LocalContent } from './localContent.ts';
import type { CallContext } from './serverCalls.ts';
import { type ServerContent, type ServerPage, syncedPagesOf } from './serverContent.ts';
import { boardOf, type SyncParts } from './syncParts.ts';
import { freshState } from './syncState.ts';

/** With it, the longest title has 120 characters. */
const CONFLICT_COPY_SUFFIX = ' (충돌 사본)';
const CONFLICT_TITLE_LENGTH = 112;

export interface Replacement {
  /** Null for a document that only the server has. */
  local: LocalContent | null;
  server: ServerContent;
  /** Whether local edits have to be kept as a conflict copy. */
  keepEdits: boolean;
  /** The copy that an earlier attempt made of them. */
  earlierCopy: ReplacementCopy | null;
}

export function createLocalReplacement(parts: SyncParts) {
  const { calls, states } = parts;

  /** Returns the conflict copy, if there is one. */
  return function replaceLocalContent(
    context: CallContext,
    documentId: string,
    replacement: Replacement,
  ): Promise<ReplacementCopy | null> {
    const { local, server } = replacement;
    const { repository } = context.scoped;
    return parts.locked(context.scoped, documentId, async (document) => {
      calls.assertContextCurrent(context);
      if (local && local.writes !== parts.writesOf(documentId)) throw codedError('markup_server_local_changed');
      const incoming = Object.fromEntries([...server.pages].map(([id, { hash }]) => [id, hash]));
      const copy =
        (local &&
          replacement.keepEdits &&
          (await saveConflictCopy(document, context.scoped, { local, server, incoming }))) ||
        replacement.earlierCopy;
      await states.updateLinked(repository.rootDir, documentId, () => ({ replacing: { incoming, copy } }));
      if (copy) await linkCopy(context.scoped, copy, server);

      await removeOldPreviews(repository.rootDir, documentId, { local, server });
      await writeServerContent(document.storage, documentId, { local, server });
      const hashOf = (id: string) => server.pages.get(id)?.hash ?? local?.pages.get(id);
      await states.update(repository.rootDir, documentId, () => ({
        ...freshState(documentId, server.boardId),
        serverRevision: server.revision,
        pages: syncedPagesOf(server, hashOf),
        manifestHash: server.manifestHash,
        syncedMedia: [...server.mediaIds],
        dirty: false,
      }));
      return copy;
    });
  };

  /** Screens draw a page without a preview by themselves. An old one would go on showing what has changed. */
  async function removeOldPreviews(
    rootDir: string,
    documentId: string,
    { local, server }: Pick<Replacement, 'local' | 'server'>,
  ): Promise<void> {
    for (const [id, { hash }] of server.pages) {
      if (id === DRAWING_MASTER_PAGE_ID || local?.pages.get(id) === hash) continue;
      await parts.files.removeFile(drawingDocumentPagePreviewPath(documentId, id, rootDir));
    }
  }

  /** Null when this computer never had any of the document's pages. */
  async function saveConflictCopy(
    { storage, cloneDocument }: LockedDrawingDocument,
    { repository }: ScopedDrawingRepository,
    { local, server, incoming }: { local: LocalContent; server: ServerContent; incoming: Record<string, string> },
  ): Promise<ReplacementCopy | null> {
    const manifest = await completeLocalPages(storage, local, server);
    if (!manifest) return null;
    const title = cutText(manifest.title, CONFLICT_TITLE_LENGTH) + CONFLICT_COPY_SUFFIX;
    const pages = Object.fromEntries(local.pages);
    const copy = { id: createDocumentId(), title, manifestHash: manifestHash(manifest), pages };
    // Its id is known before the copy exists: an interrupted attempt then finds it, or knows that it is not complete.
    await states.updateLinked(repository.rootDir, manifest.id, () => ({ replacing: { incoming, copy } }));
    const input = { cloneDocumentFromId: manifest.id, title, boardId: manifest.boardId, skipMissingMedia: true };
    await cloneDocument(input, { documentId: copy.id });
    return copy;
  }

  /**
   * The copy is a document like any other from now on, and reaches the server by itself. Pictures that this computer lacks
   * stay in it, because the server has them.
   */
  async function linkCopy(
    scoped: ScopedDrawingRepository,
    copy: ReplacementCopy,
    { manifest, mediaIds }: ServerContent,
  ): Promise<void> {
    const boardId = boardOf(scoped, manifest.boardId);
    if (!boardId) return;
    const fresh = { ...freshState(copy.id, boardId), syncedMedia: [...mediaIds] };
    await states.update(scoped.repository.rootDir, copy.id, (state) => state ?? fresh);
  }
}

/**
 * A copy needs a file for every page of the head. Pages that were never fetched come from the server; those that the server
 * has deleted meanwhile are left out.
 */
async function completeLocalPages(
  storage: DrawingStorage,
  { manifest, missing }: LocalContent,
  server: ServerContent,
): Promise<DrawingManifest | null> {
  if (missing.size === 0) return manifest;
  for (const id of missing) {
    const page = server.pages.get(id);
    if (page) await writeBody(storage, page, manifest.pageSetup);
  }
  const pages = manifest.pages
    .filter(({ id }) => !missing.has(id) || server.pages.has(id))
    .map((page, order) => ({ ...page, order }));
  if (pages.length === 0) return null;
  if (pages.length === manifest.pages.length) return manifest;
  return storage.writeManifest({ ...manifest, pages, revision: await nextManifestRevision(storage, manifest.id) });
}

/** The head comes last: until it is written, the document opens as it was. */
async function writeServerContent(
  storage: DrawingStorage,
  documentId: string,
  { local, server }: Pick<Replacement, 'local' | 'server'>,
): Promise<void> {
  const { manifest } = server;
  const written = new Map<string, RecordVersion>();
  const masterLast = [...server.pages].sort(([id]) => (id === DRAWING_MASTER_PAGE_ID ? 1 : 0));
  for (const [id, page] of masterLast) written.set(id, await writeBody(storage, page, manifest.pageSetup));
  const masterPage = written.get(DRAWING_MASTER_PAGE_ID) ?? local?.manifest.masterPage;
  if (!masterPage) throw codedError('markup_server_page_missing');
  const held = new Map(local?.manifest.pages.map((page) => [page.id, page]));
  await storage.writeManifest({
    ...manifest,
    masterPage: versionOf(masterPage),
    pages: manifest.pages.map((page) => ({ ...page, ...versionOf(written.get(page.id) ?? held.get(page.id) ?? page) })),
    revision: Math.max(await nextManifestRevision(storage, documentId), server.revision),
  });
}

/**
 * Above every stored revision, so that the written one is read from now on. An attempt that was cut short may have written the
 * page already; a second master page in a row would push out the one that the current head needs.
 */
async function writeBody(
  storage: DrawingStorage,
  { body, hash }: ServerPage,
  pageSetup: DrawingManifest['pageSetup'],
): Promise<RecordVersion> {
  const stored = isMasterPage(body)
    ? (await storage.readMaster(body.documentId, pageSetup)).masterPage
    : (await storage.readPage(body.documentId, body.id, pageSetup)).page;
  if (stored && (await pageHash(stored)) === hash) return stored;
  const revision = Math.max((stored?.revision ?? 0) + 1, body.revision);
  return isMasterPage(body)
    ? storage.writeMaster({ ...body, revision }, pageSetup)
    : storage.writePage({ ...body, revision }, pageSetup);
}

function isMasterPage(body: DrawingPage | DrawingMasterPage): body is DrawingMasterPage {
  return body.id === DRAWING_MASTER_PAGE_ID;
}

async function nextManifestRevision(storage: DrawingStorage, documentId: string): Promise<number> {
  return ((await storage.readManifest(documentId)).manifest?.revision ?? 0) + 1;
}

function versionOf({ revision, updatedAt }: Pick<RecordVersion, 'revision' | 'updatedAt'>) {
  return { revision, updatedAt };
}
