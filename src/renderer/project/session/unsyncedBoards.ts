/** Sends the unsynced edits of boards that are not open, for example after a crash or after closing a board offline. */

import { pause } from '../../../shared/async/pause.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { countUnfinished } from '../../board/files/boardDocuments.ts';
import { captureAccountScope } from '../../bridge/index.ts';
import { sendDrafts } from '../../platform/drafts/draftSenders.ts';
import { untilImported } from '../files/runningImports.ts';
import type { LivePlace, UnsentEdits } from '../live/unsentEdits.ts';
import type { BodyKey, LocalBodies, LocalBodyInfo } from '../saving/localBodies.ts';
import { createPrivateBody } from '../saving/privateBody.ts';
import type { BoardMirrorResult } from '../saving/projectMirror.ts';
import { canvasLists, isListedByServer } from '../state/canvasLists.ts';
import type { createBoardReading } from './boardReading.ts';
import type { BoardSession } from './boardSession.ts';
import { unsyncedBodyOf } from './opening.ts';
import type { createRowSaving } from './rowSaving.ts';

interface UnsyncedBoardsOptions {
  localBodies: LocalBodies;
  readLocalCopy: ReturnType<typeof createBoardReading>['readLocalCopy'];
  readCanvases: (boardId: ProjectId) => Promise<boolean>;
  savingOf: ReturnType<typeof createRowSaving>;
  unsentOf: (place: LivePlace) => UnsentEdits;
  /** Runs after other operations of the board: opening it at the same time would overwrite its local copy. */
  enqueue: <Result>(boardId: ProjectId, task: () => Promise<Result>) => Promise<Result>;
  sessionOf: (boardId: ProjectId) => BoardSession | undefined;
  isShared: (boardId: ProjectId) => boolean;
}

const SENDING_TIMEOUT_MS = 10_000;

export function createUnsyncedBoards(options: UnsyncedBoardsOptions) {
  const { localBodies, savingOf, sessionOf } = options;
  const isOpen = ({ boardId, canvasId }: BodyKey) => sessionOf(boardId)?.canvasId === canvasId;

  /** Lists the copies with unsynced edits, except those of open boards, which save themselves. */
  async function list(userId: string): Promise<LocalBodyInfo[]> {
    return (await localBodies.list(userId)).filter((copy) => copy.unsaved && !isOpen(copy));
  }

  function save(copy: LocalBodyInfo): Promise<Omit<BoardMirrorResult, 'boardId'>> {
    return options.enqueue(copy.boardId, () => saveNow(copy));
  }

  async function saveNow(copy: LocalBodyInfo): Promise<Omit<BoardMirrorResult, 'boardId'>> {
    const { boardId, canvasId } = copy;
    const unsynced = await options.readLocalCopy(copy);
    if (unsynced === 'unreadable') return { status: 'pending', retryable: true, reason: unsynced };
    const isLeft = copy.userId !== captureAccountScope().userId;
    if (!unsynced?.copy.unsaved || isOpen(copy) || isLeft)
      return { status: 'unchanged-confirmed', retryable: false, reason: null };
    const body = createPrivateBody({
      ...savingOf(captureAccountScope(), canvasId, boardId, unsynced.copy),
      opened: unsyncedBodyOf(unsynced),
      onForeignContent: () => {},
    });
    try {
      await body.save();
      const state = body.state.getState();
      if (state.status === 'saved') {
        // The open board of the project shows the same schedule.
        void sessionOf(boardId)?.followRow();
        return { status: 'saved', retryable: false, reason: null };
      }
      const isTrashed = unsynced.copy.isTrashed && state.status === 'deleted-elsewhere';
      if (isTrashed) return { status: 'unchanged-confirmed', retryable: false, reason: null };
      const reason = state.status === 'waiting' ? state.reason : state.status;
      return { status: 'pending', retryable: state.status === 'waiting', reason };
    } finally {
      body.close();
    }
  }

  /**
   * Sends all unsynced edits of a project, also those of its open board, pages and sheets, and waits for its imports. Returns
   * false if something could not be sent.
   */
  async function saveProject(boardId: ProjectId): Promise<boolean> {
    const isSaved = async () => {
      const isSent = await sendEdits(boardId);
      // Not before the edits are sent, because an import can take longer than the timeout.
      return (await untilImported(boardId)) ? sendEdits(boardId) : isSent;
    };
    // A copy that cannot be read may contain unsynced edits.
    return Promise.race([isSaved().catch(() => false), pause(SENDING_TIMEOUT_MS).then(() => false)]);
  }

  async function sendEdits(boardId: ProjectId): Promise<boolean> {
    const userId = captureAccountScope().userId ?? '';
    const session = sessionOf(boardId);
    await session?.saveNow();
    const copies = (await list(userId)).filter((copy) => copy.boardId === boardId);
    const results = await Promise.all(copies.map(save));
    const isUnsynced = results.some(({ status }) => status === 'pending');
    const unsent = await sendDrafts(userId);
    const projectIds = await Promise.all(unsent.map(({ readProjectId }) => readProjectId()));
    if (projectIds.includes(boardId)) return false;
    if (isUnsynced || (session && session.saving.getState().status !== 'saved')) return false;
    if (countUnfinished(session?.assets.documents?.arriving.getState() ?? []) > 0) return false;
    return !options.isShared(boardId) || !(await hasUnsentEdits(userId, boardId));
  }

  /** Edits of shared boards are sent only while the board is open. */
  async function hasUnsentEdits(userId: string, boardId: ProjectId): Promise<boolean> {
    if (!isListedByServer(boardId)) await options.readCanvases(boardId);
    const places = (memberOf(canvasLists.getState(), boardId) ?? []).map(({ id }) => ({
      userId,
      boardId,
      canvasId: id,
    }));
    const pending = await Promise.all(
      places.filter((place) => !isOpen(place)).map((place) => options.unsentOf(place).pending()),
    );
    return pending.flat().some(({ isAcknowledged }) => !isAcknowledged);
  }

  return { list, save, saveProject };
}
