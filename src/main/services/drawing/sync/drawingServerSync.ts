/**
 * Synchronizes drawing documents with the server. A save is always completed on this computer first and then sent to
 * the server. README.md describes how the modules work together.
 */
import { randomUUID } from 'node:crypto';
import { assertDrawingDocumentId, isDrawingDocumentId } from '../../../../shared/drawing/drawingIds.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { forEachIndependently } from '../../../utils/independentItems.ts';
import type {
  DrawingServerSync,
  DrawingServerSyncOptions,
  ScopedDrawingRepository,
  SyncReply,
} from '../syncContract.ts';
import { syncedStatus } from './documentStatuses.ts';
import { createEditLease } from './editLease.ts';
import { createDocumentFill } from './fillDocument.ts';
import { createDrawingMedia } from './media/drawingMedia.ts';
import { type MediaTransfers, mediaTransfers } from './media/mediaTransfers.ts';
import { isMissing } from './missingDocuments.ts';
import { createDocumentOpening } from './openDocument.ts';
import { createPull } from './pull.ts';
import { createPush, type PushReply } from './push.ts';
import { canRetryMediaUpload, createPushOutcome, hasUnsentWork } from './pushOutcome.ts';
import { createPushSchedule } from './pushSchedule.ts';
import { type ServerCallOptions, serverError } from './serverCalls.ts';
import { createServerLists } from './serverLists.ts';
import { DOCUMENT_NOT_FOUND, errorCode, SCOPE_UNSUPPORTED } from './syncCodes.ts';
import { boardOf, createSyncParts, isEligible } from './syncParts.ts';
import { freshState, isSynced } from './syncState.ts';
import { createTrashAndCopies } from './trashAndCopies.ts';
import { createTrashOutbox } from './trashOutbox.ts';

export type ServerSyncOptions = DrawingServerSyncOptions &
  ServerCallOptions &
  Partial<MediaTransfers> & { sessionId?: string };

/**
 * The modules need each other in a circle: the lease calls into the push outcome and the pull,
 * while both of those are built around the lease. The order of the constants below therefore
 * matters. A module may receive an earlier one directly, but must wrap a later one in a function
 * that runs only after this factory has finished.
 */
