/** Updates the local copy of a document to the server's version. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ScopedDrawingRepository } from '../syncContract.ts';
import { isSameContent, localChanges } from './localChanges.ts';
import type { LocalContent } from './localContent.ts';
import type { PushSchedule } from './pushSchedule.ts';
import { createLocalReplacement, type Replaced } from './replaceLocal.ts';
import type { CallContext } from './serverCalls.ts';
import {
  createServerContentReader,
  hashOfServerContent,
  hasServerPageChanged,
  type ServerContent,
  syncedPagesOf,
} from './serverContent.ts';
import { errorCode } from './syncCodes.ts';
import type { SyncParts } from './syncParts.ts';
import { type DrawingServerSyncState, syncedHash } from './syncState.ts';

/** If local saves happen during a pull, it starts again, but only this many times. */
const LOCAL_CHANGED_ATTEMPTS = 3;

export interface PullParts {
  parts: SyncParts;
  schedule: PushSchedule;
  /** Downloads in the background what a pull leaves out. */
  fillLater: (scoped: ScopedDrawingRepository, documentId: string) => void;
}

/** `reload` asks windows that show the document to open it again. */
export interface PullOptions {
  reload: boolean;
}

export interface PullReply {
  ok: true;
  pulled: true;
  conflictCopyId?: string;
}

export type Pull = ReturnType<typeof createPull>;

export function createPull({ parts, schedule, fillLater }: PullParts) {
  const { calls, states, statuses } = parts;
  const { readServerContent, readPages, nextBatch } = createServerContentReader(calls);
  const replaceLocalContent = createLocalReplacement(parts);

  /** Updates a document that exists on this computer. Runs in the document's server queue. */
  async function syncFromServer(context: CallContext, documentId: string, options: PullOptions): Promise<PullReply> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await pullOnce(context, documentId, options);
      } catch (failure) {
        const mayRepeat = errorCode(failure) === 'markup_server_local_changed' && attempt < LOCAL_CHANGED_ATTEMPTS;
        if (!mayRepeat) throw failure;
      }
    }
  }

  async function pullOnce(context: CallContext, documentId: string, options: PullOptions): Promise<PullReply> {
    const found = await compare(context, documentId);
    const adopted = await adoptServer(context, documentId, found);
    if (adopted) {
      schedule.forgetRetry(documentId);
      if (adopted.dirty) {
        statuses.set(documentId, { state: 'pending' });
        schedule.schedule(context.scoped, documentId);
      } else if (!statuses.isShown(documentId, 'locked')) statuses.setSynced(documentId, adopted);
      return { ok: true, pulled: true };
    }
    const { local, server, earlierCopy, hasUnsavedEdits } = found;
    const replaced = await replaceLocalContent(context, documentId, { local, server, hasUnsavedEdits, earlierCopy });
    return showReplaced(context, documentId, replaced, options);
  }

  /**
   * Downloads a document that exists only on the server: its manifest, its master page and the pages to show first. The
   * rest follows in the background.
   */
  async function firstPull(context: CallContext, documentId: string, pageId: string | null): Promise<PullReply> {
    const server = await readServerContent(context, documentId, ({ manifest }, id) => {
      // Lists show the first page, and omit documents without it.
      return id === 'master' || id === manifest.pages[0]?.id || id === pageId;
    });
    const replacement = { local: null, server, hasUnsavedEdits: false, earlierCopy: null };
    const replaced = await replaceLocalContent(context, documentId, replacement);
    return showReplaced(context, documentId, replaced, { reload: false });
  }

  async function showReplaced(
    { scoped }: CallContext,
    documentId: string,
    { copy, boardId }: Replaced,
    { reload }: PullOptions,
  ): Promise<PullReply> {
    schedule.forgetRetry(documentId);
    if (copy) {
      statuses.setConflict(documentId, copy, boardId);
      schedule.schedule(scoped, copy.id, { delayMs: 0, force: true });
    }
    const shown = statuses.get(documentId);
    const state =
      shown?.state === 'locked' ? { state: shown.state, holder: shown.holder } : { state: 'synced' as const };
    statuses.set(documentId, { ...state, ...(reload && { reload }) });
    fillLater(scoped, documentId);
    return { ok: true, pulled: true, ...(copy && { conflictCopyId: copy.id }) };
  }

  async function compare(context: CallContext, documentId: string) {
    const { repository } = context.scoped;
    const state = await states.read(repository.rootDir, documentId);
    if (!state?.linked) throw codedError('markup_server_not_linked');
    const local = await parts.locked(context.scoped, documentId, ({ storage }) =>
      parts.readLocalContent(storage, documentId),
    );
    const recorded = state.replacing?.copy;
    const earlierCopy = recorded && (await repository.hasLocalCopy(recorded.id)) ? recorded : null;
    const changes = localChanges(local, state, earlierCopy);
    const server = await readServerContent(
      context,
      documentId,
      (content, id) => hasServerPageChanged(state, content, id) || changes.pages.has(id),
    );
    return { state, local, server, earlierCopy, hasUnsavedEdits: changes.unsaved };
  }

  /**
   * If the server has the same content as this computer, or content that this computer has sent, this updates only the
   * sync state and no local file. Returns null if the server has different content.
   */
  async function adoptServer(
    context: CallContext,
    documentId: string,
    { state, local, server }: { state: DrawingServerSyncState; local: LocalContent; server: ServerContent },
  ): Promise<DrawingServerSyncState | null> {
    const isSame = isSameContent(local, server);
    const serverHash = hashOfServerContent(server, state);
    if (!isSame && !(serverHash && state.unanswered?.includes(serverHash))) return null;
    calls.assertContextCurrent(context);
    const hashOf = (id: string) =>
      local.missing.has(id) ? null : (server.pages.get(id)?.hash ?? syncedHash(state.pages[id]));
    return states.updateLinked(context.scoped.repository.rootDir, documentId, () => ({
      serverRevision: server.revision,
      pages: syncedPagesOf(server, hashOf),
      manifestHash: server.manifestHash,
      syncedMedia: [...server.mediaIds],
      dirty: !isSame || parts.writesOf(documentId) !== local.writes,
      unanswered: undefined,
      replacing: undefined,
    }));
  }

  /**
   * Checks whether the server is ahead because of our own save whose answer was lost. If so, the document continues
   * from that version, and later edits are no conflict.
   */
  async function recognizeOwnSave(context: CallContext, documentId: string): Promise<boolean> {
    const state = await states.read(context.scoped.repository.rootDir, documentId);
    if (!state?.unanswered) return false;
    return (await adoptServer(context, documentId, await compare(context, documentId))) !== null;
  }

  return { syncFromServer, firstPull, recognizeOwnSave, readPages, nextBatch };
}
