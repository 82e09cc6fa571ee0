/** Follows an item on its way to a board: the main process names each way by a request id, and reports its end once. */
import type { BoardCanvasTransferResult } from '../../shared/channels/library.ts';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { onMainEvent } from '../bridge/index.ts';

/** Returns null when the item is on the board, otherwise the code of what went wrong. */
export async function followTransfer(
  start: (boardTransferRequestId: string) => Promise<{ success: boolean; error?: string }>,
): Promise<string | null> {
  const boardTransferRequestId = crypto.randomUUID();
  const { promise, resolve } = Promise.withResolvers<BoardCanvasTransferResult>();
  const release = onMainEvent('library:add-to-canvas-result', (_event, result) => {
    if (result.requestId === boardTransferRequestId) resolve(result);
  });
  try {
    const sent = await start(boardTransferRequestId);
    const outcome = sent.success ? await promise : sent;
    return outcome.success ? null : (outcome.error ?? 'board_import_failed');
  } catch (error) {
    return codeOf(error) ?? messageOf(error);
  } finally {
    release();
  }
}
