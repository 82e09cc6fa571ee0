/** Deletes, restores and copies documents on the server, after sending local changes. */
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { assertDrawingDocumentId } from '../../../../shared/drawing/drawingIds.ts';
import { cleanTextOrNull } from '../../../../shared/drawing/drawingValues.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_SLIDES_TITLE_LENGTH } from '../../../../shared/limits.ts';
import { createRequestKeys } from '../../../utils/requestKeys.ts';
import type { ScopedDrawingRepository, SyncReply } from '../syncContract.ts';
import type { EditLease } from './editLease.ts';
import type { LeaseAnswer } from './leaseCalls.ts';
import { isMissing } from './missingDocuments.ts';
import type { PushReply } from './push.ts';
import { canRetryMediaUpload, hasUnsyncedMedia } from './pushOutcome.ts';
import type { PushSchedule } from './pushSchedule.ts';
import { serverError } from './serverCalls.ts';
import type { ServerLists } from './serverLists.ts';
import { SCOPE_UNSUPPORTED, SERVER_TIMEOUT } from './syncCodes.ts';
import { isEligible, type SyncParts } from './syncParts.ts';
import { type DrawingServerSyncState, isSynced } from './syncState.ts';
import type { TrashOutbox } from './trashOutbox.ts';

const LEASE_WAIT_MS = 5_000;

export interface TrashParts {
  parts: SyncParts;
  lease: EditLease;
  schedule: PushSchedule;
  outbox: TrashOutbox;
  lists: ServerLists;
  pushNow: (scoped: ScopedDrawingRepository, documentId: string) => Promise<PushReply>;
  linkDocument: (scoped: ScopedDrawingRepository, documentId: string) => Promise<PushReply>;
}

