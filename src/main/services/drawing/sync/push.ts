/**
 * Sends local changes to the server copy. An error never loses work: the document stays marked as changed until the
 * server has confirmed everything.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import type { ScopedDrawingRepository, SyncReply } from '../syncContract.ts';
import { serverManifest, toStorableContent } from './contentHashes.ts';
import { type EditLease, isServerAhead } from './editLease.ts';
import type { DocumentFill } from './fillDocument.ts';
import { leaseTokenOf, revisionOf } from './leaseCalls.ts';
import type { DrawingMedia } from './media/drawingMedia.ts';
import { mediaIssueOf, planMedia, wantedMedia } from './media/mediaPlan.ts';
import { type OutgoingChanges, readOutgoingChanges } from './outgoingChanges.ts';
import type { Pull } from './pull.ts';
import { canRetryMediaUpload, type PushOutcome } from './pushOutcome.ts';
import { type CallContext, serverError } from './serverCalls.ts';
import { pendingPagesOf } from './serverContent.ts';
import { EDIT_LEASE_LOST, errorCode, PAGE_NOT_FOUND } from './syncCodes.ts';
import type { SyncParts } from './syncParts.ts';
import type { DrawingServerSyncState, SyncedPage } from './syncState.ts';

/**
 * If a create fails with one of these codes, the document stays on this computer only. A project that is not found may
 * be in the trash, so that create is retried until the project is restored.
 */
const CREATE_REFUSALS = ['markup_edit_forbidden', 'markup_document_exists', 'markup_board_document_limit'];
/**
 * The maximum number of remembered saves without an answer. An older one matters only if none of the later ones
 * arrived.
 */
const MAX_UNANSWERED = 5;

export type PushReply = SyncReply<{
  revision?: number;
  created?: true;
  /** True if nothing had to be sent. */
  unchanged?: true;
  /** True if the user has never saved the document. */
  skipped?: true;
  pulled?: true;
}>;

export interface PushParts {
  parts: SyncParts;
  lease: EditLease;
  media: DrawingMedia;
  pull: Pull;
  fill: DocumentFill;
  outcome: PushOutcome;
}