export function createDrawingServerSync({
  sessionId = randomUUID(),
  ...options
}: ServerSyncOptions): DrawingServerSync {
  // `sessionId` was taken out of `options` to give it a default, so it has to be passed on
  // explicitly. The returned object exposes the same id.
  const parts = createSyncParts({ ...options, sessionId });
  const { states, statuses } = parts;
  // `pushNow` is a hoisted function declaration, so it can be handed over before `push` and
  // `pushes` exist. It reads them only when it runs.
  const schedule = createPushSchedule(pushNow);
  const lease = createEditLease({
    parts,
    schedule,
    push: pushNow,
    // `outcome`, `pull` and `scheduling` are declared further down. The arrow functions delay
    // reading them; passing `outcome.unlink` directly would throw a ReferenceError here.
    unlink: (scoped, documentId, code) => outcome.unlink(scoped, documentId, code),
    recognizeOwnSave: (context, documentId) => pull.recognizeOwnSave(context, documentId),
    waitForScheduling: () => Promise.allSettled(scheduling),
  });
  const outcome = createPushOutcome({ parts, schedule, lease });
  // Spread order decides who wins: transfers given in `options` replace the defaults from
  // `mediaTransfers`, while `parts` and `lease` come last and cannot be replaced by an option.
  const media = createDrawingMedia({ ...mediaTransfers, ...options, parts, lease: lease.server });
  const pull = createPull({
    parts,
    schedule,
    fillLater: (scoped, documentId) => fill.fillLater(scoped, documentId, { hasNews: true }),
  });
  const fill = createDocumentFill({ parts, lease, media, pull });
  const prepareOpen = createDocumentOpening({ parts, lease, pull, fill });
  const push = createPush({ parts, lease, media, pull, fill, outcome });
  const outbox = createTrashOutbox({ parts, server: lease.server });
  const lists = createServerLists({ parts, outbox, pushUnsynced, checkDeleted });

  // Pushes that are queued or running. `flush` waits for them, because a push that has left the
  // schedule can no longer be found there.
  const pushes = new Set<Promise<PushReply>>();
  /** Local saves whose push is not in the schedule yet. */
  const scheduling = new Set<Promise<void>>();

  // All pushes started in this file, by the schedule or directly, come through here. Each goes
  // through `parts.queued` for its document and stays in `pushes` until it settles, whether it
  // succeeds or fails.
  async function pushNow(scoped: ScopedDrawingRepository, documentId: string): Promise<PushReply> {
    if (!isEligible(scoped)) return { ok: false, error: SCOPE_UNSUPPORTED };
    const reply = parts.queued(scoped, documentId, () => push(scoped, documentId));
    pushes.add(reply);
    return reply.finally(() => pushes.delete(reply));
  }

  /** Sends edits and images of closed documents that could not be sent before. With `force`, doesn't wait for retries. */
  async function pushUnsynced(
    scoped: ScopedDrawingRepository,
    localIds: ReadonlySet<string>,
    { force = false } = {},
  ): Promise<void> {
    await forEachIndependently(localIds, '[drawing] unsynced edits deferred:', async (id) => {
      // Documents known to the lease are skipped even with `force`. `force` only overrides the
      // waiting and held-back checks, so a closed document with a pending retry is skipped
      // normally but sent by `sendUnsent`.
      if (lease.isKnown(id) || (!force && (schedule.isWaiting(id) || schedule.isHeldBack(id)))) return;
      const { rootDir } = scoped.repository;
      const known = await states.read(rootDir, id);
      // Somebody may have restored the document.
      const isRelinked = known && hasUnsentWork(known) && (await lease.missing.relink(scoped, id));
      // Relinking changes the stored state, so `known` is outdated afterwards. Testing
      // `known.linked` below would skip the document that was just relinked.
      const state = isRelinked ? await states.read(rootDir, id) : known;
      if (state?.linked && (state.dirty || canRetryMediaUpload(state))) {
        schedule.schedule(scoped, id, { delayMs: 0, force });
      }
    });
  }

  /** Unlinks a document that somebody has deleted. Documents that are open or have edits find that out themselves. */
  async function checkDeleted(scoped: ScopedDrawingRepository, documentId: string): Promise<void> {
    const state = await states.read(scoped.repository.rootDir, documentId);
    if (!isSynced(state) || state.dirty || lease.isWanted(documentId)) return;
    await parts.queued(scoped, documentId, async () => {
      const answer = await lease.server.status(await parts.calls.contextFor(scoped), documentId);
      // Only the explicit "not found" answer counts as a deletion. Any other failed answer leaves
      // the link alone, so a server problem cannot detach a document that still exists.
      const isDeleted = answer.success !== true && serverError(answer) === DOCUMENT_NOT_FOUND;
      if (isDeleted) await lease.unlinkMissing(scoped, documentId);
    });
  }

  // Records that the document has an edit to send, and resolves to the resulting state. A linked,
  // clean state becomes dirty. A state with `unchangedSinceDeletion` only loses that flag and
  // isn't marked dirty. A missing, unlinked or already dirty state is returned as it is, so
  // repeated calls are harmless.
  function markDirty({ repository }: ScopedDrawingRepository, documentId: string) {
    return states.update(repository.rootDir, documentId, (state) => {
      if (state?.unchangedSinceDeletion) return { ...state, unchangedSinceDeletion: false };
      return state?.linked && !state.dirty ? { ...state, dirty: true } : state;
    });
  }

  async function scheduleSaved(scoped: ScopedDrawingRepository, documentId: string): Promise<void> {
    if (!isEligible(scoped)) return;
    // Mark it again: the first attempt may have failed, which doesn't prevent the save. If the file is still locked,
    // push anyway. The push retries until it can read the file, and nothing else would remember this edit.
    const state = await markDirty(scoped, documentId).catch(() => 'unreadable' as const);
    // A state that was read but isn't linked belongs to a document that stays local, so nothing is
    // scheduled. The 'unreadable' marker passes this check on purpose.
    if (state !== 'unreadable' && !state?.linked) return;
    // These three statuses tell the user more than "pending" does, so a new save must not replace
    // them.
    if (!statuses.isShown(documentId, 'offline', 'locked', 'readonly')) statuses.set(documentId, { state: 'pending' });
    // The first edit in a window also takes the lease, which must not wait for further edits.
    const isFirst = lease.isWanted(documentId) && !lease.holdsToken(documentId);
    // For the first edit the delay is 0. Later saves pass no delay and get the schedule's own
    // default.
    schedule.schedule(scoped, documentId, isFirst ? { delayMs: 0 } : {});
  }

  async function linkDocument(scoped: ScopedDrawingRepository, documentId: string): Promise<PushReply> {
    if (!isEligible(scoped)) return { ok: false, error: SCOPE_UNSUPPORTED };
    const id = assertDrawingDocumentId(documentId);
    const { rootDir } = scoped.repository;
    const state = await states.read(rootDir, id);
    // `state` was read before the restore and still describes the missing document. That is why
    // the steps below test `isRestored` as well as `state?.linked`: a restored document must not
    // go through `linkLocal`.
    const isRestored = isMissing(state) && (await lease.missing.restore(scoped, id));
    if (isRestored) await prepareOpen(scoped, id, { pageId: null, isEditor: false });
    if (!isRestored && !state?.linked) {
      const refusal = await linkLocal(scoped, id);
      if (refusal) return { ok: false, error: refusal };
    }
    // The user may have freed space in the storage of the team, so don't wait before sending refused images again.
    if (state?.refusedMedia) await states.updateLinked(rootDir, id, () => ({ refusedMedia: null }));
    // The user asked for this push, so an earlier retry must not delay it.
    schedule.forgetRetry(id);
    const reply = await pushNow(scoped, id);
    // The document is linked, and its window is already opening the server's newer version.
    if (isRestored && lease.isStaleForEditor(id)) return { ok: true };
    // Taking the lease is not awaited, so the caller gets the push reply without waiting for it.
    if (reply.ok && lease.isWanted(id)) void lease.tryHold(id);
    return reply;
  }

  /** Returns the reason if the document cannot have a server copy. */
  async function linkLocal(scoped: ScopedDrawingRepository, documentId: string): Promise<string | null> {
    // A failed read becomes an error code string, which keeps it apart from a document without a
    // manifest. The string is returned as the refusal.
    const manifest = await parts
      .locked(scoped, documentId, async ({ storage }) => (await storage.readDocumentState(documentId)).manifest)
      .catch(errorCode);
    if (typeof manifest === 'string') return manifest;
    if (!manifest) return 'drawing_document_not_found';
    if (manifest.unsaved) return 'drawing_document_unsaved';
    const boardId = boardOf(scoped, manifest.boardId);
    if (!boardId) return 'markup_server_board_not_owned';
    // The state is checked again inside the update. If the document has been linked in the
    // meantime, its state is kept; an unlinked state is replaced completely, not merged.
    await states.update(scoped.repository.rootDir, documentId, (state) =>
      state?.linked ? state : freshState(documentId, boardId),
    );
    return null;
  }

  return {
    sessionId,

    async noteLocalWrite(scoped, documentId) {
      // The write is counted for every scope, before the eligibility check. Only eligible scopes
      // are marked dirty.
      parts.countWrite(documentId);
      if (isEligible(scoped)) await markDirty(scoped, documentId);
    },

    afterLocalSave(scoped, documentId) {
      // The callback may refer to `scheduled` because `finally` runs it asynchronously, after the
      // constant has been assigned. Until then the entry in `scheduling` lets `flush` and the
      // lease wait for this save.
      const scheduled: Promise<void> = scheduleSaved(scoped, documentId).finally(() => scheduling.delete(scheduled));
      scheduling.add(scheduled);
      return scheduled;
    },

    async afterLocalCreate(scoped, documentId, manifestBoardId, sourceId) {
      const boardId = boardOf(scoped, manifestBoardId);
      if (!isEligible(scoped) || !boardId) return;
      const { rootDir } = scoped.repository;
      // A copy starts with the synced media of its source. Without a source, or if the source has
      // no state, this is null.
      const syncedMedia = (sourceId && (await states.read(rootDir, sourceId))?.syncedMedia) || null;
      const fresh = { ...freshState(documentId, boardId), syncedMedia };
      // An existing state wins over the fresh one, so calling this again for the same document
      // doesn't reset its progress.
      const state = await states.update(rootDir, documentId, (known) => known ?? fresh);
      if (state?.linked) schedule.schedule(scoped, documentId);
    },

    prepareOpen,
    fetchAllPages: async (scoped, documentId) => isEligible(scoped) && fill.fillAllPages(scoped, documentId),
    restoreDamagedPages: async (scoped, documentId) =>
      isEligible(scoped) && fill.restoreDamagedPages(scoped, documentId),
    fetchMissingMedia: async (scoped, documentId) => isEligible(scoped) && fill.fillLater(scoped, documentId),
    serverOnlyDocuments: lists.serverOnlyDocuments,
    withServerChanges: lists.withServerChanges,
    hasServerLists: lists.hasServerLists,
    forgetServerLists: lists.forget,
    ...createTrashAndCopies({ parts, lease, schedule, outbox, lists, pushNow, linkDocument }),
    linkDocument: linkDocument as (scoped: ScopedDrawingRepository, documentId: string) => Promise<SyncReply>,

    async serverStatus(scoped, documentId) {
      const id = assertDrawingDocumentId(documentId);
      if (!isEligible(scoped)) return { documentId: id, state: 'unsupported' };
      const state = await states.read(scoped.repository.rootDir, id);
      if (!state?.linked) {
        return { documentId: id, state: 'local', ...(state?.refusedError && { error: state.refusedError }) };
      }
      const shown = statuses.get(id);
      if (shown) {
        // `reload` is removed from the status before it is returned to the caller.
        const { reload, ...status } = shown;
        return status;
      }
      // The state is spread last and therefore wins over a `state` in the conflict details. With
      // no status in memory, a dirty document is reported as pending, and a clean one by its
      // stored state.
      return {
        documentId: id,
        ...statuses.conflictOf(id),
        ...(state.dirty ? { state: 'pending' as const } : syncedStatus(state)),
      };
    },

    async unsentDocuments(rootDir) {
      const unsent: { id: string; boardId: ProjectId }[] = [];
      // A root directory that doesn't exist yet gives an empty list instead of an error. Entries
      // whose names are not document ids are filtered out below.
      const ids = (await parts.files.exists(rootDir)) ? await parts.files.readDir(rootDir) : [];
      await forEachIndependently(ids.filter(isDrawingDocumentId), '[drawing] sync state not readable:', async (id) => {
        const state = await states.read(rootDir, id);
        if (state?.boardId && hasUnsentWork(state)) unsent.push({ id, boardId: state.boardId });
      });
      return unsent;
    },

    boardOfDeletions: outbox.boardIn,

    // The result is about deletions only: true means that none are left in the outbox. Edits are
    // handed to the schedule, and this method doesn't wait for their pushes; `flush` does.
    async sendUnsent(scoped, documentIds) {
      if (!isEligible(scoped)) return true;
      await pushUnsynced(scoped, documentIds, { force: true });
      if ((await outbox.ids(scoped)).length === 0) return true;
      // Cached lists may still contain the deleted documents.
      lists.forget(scoped);
      // A failed flush is ignored here because the outbox is read again below. If one of two
      // deletions were still in it, the result would be false.
      await outbox.flush(scoped).catch(() => {});
      return (await outbox.ids(scoped)).length === 0;
    },

    holdLease: lease.holdLease,
    dropLease: lease.dropLease,
    // The order matters. Saves still being scheduled must reach the schedule before it is flushed,
    // and flushing it can add to `pushes`, which is therefore awaited last.
    async flush() {
      await Promise.allSettled(scheduling);
      await schedule.flush();
      // The schedule no longer contains a document that was closed a moment ago.
      await Promise.all(pushes);
    },
  };
}
