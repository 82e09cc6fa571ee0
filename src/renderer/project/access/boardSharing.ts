/**
 * Starts and stops sharing one of the account's boards. This moves the content from the row into a document that
 * several people can edit, or back. After a failure, the next request continues where the last one stopped.
 */

import { createStore } from 'zustand/vanilla';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { pause } from '../../../shared/async/pause.ts';
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import {
  isSharedWithOthersMode,
  isUnsharedCollaborationBodyMode,
  readBoardSharingMode,
} from '../../../shared/board/access/boardSharingMode.ts';
import type { BoardSharePreparationReceipt, BoardSharingModeReceipt } from '../../../shared/channels/boardShare.ts';
import type { FolderMembership } from '../../../shared/channels/projectShare.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { captureAccountScope, currentAccount } from '../../bridge/index.ts';
import { type ActionParts, confirmed, requireUserId } from '../actions/actionParts.ts';
import { isFull } from '../live/liveState.ts';
import { fetchServerBoard } from '../records/serverBoard.ts';
import { findBoard } from '../state/projectsState.ts';
import { type BoardAccess, readBoardAccess } from './boardAccess.ts';
import { fetchBoardSelfLeaveSnapshot, sendBoardSharePreparation } from './boardShareClient.ts';
import { buildSharePreparationBody, resolveSharePreparationOperationId } from './sharePreparation.ts';
import { flushSoloBoard } from './soloBoards.ts';

export const SHARING_STEPS = ['saving', 'preparing', 'opening'] as const;

export type SharingWork = { wish: 'shared' | 'private' } & (
  | { status: 'working'; step: (typeof SHARING_STEPS)[number] }
  | { status: 'failed'; code: string }
);

/** Edits that are not saved within this time are transferred after the change. */
const SAVING_TIMEOUT_MS = 5_000;
const POLL_MS = 1_000;
const MOST_POLLS = 120;
const MOST_ATTEMPTS = 3;
/** The row was changed by somebody else in the meantime. */
const CONFLICTS: readonly unknown[] = ['conflict', 'board_revision_conflict', 'board_sharing_state_conflict'];
const DONE: readonly BoardSharingModeReceipt['status'][] = ['updated', 'unchanged', 'private', 'shared', 'preparing'];

export type BoardSharing = ReturnType<typeof createBoardSharing>;

