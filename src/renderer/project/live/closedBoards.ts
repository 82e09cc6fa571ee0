/**
 * Sends the edits of shared boards that were closed without a connection. Otherwise, others would not see them until the
 * board is opened here again.
 */
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../../bridge/index.ts';
import type { PhotoTarget, PhotoUploadOptions } from '../photos/photoUploads.ts';
import type { LocalBodyInfo } from '../saving/localBodies.ts';
import type { BoardSession } from '../session/boardSession.ts';
import { isDeletedCanvas } from '../state/canvasLists.ts';
import { type ListedEdit, listUnsentEdits } from './unsentEdits.ts';

interface ClosedBoardsOptions extends Pick<PhotoUploadOptions, 'openLiveBoard'> {
  listUnsent?: typeof listUnsentEdits;
  /** Lists closed boards that were private when they were edited. They may be shared by now. */
  listUnsynced: (userId: string) => Promise<readonly LocalBodyInfo[]>;
  sessionOf: (boardId: ProjectId) => Pick<BoardSession, 'people'> | null;
  /** The board has new edits that cannot be sent, because another board of its project is open. */
  onBlocked: (place: PhotoTarget) => void;
  /** Edits that were reported as blocked have been sent. */
  onSent: (place: PhotoTarget) => void;
}

export function createClosedBoards({
  openLiveBoard,
  listUnsent = listUnsentEdits,
  listUnsynced,
  sessionOf,
  onBlocked,
  onSent,
}: ClosedBoardsOptions) {
  const flight = createSingleFlight<void>();
  /** The ids of edits that were sent or refused. They can stay on this computer, but need no other attempt. */
  const settled = new Set<string>();
  /** The ids of edits that were reported as blocked, so that the user is notified only once. */
  const blocked = new Set<string>();

  async function sendAll(userId: string): Promise<void> {
    const account = captureAccountScope();
    const copies = (await listUnsynced(userId)).map(({ boardId, canvasId, keptAt }): ListedEdit => {
      return { userId, boardId, canvasId, operationId: `${canvasId} ${keptAt}` };
    });
    const unsent = [...(await listUnsent(userId)), ...copies].filter(({ operationId }) => !settled.has(operationId));
    for (const edits of Map.groupBy(unsent, ({ canvasId }) => canvasId).values()) {
      if (!isAccountScopeCurrent(account)) return;
      const [place] = edits;
      if (!place || isDeletedCanvas(place)) continue;
      const ids = edits.map(({ operationId }) => operationId);
      // Edits can stay on this computer after they were sent.
      const hasNewEdits = edits.some(({ operationId, isAcknowledged }) => !isAcknowledged && !blocked.has(operationId));
      const outcome = await sendEdits(place);
      if (outcome === 'waiting') continue;
      if (outcome === 'blocked' && hasNewEdits) onBlocked(place);
      if (outcome === 'sent' && ids.some((id) => blocked.has(id))) onSent(place);
      const handled = outcome === 'blocked' ? blocked : settled;
      for (const id of ids) handled.add(id);
    }
  }

  async function sendEdits(place: PhotoTarget): Promise<'sent' | 'refused' | 'blocked' | 'waiting'> {
    try {
      const live = await openLiveBoard(place);
      // Private boards don't need to be opened, because the mirror sends their edits.
      if (!live) return sessionOf(place.boardId)?.people ? 'blocked' : 'waiting';
      // This waits until the board is saved.
      await live.close();
      const { status } = live.session.saving.getState();
      if (status === 'saved') return 'sent';
      return status === 'refused' ? status : 'waiting';
    } catch (error) {
      console.warn('[board-collaboration] the edits of a closed board wait:', messageOf(error));
      return codeOf(error) === 'board_read_only' ? 'refused' : 'waiting';
    }
  }

  return {
    /** Call it when the server can be reached. */
    async send(): Promise<void> {
      const { userId } = captureAccountScope();
      if (userId) await flight.run(userId, () => sendAll(userId));
    },
  };
}
