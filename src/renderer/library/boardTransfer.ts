/**
 * Waits until an item was added to a board. The main process identifies each transfer by a request id and reports its
 * result once.
 */
import type { BoardCanvasTransferResult } from '../../shared/channels/library.ts';
import { codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { onMainEvent } from '../bridge/index.ts';

/** Returns null if the item was added to the board, otherwise the error code. */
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
