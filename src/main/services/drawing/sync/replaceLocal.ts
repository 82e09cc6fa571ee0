/**
 * Replaces the local content of a document with the server's. Local edits that the server never received are first
 * saved as a separate document, the conflict copy.
 *
 * After a crash at any step, the document can be opened, and the next pull completes the replacement without creating a
 * second copy.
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
import type { ProjectId } from '../../../../shared/ids.ts';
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

/** The longest title including this suffix has 120 characters. */
const CONFLICT_COPY_SUFFIX = ' (충돌 사본)';
const CONFLICT_TITLE_LENGTH = 112;

export interface Replacement {
  /** Null for a document that exists only on the server. */
  local: LocalContent | null;
  server: ServerContent;
  hasUnsavedEdits: boolean;
  /** The conflict copy from an earlier, interrupted attempt. */
  earlierCopy: ReplacementCopy | null;
}

export interface Replaced {
  copy: ReplacementCopy | null;
  boardId: ProjectId | null;
}

interface ConflictCopySource {
  local: LocalContent;
  server: ServerContent;
  incoming: Record<string, string>;
}

export function createLocalReplacement(parts: SyncParts) {
  const { calls, states } = parts;

  return async function replaceLocalContent(
    context: CallContext,
    documentId: string,
    replacement: Replacement,
  ): Promise<Replaced> {
    const { local, server, hasUnsavedEdits } = replacement;
    const { repository } = context.scoped;
    return parts.locked(context.scoped, documentId, async (document) => {
      calls.assertContextCurrent(context);
      if (local && local.writes !== parts.writesOf(documentId)) throw codedError('markup_server_local_changed');
      const incoming = Object.fromEntries([...server.pages].map(([id, { hash }]) => [id, hash]));
      const copy =
        (local && hasUnsavedEdits && (await saveConflictCopy(document, context.scoped, { local, server, incoming }))) ||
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
      return { copy, boardId: server.boardId };
    });
  };

  /**
   * Removes the previews of changed pages, or of all pages if the master page has changed, because every page shows it.
   * Windows render a page without a preview themselves.
   */
  async function removeOldPreviews(
    rootDir: string,
    documentId: string,
    { local, server }: Pick<Replacement, 'local' | 'server'>,
  ): Promise<void> {
    const changed = [...server.pages].filter(([id, { hash }]) => local?.pages.get(id) !== hash).map(([id]) => id);
    const isMasterChanged = changed.includes(DRAWING_MASTER_PAGE_ID);
    for (const id of isMasterChanged ? server.manifest.pages.map((page) => page.id) : changed) {
      await parts.files.removeFile(drawingDocumentPagePreviewPath(documentId, id, rootDir));
    }
  }

  /** Returns null if this computer never had any page of the document. */
  async function saveConflictCopy(
    { storage, cloneDocument }: LockedDrawingDocument,
    { repository }: ScopedDrawingRepository,
    { local, server, incoming }: ConflictCopySource,
  ): Promise<ReplacementCopy | null> {
    const manifest = await completeLocalPages(storage, local, server);
    if (!manifest) return null;
    const title = cutText(manifest.title, CONFLICT_TITLE_LENGTH) + CONFLICT_COPY_SUFFIX;
    const pages = Object.fromEntries(local.pages);
    const copy = { id: createDocumentId(), title, manifestHash: manifestHash(manifest), pages };
    // Store the id before the copy exists, so that after an interruption the next attempt finds the copy, or knows that
    // it is incomplete.
    await states.updateLinked(repository.rootDir, manifest.id, () => ({ replacing: { incoming, copy } }));
    const input = { cloneDocumentFromId: manifest.id, title, boardId: manifest.boardId, skipMissing: true };
    await cloneDocument(input, { documentId: copy.id });
    return copy;
  }

  /**
   * From now on, the copy is a normal document and is sent to the server. It keeps references to images that are not on
   * this computer, because the server has them.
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
 * A copy needs a file for every page in the manifest. Missing pages are downloaded, and pages that the server has
 * deleted meanwhile are left out.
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

/** Writes the manifest last: until then, the document opens in its old version. */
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
 * Writes the page with a revision above all stored ones, so that this version is read from now on. Skips the write if
 * an interrupted attempt has already done it: a second write would remove the master page version that the current
 * manifest needs from the backup.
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
