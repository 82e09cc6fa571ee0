/**
 * Prepares a document for opening: updates it to the server's newest version, or downloads it if it exists only on the
 * server.
 */
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { assertDrawingDocumentId } from '../../../../shared/drawing/drawingIds.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { OpenRequest, ScopedDrawingRepository } from '../syncContract.ts';
import { type EditLease, isServerAhead } from './editLease.ts';
import type { DocumentFill } from './fillDocument.ts';
import { holderCard, revisionOf } from './leaseCalls.ts';
import { isMissing } from './missingDocuments.ts';
import type { Pull } from './pull.ts';
import { serverError } from './serverCalls.ts';
import { ACCOUNT_CHANGED, DOCUMENT_NOT_FOUND, errorCode, isTransient, SERVER_TIMEOUT } from './syncCodes.ts';
import { isEligible, type SyncParts } from './syncParts.ts';
import { isPending, isSynced } from './syncState.ts';

const MEDIA_WAIT_MS = 5_000;
/**
 * After a timeout, the server is not asked again for this long. Otherwise every page change would wait as long again.
 */
const SILENCE_MS = 30_000;

export interface OpenParts {
  parts: SyncParts;
  lease: EditLease;
  pull: Pull;
  fill: DocumentFill;
}

export interface OpenReply {
  ok: true;
  /** True if the document has no server copy. */
  skipped?: true;
  /** True if server content was written to local files. */
  pulled?: true;
  /** True if the server did not answer, so that the local copy is opened unchanged. */
  offline?: true;
}

export function createDocumentOpening({ parts, lease, pull, fill }: OpenParts) {
  const { calls, states, statuses } = parts;
  let silentUntil = 0;

  /** Throws only if there is no local copy. */
  async function prepareOpen(
    scoped: ScopedDrawingRepository,
    documentId: string,
    request: OpenRequest,
  ): Promise<OpenReply> {
    if (!isEligible(scoped)) return { ok: true, skipped: true };
    const id = assertDrawingDocumentId(documentId);
    const { pageId } = request;
    const isLocal = () => scoped.repository.hasLocalCopy(id);
    if (await isLocal()) {
      const state = await readState(scoped, id).catch(() => undefined);
      // The sync state can't be read at the moment, but the document can still be opened.
      if (state === undefined) return { ok: true, offline: true };
      if (!isSynced(state) && !isMissing(state)) return { ok: true, skipped: true };
      // Don't wait in the queue: a push that is sending images would delay every page change.
      if (isShownVersionCurrent(id, request) && !(pageId && isPending(state?.pages[pageId]))) {
        await completeShown(scoped, id, pageId);
        return { ok: true };
      }
    }
    const reply = await parts.queued(scoped, id, async () =>
      (await isLocal()) ? refresh(scoped, id, request) : fetchFirst(scoped, id, pageId),
    );
    if (lease.isWanted(id) && !lease.holdsToken(id)) void lease.tryHold(id);
    return reply;
  }

  /**
   * Returns whether the local version must be opened without asking the server. A thumbnail must not pull a newer version
   * below an editor: the editor would overwrite it with its next save, because it still shows the old one.
   */
  function isShownVersionCurrent(documentId: string, { isEditor }: OpenRequest): boolean {
    return lease.isEditorInCharge(documentId) || (lease.isWanted(documentId) && !isEditor);
  }

  async function fetchFirst(
    scoped: ScopedDrawingRepository,
    documentId: string,
    pageId: string | null,
  ): Promise<OpenReply> {
    await pull.firstPull(await calls.contextFor(scoped), documentId, pageId);
    lease.clearStale(documentId);
    await fetchMediaOf(scoped, documentId, pageId);
    return { ok: true, pulled: true };
  }

  async function refresh(
    scoped: ScopedDrawingRepository,
    documentId: string,
    request: OpenRequest,
  ): Promise<OpenReply> {
    const { pageId, isEditor } = request;
    const isHere = async () => !pageId || !isPending((await readState(scoped, documentId))?.pages[pageId]);
    // If the document is stale, the server has answered since, and the window was asked to load the newer version.
    const isSilent = performance.now() < silentUntil && !lease.isStale(documentId);
    if (isSilent && (await isHere())) return { ok: true, offline: true };
    try {
      const isCurrent = lease.isUpToDate(documentId) || isShownVersionCurrent(documentId, request);
      const found = isCurrent ? 'current' : await catchUp(scoped, documentId, { isEditor });
      if (found === 'gone') return { ok: true, skipped: true };
      const state = await readState(scoped, documentId);
      if (pageId && isPending(state?.pages[pageId])) {
        await fill.fillPages(scoped, documentId, { only: pageId, isEditor });
      }
      await completeShown(scoped, documentId, pageId);
      return { ok: true, ...(found === 'pulled' && { pulled: true }) };
    } catch (failure) {
      const code = errorCode(failure);
      if (code === SERVER_TIMEOUT) silentUntil = performance.now() + SILENCE_MS;
      if (code !== ACCOUNT_CHANGED) {
        statuses.set(documentId, { state: isTransient(code) ? 'offline' : 'error', error: code });
      }
      return { ok: true, offline: true };
    }
  }

  async function catchUp(
    scoped: ScopedDrawingRepository,
    documentId: string,
    { isEditor }: Pick<OpenRequest, 'isEditor'>,
  ): Promise<'current' | 'pulled' | 'gone'> {
    await lease.missing.relink(scoped, documentId);
    const state = await readState(scoped, documentId);
    if (!isSynced(state)) return 'gone';
    const { context, answer } = await readStatus(scoped, documentId);
    if (answer.success !== true) {
      const error = serverError(answer);
      if (error !== DOCUMENT_NOT_FOUND) throw codedError(error);
      await lease.unlinkMissing(scoped, documentId);
      return 'gone';
    }
    const isBehind = isServerAhead(revisionOf(answer), state) || lease.isStale(documentId);
    if (isBehind) await pull.syncFromServer(context, documentId, { reload: !isEditor });
    lease.clearStale(documentId);
    if (!lease.holdsToken(documentId)) {
      if (answer.locked === true) statuses.set(documentId, { state: 'locked', holder: holderCard(answer) });
      // The other user has finished meanwhile.
      else if (statuses.isShown(documentId, 'locked')) statuses.setSynced(documentId, state);
    }
    return isBehind ? 'pulled' : 'current';
  }

  async function readStatus(scoped: ScopedDrawingRepository, documentId: string) {
    try {
      const context = await calls.contextFor(scoped);
      return { context, answer: await lease.server.status(context, documentId) };
    } catch (failure) {
      lease.askAgainLater(documentId);
      throw failure;
    }
  }

  async function completeShown(scoped: ScopedDrawingRepository, documentId: string, page: string | null) {
    await fetchMediaOf(scoped, documentId, page);
    fill.fillLater(scoped, documentId);
  }

  /** Missing or slow images do not delay the opening: they follow in the background. */
  async function fetchMediaOf(scoped: ScopedDrawingRepository, documentId: string, page: string | null): Promise<void> {
    const deadline = { ms: MEDIA_WAIT_MS, code: SERVER_TIMEOUT };
    await withDeadline(() => fill.fillMedia(scoped, documentId, { page }), deadline).catch(() => {});
  }

  function readState({ repository }: ScopedDrawingRepository, documentId: string) {
    return states.read(repository.rootDir, documentId);
  }

  return prepareOpen;
}
