/**
 * The boards that are open in this window. A board stays open with its undo history until its tab is closed, even while
 * other pages are shown.
 */

import { createStore } from 'zustand/vanilla';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { createRetries } from '../../../shared/async/retries.ts';
import { resolveBoardAuthority, resolveTeamAssetAuthorityKind } from '../../../shared/board/access/boardAuthority.ts';
import { isCollaborationBodyMode, readBoardSharingMode } from '../../../shared/board/access/boardSharingMode.ts';
import type { RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { BoardHistory } from '../../../shared/board/editing/history.ts';
import { openBoardCanvasId, primaryBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { TeamAssetAuthorityKind } from '../../../shared/teamAssets/uploadV2Messages.ts';
import { countUnfinished } from '../../board/files/boardDocuments.ts';
import { captureAccountScope, type InvokeMain, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';
import type { BoardSessionIdentity, boardSessionFreeze, boardSessions } from '../../platform/closing/index.ts';
import { markStartup } from '../../platform/session/startupReport.ts';
import { canReleaseCollaborationHold, decideBoardShareBlocked } from '../access/boardShareGate.ts';
import { isFinal } from '../live/liveState.ts';
import type { LiveStorageOptions } from '../live/liveStorage.ts';
import { createUnsentEdits, type LivePlace, type UnsentEdits } from '../live/unsentEdits.ts';
import { fingerprintOf, unsyncedEditsOf } from '../saving/bodyFingerprints.ts';
import type { BodyKey } from '../saving/localBodies.ts';
import { beginCanvasRead } from '../state/canvasLists.ts';
import { findBoard } from '../state/projectsState.ts';
import { createBoardReading } from './boardReading.ts';
import {
  type BoardSession,
  type BoardStorage,
  closeStorage,
  createBoardSession,
  createRowStorage,
  createWorkSession,
} from './boardSession.ts';
import {
  canvasesOf,
  contentOf,
  planOpening,
  type ServerAnswer,
  scheduleEditsOf,
  unsyncedBodyOf,
  withoutScheduleEdits,
} from './opening.ts';
import { createRowSaving, type RowSavingOptions } from './rowSaving.ts';
import { createUnsyncedBoards } from './unsyncedBoards.ts';

export type OpenAnswer =
  | { ok: true; session: BoardSession }
  | { ok: false; reason: 'gone' | 'unreachable' | 'unreadable' | 'account-changed' };

export interface OpenBoardsOptions extends RowSavingOptions {
  registry: Pick<typeof boardSessions, 'open'>;
  freeze: Pick<typeof boardSessionFreeze, 'freezeExactBoardSession' | 'registerForcePreserve'>;
  /** A board was closed with unsynced edits. */
  onUnsynced: () => void;
  /** A board was closed before all of its dropped documents were uploaded. They continue when it is opened again. */
  onUnfinishedDocuments?: (board: { boardId: ProjectId; canvasId: BoardId; name: string }, count: number) => void;
  invoke?: InvokeMain;
  unsentOf?: (place: LivePlace) => UnsentEdits;
}

interface Held {
  session: BoardSession;
  /** The account that opened it. */
  userId: string | null;
  identity: BoardSessionIdentity;
  /** Why the account could edit the board of a team when it was opened. New images are uploaded with this right. */
  teamAuthority: TeamAssetAuthorityKind | null;
  unregister(): void;
}

/** Why a shared board could not be connected: access denied, or no response. */
type NoStorage = 'refused' | 'unreachable';

const MOVE_DELAYS_MS = [2_000, 5_000, 15_000, 60_000] as const;

export type OpenBoards = ReturnType<typeof createOpenBoards>;

export function createOpenBoards(options: OpenBoardsOptions) {
  const { projects, rows, localBodies, registry, freeze, invoke = invokeMain, unsentOf = createUnsentEdits } = options;
  const held = new Map<string, Held>();
  /** The closed boards, by board and canvas. Work that is still running can add its result until they are opened again. */
  const ended = new Map<string, WeakRef<BoardSession['board']>>();
  /** The undo steps of closed boards, by project and canvas. They are kept until the tab of the project is closed. */
  const histories = new Map<string, Map<string, BoardHistory>>();
  /** Opening and closing the same board must not overlap. */
  const queue = createKeyedQueue();
  /** Counts how often each open board moved between its row and a shared document, so that its page updates. */
  const moved = createStore<Readonly<Record<string, number>>>(() => ({}));
  const moveRetries = createRetries(followSharing, MOVE_DELAYS_MS);
  /** Increases with every opened board. */
  const opened = createStore<number>(() => 0);
  let epoch = 0;
  const reading = createBoardReading({
    rows,
    localBodies,
    invoke,
    // In the queue, because the board may still be opening.
    onLateAnswer: (boardId) => void queue.run(boardId, () => void held.get(boardId)?.session.followRow()),
  });

  const placeOf = (boardId: ProjectId) => findBoard(projects.store.getState().projects, boardId);
  const isOnlyHere = (boardId: ProjectId) => placeOf(boardId)?.board.isOnlyHere === true;
  const readCanvases = (boardId: ProjectId): Promise<boolean> =>
    reading.readCanvases(boardId, resolveBoardAuthority(placeOf(boardId) ?? {}).ownership);
  const savingOf = createRowSaving({
    ...options,
    invoke,
    isOpen,
    onNewerFormat(place) {
      reopen(place).catch((error) => console.warn('[boards] a board of a newer program stays open:', codeOf(error)));
    },
  });
  const unsynced = createUnsyncedBoards({
    localBodies,
    readLocalCopy: reading.readLocalCopy,
    readCanvases,
    savingOf,
    unsentOf,
    enqueue: queue.run,
    sessionOf: (boardId) => held.get(boardId)?.session,
    isShared: isSharedByNow,
  });

  /**
   * Only one board of a project is open at a time, so this closes the previous one. `dropsUnreadable` deletes unsynced
   * edits that this computer can no longer read; the user has agreed to that.
   */
  function open(
    boardId: ProjectId,
    canvasId: BoardId | null = null,
    { dropsUnreadable = false } = {},
  ): Promise<OpenAnswer> {
    return queue.run(boardId, async () => {
      const open = held.get(boardId);
      const isWanted = open && (!canvasId || open.session.canvasId === canvasId);
      if (isWanted && !hasOtherAuthority(open)) {
        // The user may have edited the board on another computer in the meantime.
        void open.session.loadLatest();
        return { ok: true, session: open.session };
      }
      await saveAndEnd(boardId);
      try {
        return await openFresh(boardId, canvasId ?? open?.session.canvasId ?? null, dropsUnreadable);
      } finally {
        // Its page may be shown, and not be the caller.
        if (isWanted) noteMove(boardId);
      }
    });
  }

  function noteMove(boardId: ProjectId): void {
    moved.setState((counts) => ({ [boardId]: (memberOf(counts, boardId) ?? 0) + 1 }));
  }

  /** A guest of the team has joined it. The server would refuse the images that are uploaded as a guest. */
  function hasOtherAuthority({ session, teamAuthority }: Held): boolean {
    const current = resolveTeamAssetAuthorityKind(resolveBoardAuthority(placeOf(session.boardId) ?? {}));
    return current !== null && current !== teamAuthority;
  }

  async function openFresh(
    boardId: ProjectId,
    wantedCanvas: string | null,
    dropsUnreadable = false,
  ): Promise<OpenAnswer> {
    const scope = captureAccountScope();
    const { userId } = scope;
    const place = placeOf(boardId);
    const authority = resolveBoardAuthority(place ?? {});
    const { ownership } = authority;
    const teamAuthority = resolveTeamAssetAuthorityKind(authority);
    const [lastOpen] = wantedCanvas ? [] : await reading.localCanvases(boardId);
    const wanted = wantedCanvas ?? lastOpen?.canvasId ?? null;
    markStartup('boardBodyReadStart');
    const noteCanvases = beginCanvasRead(boardId);
    const heard = await reading.readWithTimeout(boardId, { scope, canvasId: wanted, ownership });
    markStartup('boardBodyReadEnd');
    const answer: ServerAnswer = (await isDeletedUnderEdits(heard, wanted)) ? { kind: 'gone' } : heard;
    const canvasId =
      answer.kind === 'board' ? openBoardCanvasId(answer.board) : (wanted ?? primaryBoardCanvasId(boardId));
    ended.get(`${boardId} ${canvasId}`)?.deref()?.replace();
    const own = userId && ownership === 'owned' ? { userId, boardId, canvasId } : null;
    const localCopy = own && (await reading.readLocalCopy(own, { dropsUnreadable }));
    if (localCopy === 'unreadable') return { ok: false, reason: localCopy };
    const isShared = ownership !== 'owned' || isSharedByNow(boardId);
    const saving = savingOf(scope, canvasId, boardId, localCopy?.copy);
    const unsyncedEdits = localCopy?.copy.unsaved ? unsyncedEditsOf(boardId, unsyncedBodyOf(localCopy)) : null;
    const joining = {
      place: saving.place,
      projectName: () => saving.row().name,
      isOwn: own !== null,
      teamAuthority,
      savedAt: answer.kind === 'board' ? answer.board.updatedAt : null,
    };
    const joined = isShared && answer.kind !== 'gone' ? await join(joining, unsyncedEdits) : null;
    const storage = typeof joined === 'string' ? null : joined;
    if (!isAccountScopeCurrent(scope)) {
      if (storage) closeStorage(storage);
      return { ok: false, reason: 'account-changed' };
    }
    // Offline, a board that wasn't opened here since sharing has started exists only as a copy of its row. When the
    // connection is back, `followSharing` merges its edits into the shared document.
    const opensRowCopy = joined === 'unreachable' && answer.kind === 'unreachable' && Boolean(localCopy);
    // Don't fall back to a read-only view of the row: it would stay read-only when the connection is back.
    if (joined === 'unreachable' && !opensRowCopy) return { ok: false, reason: joined };

    const isOwn = own !== null && (!isShared || opensRowCopy);
    const plan = planOpening({ answer, localCopy, isOwn, isOnlyHere: isOnlyHere(boardId) });
    if (answer.kind === 'board' && plan.kind !== 'closed') {
      rows.adoptBoardRevision(answer.board);
      // The answer replaces the thumbnail of a team project, which only the list contains.
      const { thumbnailAssetId, catalogThumbnailAssetId } = placeOf(boardId)?.board ?? {};
      const listedThumbnail = { catalogThumbnailAssetId: thumbnailAssetId ?? catalogThumbnailAssetId ?? null };
      // The list already contains this opening. The answer has no time if the project belongs to a team or somebody else.
      const { lastOpenedAt: _, ...board } = answer.board;
      projects.patchBoard({ ...board, ...contentOf(plan), ...listedThumbnail });
      noteCanvases(canvasesOf(answer.board));
    }
    let session = storage && createWorkSession(saving, storage);
    if (!session) {
      if (plan.kind === 'closed') return { ok: false, reason: plan.reason };
      session = createBoardSession(plan, saving);
    }
    if (!session.viewOnly) continueHistory(session);
    epoch += 1;
    const identity = identityOf(boardId, epoch);
    const unregister = registry.open(identity, session.work).close;
    held.set(boardId, { session, userId, identity, teamAuthority, unregister });
    opened.setState((count) => count + 1, true);
    if (opensRowCopy) moveRetries.later();
    if (isOwn && !session.viewOnly) {
      await takeUnsyncedSchedule(session, own.userId);
      void queue.run(boardId, () => takeLeftoverEdits(saving.place));
    }
    return { ok: true, session };
  }

  /**
   * All boards of a project show the same schedule. Takes over the edits that were made on another board and not sent yet.
   * Otherwise, they would be missing here until the server has them.
   */
  async function takeUnsyncedSchedule(session: BoardSession, userId: string): Promise<void> {
    const { boardId, canvasId } = session;
    try {
      const copies = await localBodies.list(userId);
      for (const key of copies.filter((copy) => copy.unsaved && copy.boardId === boardId)) {
        const unsynced = key.canvasId === canvasId ? null : await localBodies.read(key);
        const edits = unsynced && scheduleEditsOf(unsynced, session.board.store.getState().content);
        if (!edits) continue;
        session.takeEdits(edits);
        if (!(await session.saveLocally())) return;
        // Otherwise, the other board would restore tasks that the user deletes here.
        const { copy, content } = withoutScheduleEdits(unsynced);
        await localBodies.save(copy, content);
      }
    } catch (error) {
      console.warn('[boards] unsynced edits of the schedule wait for the server:', messageOf(error));
    }
  }

  function continueHistory({ boardId, canvasId, board }: BoardSession): void {
    const kept = histories.get(boardId);
    const earlier = kept?.get(canvasId);
    if (earlier) board.continueHistory(earlier);
    kept?.delete(canvasId);
  }

  /** Sharing ended on another computer before edits of an earlier window reached the shared document. */
  async function takeLeftoverEdits(place: LivePlace): Promise<void> {
    const unsent = unsentOf(place);
    try {
      const [pending, document] = await Promise.all([unsent.pending(), unsent.readDocument()]);
      if (!document) return;
      const { readLeftoverEdits } = await import('../live/leftoverEdits.ts');
      const open = held.get(place.boardId);
      if (open?.session.canvasId !== place.canvasId || open.userId !== place.userId || !canReturnToRow(open)) return;
      if (pending.length) {
        open.session.takeEdits(readLeftoverEdits(place.boardId, document, pending));
        if (!(await open.session.saveLocally())) return;
        await unsent.confirm(pending.map(({ operationId }) => operationId));
      }
      // If the board is shared again, an offline start would open this old document instead of the newer row copy.
      await unsent.removeDocument();
    } catch (error) {
      console.warn('[boards] edits of an earlier sharing wait:', messageOf(error));
    }
  }

  /**
   * The requested board was deleted, but has unsynced edits here. The server then returns another board of the project; if
   * we opened that one, the user would never find the edits again.
   */
  async function isDeletedUnderEdits(answer: ServerAnswer, canvasId: BoardId | null): Promise<boolean> {
    if (answer.kind !== 'board' || !canvasId || openBoardCanvasId(answer.board) === canvasId) return false;
    const copies = isSharedByNow(answer.board.id) ? [] : await reading.localCanvases(answer.board.id);
    return copies.some((copy) => copy.canvasId === canvasId && copy.unsaved);
  }

  function isSharedByNow(boardId: ProjectId): boolean {
    return isCollaborationBodyMode(readBoardSharingMode(placeOf(boardId)?.board));
  }

  /** `unsyncedEdits` are edits of the row that the server did not have when the board became a shared document. */
  async function join(
    options: LiveStorageOptions,
    unsyncedEdits: RowEdits | null = null,
  ): Promise<BoardStorage | NoStorage> {
    let storage: BoardStorage | undefined;
    try {
      const { openLiveStorage } = await import('../live/liveStorage.ts');
      storage = await openLiveStorage(options);
      if (unsyncedEdits) {
        storage.body.takeEdits(unsyncedEdits);
        await storage.body.saveLocally();
        if (storage.body.isSavedLocally()) await localBodies.remove(options.place);
      }
      return storage;
    } catch (error) {
      console.warn('[boards] a shared board could not be joined:', messageOf(error));
      if (storage) closeStorage(storage);
      return isFinal(codeOf(error)) ? 'refused' : 'unreachable';
    }
  }

  /** Moves open boards into a shared document after sharing has started, or back to their row after it has ended. */
  async function followSharing(): Promise<void> {
    const moves = [...held.values()].map((open) => queue.run(open.session.boardId, () => move(open)));
    if ((await Promise.all(moves)).includes('unreachable')) moveRetries.later();
    else moveRetries.forget();
  }

  /** Users can go on editing while the new storage is prepared, and also if that fails. */
  async function move(open: Held): Promise<NoStorage | null> {
    const { session } = open;
    const { boardId, people, viewOnly } = session;
    // The board page then opens it again, with the new rights.
    if (held.get(boardId) === open && hasOtherAuthority(open)) noteMove(boardId);
    const isDue = people || viewOnly === 'shared' ? canReturnToRow(open) : !viewOnly && isSharedByNow(boardId);
    if (!isDue || held.get(boardId) !== open) return null;
    // Don't reopen here: the board page does that, and we would get two sessions.
    if (viewOnly) end(open);
    else {
      const next = await nextStorage(session);
      if (typeof next === 'string') return next;
      if (held.get(boardId) !== open) closeStorage(next);
      else await session.moveTo(next).catch((error) => console.error('[boards] a move broke off:', messageOf(error)));
      // The shared document merged both versions of the row, so the conflict is resolved.
      if (session.people) rows.unlatch(boardId);
    }
    noteMove(boardId);
    return null;
  }

  async function nextStorage({ boardId, canvasId, people }: BoardSession): Promise<BoardStorage | NoStorage> {
    const saving = savingOf(captureAccountScope(), canvasId, boardId);
    if (!people)
      return join({ place: saving.place, projectName: () => saving.row().name, isOwn: true, needsServer: true });
    const answer = await saving.read();
    if (answer.kind !== 'body') return answer.kind === 'gone' ? 'refused' : 'unreachable';
    rows.noteRevision(boardId, answer.body.revision);
    const ancestors = [fingerprintOf(boardId, answer.body.content)];
    return createRowStorage({ ...saving, opened: { ...answer.body, ancestors, unsaved: false } });
  }

  function canReturnToRow({ session, userId }: Held): boolean {
    const place = placeOf(session.boardId);
    if (!place || resolveBoardAuthority(place).ownership !== 'owned') return false;
    return canReleaseCollaborationHold({
      userId,
      currentUserId: captureAccountScope().userId,
      gate: decideBoardShareBlocked(place.board),
    });
  }

  /**
   * Deletes the local copy and opens the server's version. Otherwise, the copy would open for editing whenever the server
   * is slow.
   */
  function reopen(place: BodyKey): Promise<void> {
    const { boardId, canvasId } = place;
    return queue.run(boardId, async () => {
      if (!isOpen(place)) return;
      await saveAndEnd(boardId);
      try {
        await localBodies.removeSynced((copy) => copy.boardId === boardId);
        await openFresh(boardId, canvasId);
      } finally {
        noteMove(boardId);
      }
    });
  }

  /** Saves before closing. Edits that cannot be sent now stay on this computer and are sent later. */
  async function saveAndEnd(boardId: ProjectId): Promise<void> {
    const open = held.get(boardId);
    if (!open) return;
    const batch = freeze.freezeExactBoardSession({ identity: open.identity });
    try {
      await batch.drained;
      const { canvasId, assets } = open.session;
      const documents = countUnfinished(assets.documents?.arriving.getState() ?? []);
      const name = open.session.projectName();
      end(open);
      if (documents > 0) options.onUnfinishedDocuments?.({ boardId, canvasId, name }, documents);
      if (open.session.saving.getState().status !== 'saved') options.onUnsynced();
    } finally {
      batch.release();
    }
  }

  function end(open: Held): void {
    if (held.get(open.session.boardId) === open) held.delete(open.session.boardId);
    open.unregister();
    const { boardId, canvasId, board, viewOnly } = open.session;
    if (!viewOnly) {
      const kept = histories.get(boardId) ?? new Map<string, BoardHistory>();
      histories.set(boardId, kept.set(canvasId, board.keepHistory()));
    }
    open.session.end();
    ended.set(`${boardId} ${canvasId}`, new WeakRef(board));
    projects.dropBody(boardId);
  }

  function isOpen({ boardId, canvasId }: BodyKey): boolean {
    return held.get(boardId)?.session.canvasId === canvasId;
  }

  /** Closes without saving, after signing out or when the row was deleted. */
  function drop(boardId: ProjectId): void {
    const open = held.get(boardId);
    if (open) end(open);
    histories.delete(boardId);
  }

  /** `keepsUndo`: the project stays open, and so do the undo steps of its boards. */
  function close(boardId: ProjectId, { keepsUndo = false } = {}): Promise<void> {
    return queue.run(boardId, async () => {
      await saveAndEnd(boardId);
      if (!keepsUndo) histories.delete(boardId);
    });
  }

  freeze.registerForcePreserve({
    async forcePreserve() {
      const works = [...held.values()].map(({ session }) => session.saveLocally());
      const isKept = (await Promise.all(works)).every(Boolean);
      return isKept ? { ok: true } : { ok: false, code: 'close_local_write_failed' };
    },
  });

  return {
    open,
    moved,
    opened,
    followSharing,
    close,
    unsynced: unsynced.list,
    saveUnsynced: unsynced.save,
    saveProject: unsynced.saveProject,
    get: (boardId: ProjectId): BoardSession | null => held.get(boardId)?.session ?? null,
    all: (): BoardSession[] => [...held.values()].map(({ session }) => session),
    readCanvases,
    drop,
  };
}

function identityOf(boardId: ProjectId, sessionEpoch: number): BoardSessionIdentity {
  return {
    boardId,
    sessionEpoch,
    documentId: null,
    connectionGeneration: null,
    sessionKey: null,
    connectionId: null,
    providerGeneration: null,
    providerSessionKey: null,
  };
}