export function createBoardSharing({ projects, openBoards, rows, invoke, sync, changing }: ActionParts) {
  const works = createStore<Readonly<Record<string, SharingWork>>>(() => ({}));
  const flight = createSingleFlight<boolean>();
  const queue = createKeyedQueue();

  function show(boardId: ProjectId, work: SharingWork | null): void {
    const { [boardId]: _, ...others } = works.getState();
    works.setState(work ? { ...others, [boardId]: work } : others, true);
  }

  /**
   * Returns false if it failed; `works` contains the reason. Only identical requests share a run, so that a request to
   * stop sharing never gets the result of one that shares. `isResumed` continues a preparation and never starts one.
   */
  function change(boardId: ProjectId, wish: SharingWork['wish'], { isResumed = false } = {}): Promise<boolean> {
    const run = async () => {
      const enter = (step: (typeof SHARING_STEPS)[number]) => show(boardId, { wish, status: 'working', step });
      try {
        enter('saving');
        await saveOpenBoard(boardId);
        enter('preparing');
        await changing(() => rows.enqueue(boardId, () => retryOnConflict(() => move(boardId, wish, isResumed))));
        enter('opening');
        await openBoards.followSharing();
        show(boardId, null);
        return true;
      } catch (error) {
        console.warn('[board-share] sharing was not changed:', messageOf(error));
        show(boardId, { wish, status: 'failed', code: codeOf(error) ?? 'board_share_failed' });
        return false;
      }
    };
    return flight.run(`${boardId}:${isResumed ? 'resumed' : wish}`, () => queue.run(boardId, run));
  }

  async function saveOpenBoard(boardId: ProjectId): Promise<void> {
    const saving = openBoards.get(boardId)?.saveNow();
    await Promise.race([saving, pause(SAVING_TIMEOUT_MS)]);
  }

  async function move(boardId: ProjectId, wish: SharingWork['wish'], isResumed: boolean): Promise<void> {
    const access = await readAccess(boardId);
    // The list was outdated: sharing has been stopped since.
    if (isResumed && access.sharingMode !== 'preparing') return;
    const isSolo = isUnsharedCollaborationBodyMode(access.sharingMode);
    // Nobody else has access, so the board counts as private.
    if (access.sharingMode === wish || (isSolo && wish === 'private')) return;
    if (isSolo) await flushSoloBoard(boardId, invoke);
    if (wish === 'private' || access.sharingMode !== 'preparing') {
      const changed = await setMode(access, wish);
      if (!changed.preparationRequired) return;
      access.sharingStateVersion = changed.sharingStateVersion ?? access.sharingStateVersion;
    }
    await prepare(access).catch(async (error) => {
      // Retrying would fail again, and until the board is private, its edits can't be saved.
      if (isFull(codeOf(error) ?? '')) await setMode(access, 'private');
      throw error;
    });
  }

  async function readAccess(boardId: ProjectId): Promise<BoardAccess> {
    const place = findBoard(projects.store.getState().projects, boardId);
    if (!place) throw codedError('board_not_found');
    const revision = rows.revisionOf(boardId) ?? Number(place.board.revision ?? 0);
    const access = await readBoardAccess(invoke, {
      userId: requireUserId(),
      boardId,
      projectId: place.project.id,
      revision,
    });
    stamp(boardId, access);
    return access;
  }

  async function setMode(access: BoardAccess, mode: SharingWork['wish']): Promise<BoardSharingModeReceipt> {
    const { boardId, sharingStateVersion: expectedStateVersion } = access;
    const request = { expectedUserId: requireUserId(), boardId, mode, expectedStateVersion };
    const changed = confirmed(await invoke('board-share:set-mode', request));
    if (!DONE.includes(changed.status)) throw codedError(changed.status);
    stamp(boardId, changed);
    return changed;
  }

  /** Sends the content that the server has. Edits that are made here meanwhile are merged when the window connects. */
  async function prepare({ boardId, sharingStateVersion: expectedSharingStateVersion }: BoardAccess): Promise<void> {
    const accountUserId = requireUserId();
    const fetched = await fetchServerBoard(boardId, { invoke }, captureAccountScope());
    if (!fetched.ok) throw codedError(fetched.reason);
    const { canvasId, revision } = fetched.board;
    const scope = {
      boardId,
      projectId: String(fetched.board.boardFolderId ?? fetched.board.projectId),
      boardRevision: Number(revision),
    };
    const ask = async (operationId: string | null) =>
      confirmed(
        await invoke('board-share:get-preparation-status', { expectedUserId: accountUserId, ...scope, operationId }),
      );
    const operationId = resolveSharePreparationOperationId(await ask(null));
    let receipt: BoardSharePreparationReceipt = await sendBoardSharePreparation({
      ...scope,
      accountUserId,
      operationId,
      expectedSharingStateVersion,
      ...(canvasId && { canvasId }),
      snapshot: buildSharePreparationBody(fetched.board),
    });
    for (let look = 1; receipt.phase === 'requested' || receipt.phase === 'document_bootstrap'; look += 1) {
      if (look > MOST_POLLS) throw codedError('board_share_prepare_timeout');
      await pause(POLL_MS);
      receipt = await ask(operationId);
    }
    if (receipt.phase === 'failed') throw codedError(receipt.errorCode);
    if (receipt.phase !== 'complete') throw codedError('board_share_prepare_unavailable');
    stamp(boardId, receipt);
    rows.noteRevision(boardId, receipt.boardRevision);
  }

  function stamp(
    boardId: ProjectId,
    { sharingMode, sharingStateVersion }: Pick<BoardSharingModeReceipt, 'sharingMode' | 'sharingStateVersion'>,
  ): void {
    projects.patchBoard({
      id: boardId,
      collaborationSharingMetadataStatus: 'confirmed',
      collaborationSharingMode: sharingMode,
      collaborationSharingStateVersion: sharingStateVersion,
    });
  }

  return {
    works,
    /** Shows that sharing could not start, so that the user can retry. */
    showFailure(boardId: ProjectId, error: unknown): void {
      show(boardId, { wish: 'shared', status: 'failed', code: codeOf(error) ?? 'board_share_failed' });
    },
    share: (boardId: ProjectId) => change(boardId, 'shared'),
    unshare: (boardId: ProjectId) => change(boardId, 'private'),
    /** Dismisses a failure. If sharing could not be started, the board becomes private again. */
    async giveUp(boardId: ProjectId): Promise<void> {
      if (memberOf(works.getState(), boardId)?.wish === 'shared') await change(boardId, 'private');
      else show(boardId, null);
    },
    readAccess,

    /** Continues interrupted preparations of open boards, because these cannot be saved until the preparation ends. */
    resume(): void {
      for (const { boardId } of openBoards.all()) {
        const board = findBoard(projects.store.getState().projects, boardId)?.board;
        const isWorking = memberOf(works.getState(), boardId)?.status === 'working';
        if (readBoardSharingMode(board) === 'preparing' && !isWorking) {
          void change(boardId, 'shared', { isResumed: true });
        }
      }
    },

    /**
     * Call it before the account gives up its access. The server would refuse edits that arrive later. Waits a few seconds at
     * most, because leaving must also work on a bad connection.
     */
    saveOpenBoard,

    /** Leaves a board of another user. Edits that the account made stay on the board if they were saved before. */
    async leave(boardId: ProjectId): Promise<void> {
      const expectedUserId = requireUserId();
      const { sessionIncarnation } = currentAccount();
      const seen = await fetchBoardSelfLeaveSnapshot({
        accountUserId: expectedUserId,
        boardId,
        sessionIncarnation,
      }).catch((error) => {
        // The account is no longer a member: the answer to an earlier request was lost, or the owner removed it.
        if (codeOf(error) === 'board_share_self_leave_snapshot_missing') return null;
        throw error;
      });
      if (seen?.status === 'active') {
        const left = await invoke('board-share:leave-access', {
          expectedUserId,
          boardId,
          expectedSessionIncarnation: sessionIncarnation,
          expectedSourceInviteId: seen.sourceInviteId,
          expectedStateVersion: seen.stateVersion,
          expectedSnapshotDigest: seen.snapshotDigest,
        });
        confirmed(left);
      }
      void sync();
    },

    /** Leaves a shared folder of another user. Returns the boards to which the folder gave access. */
    async leaveFolder(membership: FolderMembership): Promise<string[]> {
      const expectedUserId = requireUserId();
      const boardIds = projects.store
        .getState()
        .projects.flatMap(({ boards }) => boards)
        .filter((board) => board.membershipSourceInviteId === membership.expectedSourceInviteId)
        .map(({ id }) => id);
      await Promise.all(boardIds.map(saveOpenBoard));
      const { status } = confirmed(await invoke('project-share:leave-access', { expectedUserId, ...membership }));
      if (status === 'conflict' || status === 'owner_cannot_leave') throw codedError(status);
      void sync();
      return boardIds;
    },
  };
}

export function isShared(board: Parameters<typeof readBoardSharingMode>[0]): boolean {
  return isSharedWithOthersMode(readBoardSharingMode(board));
}

async function retryOnConflict<Result>(task: () => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await task();
    } catch (error) {
      if (attempt === MOST_ATTEMPTS || !CONFLICTS.includes(codeOf(error))) throw error;
    }
  }
}
