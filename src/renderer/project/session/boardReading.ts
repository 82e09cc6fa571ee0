/**
 * Reads boards from the server. If this computer has a copy of the board, it waits only briefly, because a dead connection
 * is detected only after many seconds.
 */

import type { BoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { captureAccountScope, type InvokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';
import type { BoardRows } from '../saving/boardRows.ts';
import type { BodyKey, LocalBodies, LocalBodyInfo } from '../saving/localBodies.ts';
import { beginCanvasRead, canvasLists, noteLocalCanvases } from '../state/canvasLists.ts';
import { canvasesOf, type ServerAnswer } from './opening.ts';
import { type BoardRequest, readServerBoard } from './readServerBoard.ts';

const SERVER_TIMEOUT_MS = 2_000;

const nothing = () => null;

interface BoardReadingOptions {
  rows: BoardRows;
  localBodies: LocalBodies;
  invoke: InvokeMain;
  /** The server answered after the timeout, so the open board may be outdated. */
  onLateAnswer: (boardId: ProjectId) => void;
}

export function createBoardReading({ rows, localBodies, invoke, onLateAnswer }: BoardReadingOptions) {
  async function readWithTimeout(boardId: ProjectId, request: BoardRequest): Promise<ServerAnswer> {
    const noteCanvases = beginCanvasRead(boardId);
    const asked = readServerBoard(invoke, boardId, request);
    const { canvasId } = request;
    const hasCopy = (await localCanvases(boardId)).some((copy) => !canvasId || copy.canvasId === canvasId);
    if (!hasCopy) return asked;
    let isLate = false;
    const patience = new Promise<ServerAnswer>((resolve) => {
      setTimeout(() => {
        isLate = true;
        resolve({ kind: 'unreachable' });
      }, SERVER_TIMEOUT_MS);
    });
    void asked.then((answer) => {
      if (!isLate || answer.kind !== 'board' || !isAccountScopeCurrent(request.scope)) return;
      rows.noteRevision(boardId, answer.board.revision);
      noteCanvases(canvasesOf(answer.board));
      onLateAnswer(boardId);
    });
    return Promise.race([asked, patience]);
  }

  /** Opening a board overwrites its local copy. So an unreadable copy may be ignored only if it has no unsynced edits. */
  async function readLocalCopy(key: BodyKey, { dropsUnreadable = false } = {}) {
    try {
      return await localBodies.read(key);
    } catch (error) {
      console.warn('[boards] the body on this computer could not be read:', messageOf(error));
    }
    // If deleting it fails, too, the user is asked again the next time.
    if (dropsUnreadable) return localBodies.remove(key).then(nothing, nothing);
    const copies = await localBodies.list(key.userId).catch(nothing);
    const isUnsynced = copies?.some(
      (copy) => copy.unsaved && copy.boardId === key.boardId && copy.canvasId === key.canvasId,
    );
    return isUnsynced === false ? null : ('unreadable' as const);
  }

  /**
   * The boards of a project that can be opened offline, the most recently edited one first. Copies of deleted boards are
   * only kept in case the board is restored.
   */
  async function localCanvases(boardId: ProjectId): Promise<LocalBodyInfo[]> {
    const { userId } = captureAccountScope();
    const copies = userId ? await localBodies.list(userId).catch(() => []) : [];
    return copies.filter((copy) => copy.boardId === boardId && !copy.isTrashed).sort((a, b) => b.keptAt - a.keptAt);
  }

  /** Updates the list of a project's boards. Offline, it lists the local copies. Returns false if there are none. */
  async function readCanvases(boardId: ProjectId, ownership: BoardAuthority['ownership']): Promise<boolean> {
    const noteCanvases = beginCanvasRead(boardId);
    const answer = await readWithTimeout(boardId, { scope: captureAccountScope(), ownership });
    if (answer.kind === 'board') {
      noteCanvases(canvasesOf(answer.board));
      return true;
    }
    if (memberOf(canvasLists.getState(), boardId)) return true;
    const copies = await localCanvases(boardId);
    const entries = copies.map(({ canvasId, canvasName, name }, position) => ({
      id: canvasId,
      name: canvasName || name,
      position,
      backupOfCanvasId: null,
    }));
    if (entries.length > 0) noteLocalCanvases(boardId, entries);
    return entries.length > 0;
  }

  return { readWithTimeout, readLocalCopy, localCanvases, readCanvases };
}
