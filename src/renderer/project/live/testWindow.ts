/** Opens a shared board in tests like a window of the program, but the test itself delivers the updates. */
import {
  applyRemoteUpdate,
  createCollaborationBinding,
  REMOTE_ORIGIN,
} from '../../../shared/board/collaboration/collaborationBinding.ts';
import { BOARD_ID } from '../../../shared/board/testBoards.ts';
import { createMemoryAssets } from '../../board/assets/memoryAssets.ts';
import { createCanvas } from '../../board/canvas/canvas.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { createLiveBackEnd } from './liveBackEnd.ts';

/**
 * Connects a canvas to its own copy of the document, through a back end that reports each save as
 * done at once. Edits made here collect in `outbox`, where the test fetches them, and `receive`
 * brings in those of other windows.
 */
export function openTestWindow(state: Uint8Array, clientID: number) {
  const binding = createCollaborationBinding({ boardId: BOARD_ID, state });
  binding.doc.clientID = clientID;
  const outbox: Uint8Array[] = [];
  binding.doc.on('update', (update: Uint8Array, origin: unknown) => {
    // Updates that came from others must not go out again, or the windows would keep sending each
    // other the same changes.
    if (origin !== REMOTE_ORIGIN) outbox.push(update);
  });
  // Does nothing until the board subscribes and puts its listener here.
  let showForeign = (_local: boolean) => {};
  const backEnd = createLiveBackEnd({
    binding,
    subscribe: (listener: (local: boolean) => void) => {
      showForeign = listener;
      return () => {};
    },
    receipt: () => ({ savedLocally: Promise.resolve(), savedRemotely: Promise.resolve({}) }),
  } as never);
  const board = createOpenBoard({ boardId: BOARD_ID, backEnd });
  return {
    binding,
    board,
    canvas: createCanvas({ board, assets: createMemoryAssets(), features: [] }),
    /** The updates that the other windows haven't received yet. */
    outbox,
    receive(update: Uint8Array): void {
      applyRemoteUpdate(binding, update);
      // Merging alone changes only the document. This tells the board that the change is not
      // local.
      showForeign(false);
    },
  };
}
