/**
 * Sends the edits of shared boards that were closed without a connection. Otherwise, others would not see them until the
 * board is opened here again.
 */
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../../bridge/index.ts';
import type { PhotoTarget, PhotoUploadOptions } from '../photos/photoUploads.ts';
import type { LocalBodyInfo } from '../saving/localBodies.ts';
import { isDeletedCanvas } from '../state/canvasLists.ts';
import { listUnsentEdits } from './unsentEdits.ts';

interface ClosedBoardsOptions extends Pick<PhotoUploadOptions, 'openLiveBoard'> {
  listUnsent?: typeof listUnsentEdits;
  /** Lists closed boards that were private when they were edited. They may be shared by now. */
  listUnsynced: (userId: string) => Promise<readonly LocalBodyInfo[]>;
}

export function createClosedBoards({ openLiveBoard, listUnsent = listUnsentEdits, listUnsynced }: ClosedBoardsOptions) {
  const flight = createSingleFlight<void>();
  /** The ids of edits that were sent or refused. They can stay on this computer, but need no other attempt. */
  const settled = new Set<string>();

  async function sendAll(userId: string): Promise<void> {
    const account = captureAccountScope();
    const copies = (await listUnsynced(userId)).map(({ boardId, canvasId, keptAt }) => {
      return { boardId, canvasId, operationId: `${canvasId} ${keptAt}` };
    });
    const unsent = [...(await listUnsent(userId)), ...copies].filter(({ operationId }) => !settled.has(operationId));
    for (const edits of Map.groupBy(unsent, ({ canvasId }) => canvasId).values()) {
      if (!isAccountScopeCurrent(account)) return;
      const [place] = edits;
      if (!place || isDeletedCanvas(place) || !(await isSettled(place))) continue;
      for (const { operationId } of edits) settled.add(operationId);
    }
  }

  async function isSettled(place: PhotoTarget): Promise<boolean> {
    try {
      const live = await openLiveBoard(place);
      // This waits until the board is saved.
      await live?.close();
      const status = live?.session.saving.getState().status;
      return status === 'saved' || status === 'refused';
    } catch (error) {
      console.warn('[board-collaboration] the edits of a closed board wait:', messageOf(error));
      return codeOf(error) === 'board_read_only';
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
