/** Opens a board for photos without showing it. */
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { isCollaborationBodyMode, readBoardSharingMode } from '../../../shared/board/access/boardSharingMode.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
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
  function isLive({ boardId }: PhotoTarget): boolean {
    const place = findBoard(projects.store.getState().projects, boardId);
    if (!place) return false;
    const isShared = resolveBoardAuthority(place).ownership !== 'owned';
    return isShared || isCollaborationBodyMode(readBoardSharingMode(place.board));
  }

  return async (target) => {
    const { boardId, canvasId } = target;
    if (!isLive(target)) return null;
    const wasOpen = openBoards.get(boardId) !== null;
    const answer = await openBoards.open(boardId, canvasId);
    if (!answer.ok) throw codedError(`photo_board_${answer.reason}`);
    const { session } = answer;
    if (session.viewOnly) throw codedError('board_read_only');
    const hide = session.show();
    return {
      session,
      async close() {
        await untilSaved(session);
        hide();
        // Its page closes it.
        if (isOnScreen(session)) return;
        if (!wasOpen) await openBoards.close(boardId);
      },
    };
  };
}

function isOnScreen({ boardId }: BoardSession): boolean {
  return location.hash.includes(boardId);
}

function untilSaved({ saving, pictures }: BoardSession): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const check = () => {
    if (saving.getState().status === 'saved' && pictures.getState().state === 'none') resolve();
  };
  const releases = [saving.subscribe(check), pictures.subscribe(check)];
  const timeout = setTimeout(resolve, SAVING_TIMEOUT_MS);
  check();
  return promise.finally(() => {
    clearTimeout(timeout);
    for (const release of releases) release();
  });
}
