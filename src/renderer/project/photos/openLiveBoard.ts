/** Opens a board for photos without showing it. */

import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { isCollaborationBodyMode, readBoardSharingMode } from '../../../shared/board/access/boardSharingMode.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isPhoneLayout } from '../../ui/useIsPhone.ts';
import type { BoardSession } from '../session/boardSession.ts';
import type { OpenBoards } from '../session/openBoards.ts';
import type { ProjectStore } from '../state/projectStore.ts';
import { findBoard } from '../state/projectsState.ts';
import type { PhotoTarget, PhotoUploadOptions } from './photoUploads.ts';

/** The rest is saved on this computer and sent when the board is opened again. */
const SAVING_TIMEOUT_MS = 60_000;

export function createLiveBoardOpening({
  projects,
  openBoards,
}: {
  projects: ProjectStore;
  openBoards: Pick<OpenBoards, 'get' | 'open' | 'close'>;
}): PhotoUploadOptions['openLiveBoard'] {
  /** The boards that were opened only for photos, and how many groups of photos are being sent to each. */
  const groups = new Map<string, number>();

  function isLive({ boardId }: PhotoTarget): boolean {
    const place = findBoard(projects.store.getState().projects, boardId);
    if (!place) return false;
    const isShared = resolveBoardAuthority(place).ownership !== 'owned';
    return isShared || isCollaborationBodyMode(readBoardSharingMode(place.board));
  }

  /**
   * Phones show no tabs, so nobody can close a board in the background there. Videos for another board of its project would
   * be refused until the program is restarted.
   */
  function isOpenInTab(boardId: ProjectId): boolean {
    return openBoards.get(boardId) !== null && !isPhoneLayout();
  }

  /** Returns the function that closes the board, unless it was open before or other photos are still being sent. */
  function hold(boardId: ProjectId): () => Promise<void> {
    const earlier = groups.get(boardId) ?? 0;
    if (!earlier && isOpenInTab(boardId)) return async () => {};
    groups.set(boardId, earlier + 1);
    return async () => {
      const others = (groups.get(boardId) ?? 1) - 1;
      if (others) groups.set(boardId, others);
      else groups.delete(boardId);
      // Its page closes it.
      if (others || isOnScreen(boardId)) return;
      await openBoards
        .close(boardId)
        .catch((error) => console.warn('[photos] the board of the photos stays open:', messageOf(error)));
    };
  }

  return async (target) => {
    const { boardId, canvasId } = target;
    if (!isLive(target)) return null;
    // Only one board of a project is open at a time. Don't replace one that the user is editing.
    const isInUse = isOnScreen(boardId) || groups.has(boardId) || isOpenInTab(boardId);
    const release = hold(boardId);
    try {
      const answer = await openBoards.open(boardId, isInUse ? null : canvasId);
      if (!answer.ok) throw codedError(`photo_board_${answer.reason}`);
      const { session } = answer;
      if (session.viewOnly) throw codedError('board_read_only');
      if (session.canvasId !== canvasId) {
        // The photos wait on the server until their own board is opened.
        await release();
        return null;
      }
      // Offline, the copy of the row may have been opened instead of the shared document. Its edits reach nobody yet.
      if (!session.people) throw codedError('photo_board_unreachable');
      const hide = session.show();
      return {
        session,
        async close() {
          await untilSaved(session);
          hide();
          await release();
        },
      };
    } catch (error) {
      await release();
      throw error;
    }
  };
}

function isOnScreen(boardId: ProjectId): boolean {
  return location.hash.includes(boardId);
}

function untilSaved({ saving, pictures }: BoardSession): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const check = () => {
    // Refused images are only sent again if the user asks for it.
    const hasEnded = ['none', 'teamFull', 'failed'].includes(pictures.getState().state);
    if (saving.getState().status === 'saved' && hasEnded) resolve();
  };
  const releases = [saving.subscribe(check), pictures.subscribe(check)];
  const timeout = setTimeout(resolve, SAVING_TIMEOUT_MS);
  check();
  return promise.finally(() => {
    clearTimeout(timeout);
    for (const release of releases) release();
  });
}
