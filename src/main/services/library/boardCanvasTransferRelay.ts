/**
 * Transfers items from another window to the board in the main window, and returns the result, because windows can't
 * communicate directly. Every transfer ends with exactly one result.
 */
import type { Page } from '../../../desktop/contract.ts';
import type { BoardCanvasTransferResult } from '../../../shared/channels/library.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { sendEvent } from '../../bridge/channels.ts';

type Outcome = Omit<BoardCanvasTransferResult, 'requestId'>;

export interface BoardCanvasTransfer {
  source: Page;
  target: Page;
  /** Called once with the result, even if the source window is closed. */
  onResult?: (result: BoardCanvasTransferResult) => unknown;
  timeoutMs?: number | undefined;
  /**
   * If this is true, the timeout applies only until the target reports that it has started. Otherwise a large image on
   * a slow connection would be reported as failed and still arrive later. If the target window closes, the transfer has
   * failed.
   */
  handoffStartGuard?: boolean;
}

interface PendingTransfer extends BoardCanvasTransfer {
  timer: ReturnType<typeof setTimeout>;
  started: boolean;
  stopWatching: () => void;
}

const REQUEST_ID = /^[\w-]{16,128}$/;
const LONGEST_ASSET_ID = 256;
const TIMEOUT_MS = 30_000;

export type BoardCanvasTransferRelay = ReturnType<typeof createBoardCanvasTransferRelay>;

export function createBoardCanvasTransferRelay() {
  const pending = new Map<string, PendingTransfer>();

  function settle(requestId: string, outcome: Outcome): boolean {
    const transfer = pending.get(requestId);
    if (!transfer) return false;
    pending.delete(requestId);
    clearTimeout(transfer.timer);
    transfer.stopWatching();
    const result = { requestId, ...outcome };
    if (!transfer.source.destroyed) sendEvent(transfer.source, 'library:add-to-canvas-result', result);
    Promise.try(() => transfer.onResult?.(result)).catch((error) =>
      console.warn('[boardCanvasTransfer] result follow-up failed', messageOf(error)),
    );
    return true;
  }

  function watch({ target }: BoardCanvasTransfer, requestId: string): () => void {
    const leave = () => void settle(requestId, { success: false, error: 'board_import_target_unavailable' });
    const offs = [target.on('destroyed', leave), target.on('gone', leave), target.on('did-navigate', leave)];
    return () => {
      for (const off of offs) off();
    };
  }

  return {
    /** Returns false if the id is invalid or already pending, or if one of the pages is closed. */
    registerPendingBoardCanvasTransfer(requestId: string, transfer: BoardCanvasTransfer): boolean {
      const { source, target, timeoutMs, handoffStartGuard = false } = transfer;
      const isPossible = normalizeBoardCanvasTransferRequestId(requestId) && !source.destroyed && !target.destroyed;
      if (!isPossible || pending.has(requestId)) return false;
      const timer = setTimeout(
        () => settle(requestId, { success: false, error: 'board_import_timeout' }),
        Math.max(1, timeoutMs || TIMEOUT_MS),
      );
      timer.unref();
      const stopWatching = handoffStartGuard ? watch(transfer, requestId) : () => {};
      pending.set(requestId, { ...transfer, handoffStartGuard, timer, started: false, stopWatching });
      return true;
    },
    cancelPendingBoardCanvasTransfer: (requestId: string, error = 'board_import_dispatch_failed'): boolean =>
      settle(requestId, { success: false, error }),

    /** Accepts the result only from the page that received the items. */
    handleBoardCanvasTransferResult(payload: unknown, sender: Page): void {
      if (!isRecord(payload)) return;
      const requestId = normalizeBoardCanvasTransferRequestId(payload.requestId);
      const transfer = requestId ? pending.get(requestId) : undefined;
      if (!requestId || !transfer || transfer.target !== sender) return;
      if (payload.started === true) {
        const isMarker = transfer.handoffStartGuard && !transfer.started && Object.keys(payload).length === 2;
        if (!isMarker) return;
        transfer.started = true;
        clearTimeout(transfer.timer);
        return;
      }
      if (transfer.handoffStartGuard && !transfer.started) return;
      const assetId = typeof payload.assetId === 'string' ? payload.assetId.trim() : '';
      settle(requestId, {
        success: payload.success === true,
        ...(assetId && assetId.length <= LONGEST_ASSET_ID && { assetId }),
        ...(payload.error !== undefined && payload.error !== null && { error: String(payload.error) }),
      });
    },
  };
}

export function normalizeBoardCanvasTransferRequestId(value: unknown): string | null {
  const id = typeof value === 'string' ? value.trim() : '';
  return REQUEST_ID.test(id) ? id : null;
}