export function createTrashAndCopies({ parts, lease, schedule, outbox, lists, pushNow, linkDocument }: TrashParts) {
  const { calls, states, statuses } = parts;
  const withRequestKey = createRequestKeys();
  /** The server's revisions of documents that are about to be deleted. */
  const deletedRevisions = new Map<string, number>();

  function hasUnsentEdits(documentId: string, state: DrawingServerSyncState): boolean {
    return !isSynced(state) || state.dirty || schedule.isWaiting(documentId);
  }

  async function isServerOnly({ repository }: ScopedDrawingRepository, documentId: string): Promise<boolean> {
    return !(await states.read(repository.rootDir, documentId)) && !(await repository.hasLocalCopy(documentId));
  }

  /** Returns null if there is no server copy, or if the server does not answer. */
  async function askForLease(scoped: ScopedDrawingRepository, documentId: string): Promise<LeaseAnswer | null> {
    const state = await states.read(scoped.repository.rootDir, documentId);
    if (state && !isSynced(state)) return null;
    // After a push of this computer has ended, because it uses the lease, too.
    return parts.queued(scoped, documentId, async () => {
      const answer = await lease.leaseToken(await calls.contextFor(scoped), documentId);
      await lease.giveBack(documentId);
      return answer;
    });
  }

  return {
    async assertNotEdited(scoped: ScopedDrawingRepository, documentId: string): Promise<void> {
      if (!isEligible(scoped)) return;
      const deadline = { ms: LEASE_WAIT_MS, code: SERVER_TIMEOUT };
      // Without an answer, the deletion is sent later, unless somebody has edited the document by then.
      const answer = await withDeadline(() => askForLease(scoped, documentId), deadline).catch(() => null);
      if (answer?.kind === 'locked') throw codedError('markup_edit_locked');
      if (answer?.kind === 'granted' && answer.revision !== null) deletedRevisions.set(documentId, answer.revision);
    },

    async prepareTrash(scoped: ScopedDrawingRepository, documentId: string): Promise<void> {
      if (!isEligible(scoped)) return;
      const state = await states.read(scoped.repository.rootDir, documentId);
      if (!state?.linked || !(hasUnsentEdits(documentId, state) || hasUnsyncedMedia(state))) return;
      schedule.cancel(documentId);
      await pushNow(scoped, documentId);
    },

    /** Runs while the coordinator has locked the document, so it must never push. */
    async beforeLocalDelete(
      scoped: ScopedDrawingRepository,
      documentId: string,
      { onlyIfRestorable }: { onlyIfRestorable: boolean },
    ): Promise<boolean> {
      if (!isEligible(scoped)) return false;
      const state = await states.read(scoped.repository.rootDir, documentId);
      const serverOnly = await isServerOnly(scoped, documentId);
      // The answer to its creation may have been lost.
      const mayBeOnServer = Boolean(state?.unanswered) || isSynced(state);
      const isWhole = isSynced(state) && !hasUnsentEdits(documentId, state) && !hasUnsyncedMedia(state);
      if (onlyIfRestorable && !serverOnly && !isWhole) return false;
      lease.abandonLease(documentId);
      statuses.forget(documentId);
      schedule.forgetRetry(documentId);
      if (!serverOnly && !mayBeOnServer) return false;
      const known = [state?.serverRevision, deletedRevisions.get(documentId)].filter((revision) => revision != null);
      deletedRevisions.delete(documentId);
      // After a lost answer, the newest revision may come from this computer.
      const revision = state?.unanswered || known.length === 0 ? null : Math.max(...known);
      await outbox.add(scoped, { id: documentId, revision });
      return true;
    },

    withdrawLocalDelete: (scoped: ScopedDrawingRepository, documentId: string) => outbox.withdraw(scoped, documentId),

    async afterLocalDelete(scoped: ScopedDrawingRepository): Promise<void> {
      if (!isEligible(scoped)) return;
      lists.forget(scoped);
      await outbox.flush(scoped);
    },

    /** The restored document has no local copy. Lists show it, and opening it downloads it. */
    async restoreFromTrash(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply> {
      const id = assertDrawingDocumentId(documentId);
      if (!isEligible(scoped)) return { ok: false, error: SCOPE_UNSUPPORTED };
      return outbox.afterFlush(scoped, async () => {
        lists.forget(scoped);
        if ((await outbox.ids(scoped)).includes(id)) {
          // The server never received the deletion.
          await outbox.withdraw(scoped, id);
          return { ok: true };
        }
        const item = { p_kind: 'slides', p_item_id: id };
        const answer = await calls.rpc(await calls.contextFor(scoped), 'rpc_board_item_restore', item);
        lists.forget(scoped);
        return answer.success === true
          ? { ok: true }
          : { ok: false, error: serverError(answer, 'item_restore_failed') };
      });
    },

    sendChanges,

    async copyDocument(
      scoped: ScopedDrawingRepository,
      documentId: string,
      { targetBoardId, title }: { targetBoardId: unknown; title: unknown },
    ): Promise<SyncReply<{ item: unknown }>> {
      const sent = await sendChanges(scoped, documentId);
      if (!sent.ok) return sent;
      // With an invalid title, no computer could open the copy.
      const copyTitle = cleanTextOrNull(title, MAX_SLIDES_TITLE_LENGTH);
      const copy = { p_kind: 'slides', p_item_id: documentId, p_target_board_id: targetBoardId, p_title: copyTitle };
      const context = await calls.contextFor(scoped);
      const item = await withRequestKey({ ...copy, userId: context.userId }, (p_key) =>
        calls.rpc(context, 'rpc_board_item_copy', { ...copy, p_key }),
      ).finally(() => lists.forget(scoped));
      return item.success === true ? { ok: true, item } : { ok: false, error: serverError(item, 'item_copy_failed') };
    },
  };

  /** The server copies its own version, so local changes are sent first. */
  async function sendChanges(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply> {
    const id = assertDrawingDocumentId(documentId);
    if (!isEligible(scoped)) return { ok: false, error: SCOPE_UNSUPPORTED };
    const sent = (await isServerOnly(scoped, id)) ? { ok: true as const } : await sendEdits(scoped, id);
    return sent.ok ? { ok: true } : { ok: false, error: sent.error || 'item_copy_unsent' };
  }

  async function sendEdits(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply> {
    const readState = () => states.read(scoped.repository.rootDir, documentId);
    const state = await readState();
    // Somebody has deleted the document. Sending it would take it out of the trash for everyone, so the server copies the
    // version that it has.
    if (isMissing(state)) return { ok: true };
    if (!state?.linked || hasUnsentEdits(documentId, state) || canRetryMediaUpload(state)) {
      schedule.cancel(documentId);
      const sent = await (state?.linked ? pushNow : linkDocument)(scoped, documentId);
      if (!sent.ok) return isMissing(await readState()) ? { ok: true } : sent;
    }
    return canRetryMediaUpload(await readState()) ? { ok: false } : { ok: true };
  }
}