export function createPush({ parts, lease, media, pull, fill, outcome }: PushParts) {
  const { calls, states, statuses } = parts;

  /** Runs in the document's server queue. Never throws. */
  async function push(
    scoped: ScopedDrawingRepository,
    documentId: string,
    { hasLostLease = false } = {},
  ): Promise<PushReply> {
    try {
      const state = await completeState(scoped, documentId);
      if (typeof state === 'string') return { ok: false, error: state };
      const changes = await readChanges(scoped, documentId, state).catch(errorCode);
      const hasDamaged = changes === PAGE_NOT_FOUND && (await fill.markDamagedPages(scoped, documentId));
      if (hasDamaged) return await push(scoped, documentId);
      // Unreadable content may become readable with the next save.
      if (typeof changes === 'string') return { ok: false, error: changes };
      const reply = await send(scoped, documentId, state, changes);
      return reply.ok && changes.isPart ? await push(scoped, documentId) : reply;
    } catch (failure) {
      // The lease expires during an outage. A new one also shows whether somebody else has edited meanwhile.
      if (errorCode(failure) === EDIT_LEASE_LOST && !hasLostLease) {
        lease.forgetToken(documentId);
        return await push(scoped, documentId, { hasLostLease: true });
      }
      return outcome.reportFailure(scoped, documentId, failure);
    } finally {
      await lease.giveBack(documentId);
    }
  }

  /**
   * Returns the state with all pages on this computer, because a page that was never downloaded must not be sent as
   * deleted. Otherwise returns why the document can't be pushed.
   */
  async function completeState(
    scoped: ScopedDrawingRepository,
    documentId: string,
  ): Promise<DrawingServerSyncState | string> {
    for (let pending = Infinity; ; ) {
      const state = await states.read(scoped.repository.rootDir, documentId);
      if (!state?.linked) return 'markup_server_not_linked';
      if (lease.isStaleForEditor(documentId)) return 'markup_server_reload_required';
      const left = pendingPagesOf(state).length;
      if (left === 0) return state;
      if (left >= pending) throw codedError('markup_server_pull_incomplete');
      pending = left;
      await fill.fillPages(scoped, documentId);
    }
  }

  /** Reads under the document's lock, because the pages must match the manifest. */
  function readChanges(
    scoped: ScopedDrawingRepository,
    documentId: string,
    state: DrawingServerSyncState,
  ): Promise<OutgoingChanges> {
    return parts.locked(scoped, documentId, async ({ storage }) =>
      readOutgoingChanges(storage, await parts.readLocalContent(storage, documentId), state),
    );
  }

  async function send(
    scoped: ScopedDrawingRepository,
    documentId: string,
    state: DrawingServerSyncState,
    changes: OutgoingChanges,
  ): Promise<PushReply> {
    const { manifest, manifestHash, pages, entries } = changes;
    if (manifest.unsaved) return { ok: true, skipped: true };
    const { rootDir } = scoped.repository;
    const plan = await planMedia(manifest, { files: parts.files, rootDir, known: state });
    const hasSameMedia = !canRetryMediaUpload(state) && (state.syncedMedia ?? []).join() === wantedMedia(plan).join();
    const hasSameContent = pages.length === 0 && manifestHash === state.manifestHash;
    const known = { pages: { ...entries }, mediaHashes: { ...plan.hashes }, mediaIssue: mediaIssueOf(plan) };
    if (state.serverRevision !== null && hasSameContent && hasSameMedia) {
      await outcome.finish(scoped, documentId, changes, known, { keepLocked: true });
      return { ok: true, unchanged: true };
    }

    // Throws for the retry of an account that has signed out. The document may be open for the next account.
    const context = await calls.contextFor(scoped);
    // In all other states, windows allow edits. Don't change these two states yet, because this attempt may be refused
    // as well.
    if (!statuses.isShown(documentId, 'locked', 'readonly')) statuses.set(documentId, { state: 'syncing' });
    if (state.serverRevision === null) return create(context, documentId, state, { changes, plan, known });

    const held = await lease.leaseToken(context, documentId);
    // Check this before sending images: our list must not remove images that another user has added. A closed document can
    // be updated while somebody else has the lease, so that a conflict copy doesn't have to wait for them.
    const mayUpdate = held.kind === 'granted' || (held.kind === 'locked' && !lease.isWanted(documentId));
    if (mayUpdate && isServerAhead(held.revision, state)) return serverMovedOn(context, documentId, held.revision);
    if (held.kind !== 'granted') return lease.leaseRefused(scoped, documentId, held);
    const mediaState = hasSameMedia ? {} : await media.syncMedia(context, documentId, held.token, plan);
    if (hasSameContent) {
      await outcome.finish(scoped, documentId, changes, { ...known, ...mediaState });
      return { ok: true, revision: state.serverRevision };
    }

    await noteAttempt(scoped, documentId, changes);
    const answer = await calls.rpc(context, 'rpc_markup_document_save', {
      ...lease.server.proof(documentId, held.token),
      p_expected_revision: state.serverRevision,
      p_manifest: toStorableContent(serverManifest(manifest)).content,
      p_pages: pages,
    });
    if (answer.success !== true) {
      const error = serverError(answer);
      if (error === 'markup_revision_conflict') return serverMovedOn(context, documentId, revisionOf(answer));
      throw codedError(error);
    }
    const revision = revisionOf(answer) ?? state.serverRevision + 1;
    await outcome.finish(scoped, documentId, changes, {
      ...known,
      ...mediaState,
      pages: confirmedPages(entries, answer),
      serverRevision: revision,
      manifestHash,
      unanswered: undefined,
    });
    return { ok: true, revision };
  }

  /** The first push of a document. The answer contains a lease. */
  async function create(
    context: CallContext,
    documentId: string,
    { boardId, syncedMedia }: DrawingServerSyncState,
    { changes, plan, known }: { changes: OutgoingChanges; plan: Awaited<ReturnType<typeof planMedia>>; known: object },
  ): Promise<PushReply> {
    const { scoped } = context;
    const { manifest, manifestHash, pages, entries } = changes;
    if (!boardId) return outcome.unlink(scoped, documentId, 'markup_server_board_not_owned');
    await noteAttempt(scoped, documentId, changes);
    const answer = await calls.rpc(context, 'rpc_markup_document_create', {
      p_document_id: documentId,
      p_board_id: boardId,
      p_holder_session_id: parts.sessionId,
      p_manifest: toStorableContent(serverManifest(manifest)).content,
      p_pages: pages.map(({ pageId, body }) => ({ pageId, body })),
    });
    if (answer.success !== true) {
      const error = serverError(answer);
      if (error === 'markup_document_exists' && answer.sameBoard === true)
        return adoptExisting(context, documentId, syncedMedia);
      if (CREATE_REFUSALS.includes(error)) return outcome.unlink(scoped, documentId, error);
      throw codedError(error);
    }

    const granted = recordOf(answer.lease);
    const token = granted.granted === false ? null : leaseTokenOf(granted);
    if (token) lease.keepToken(scoped, documentId, token);
    const created = {
      ...known,
      serverRevision: revisionOf(answer) || 1,
      pages: Object.fromEntries(Object.entries(entries).map(([id, page]) => [id, { ...page, revision: 1 }])),
      manifestHash,
      unanswered: undefined,
      // A copy starts with the `syncedMedia` of its original. Without this, the next push would not send its images if the
      // connection fails now.
      ...(plan.ids.length > 0 && { mediaIssue: 'markup_media_upload_failed' }),
    };
    await states.updateLinked(scoped.repository.rootDir, documentId, () => ({ ...created, dirty: true }));
    if (plan.ids.length > 0 && !token) throw codedError(EDIT_LEASE_LOST);
    const mediaState = plan.ids.length > 0 && token ? await media.syncMedia(context, documentId, token, plan) : {};
    await outcome.finish(scoped, documentId, changes, { syncedMedia: [], ...mediaState });
    return { ok: true, revision: created.serverRevision, created: true };
  }

  /**
   * Handles a document that already exists on the server: the answer to an earlier create was lost, or the document was
   * restored from the trash.
   */
  async function adoptExisting(
    context: CallContext,
    documentId: string,
    originalMedia: readonly string[] | null,
  ): Promise<PushReply> {
    const { rootDir } = context.scoped.repository;
    await states.updateLinked(rootDir, documentId, () => ({
      serverRevision: 0,
      pages: {},
      manifestHash: null,
      syncedMedia: null,
    }));
    // The server has no images of a new copy yet. Those that aren't on this computer are only known from the original.
    if (originalMedia?.length && (await pull.recognizeOwnSave(context, documentId))) {
      await states.updateLinked(rootDir, documentId, ({ syncedMedia }) => ({
        syncedMedia: [...new Set([...(syncedMedia ?? []), ...originalMedia])].sort(),
        mediaIssue: 'markup_media_upload_failed',
      }));
      return push(context.scoped, documentId);
    }
    return serverMovedOn(context, documentId, 0);
  }

  /** Records the save, so that it can be recognized on the server later if its answer is lost. */
  async function noteAttempt(
    scoped: ScopedDrawingRepository,
    documentId: string,
    { contentHash }: OutgoingChanges,
  ): Promise<void> {
    await states.updateLinked(scoped.repository.rootDir, documentId, ({ unanswered = [] }) => ({
      unanswered: [...unanswered.filter((hash) => hash !== contentHash), contentHash].slice(-MAX_UNANSWERED),
    }));
  }

  async function serverMovedOn(context: CallContext, documentId: string, revision: number | null): Promise<PushReply> {
    if (await pull.recognizeOwnSave(context, documentId)) return push(context.scoped, documentId);
    if (!lease.isWanted(documentId)) return pull.syncFromServer(context, documentId, { reload: true });
    // Don't change the local files of an open document. Its window opens it again, and the edits become a conflict
    // copy.
    lease.markStale(documentId, revision, { state: 'syncing' });
    return { ok: false, error: 'markup_server_reload_required' };
  }

  return push;
}

/** Returns the pages with the revisions that the server has assigned to them. */
function confirmedPages(
  entries: Readonly<Record<string, SyncedPage>>,
  answer: LooseRecord,
): Record<string, SyncedPage> {
  const confirmed = { ...entries };
  for (const { pageId, deleted, ...row } of listOf(answer.pages).map(recordOf)) {
    const entry = typeof pageId === 'string' ? entries[pageId] : undefined;
    const revision = revisionOf(row);
    if (!entry || revision === null) continue;
    confirmed[String(pageId)] = deleted === true ? { revision, deleted } : { ...entry, revision };
  }
  return confirmed;
}
