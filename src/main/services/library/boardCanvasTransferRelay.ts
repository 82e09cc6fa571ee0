/**
 * Windows never talk to each other: what one sends to the board of the main window goes through here, and so does the
 * answer. Whoever asked hears exactly one.
 */
import type { Page } from '../../../desktop/contract.ts';
import type { BoardCanvasTransferResult } from '../../../shared/channels/library.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { sendEvent } from '../../bridge/channels.ts';

interface Transfer {
  source: Page;
  target: Page;
  timer: ReturnType<typeof setTimeout>;
}

const REQUEST_ID = /^[\w-]{16,128}$/;
const LONGEST_ASSET_ID = 256;
const PATIENCE_MS = 30_000;

export type BoardCanvasTransferRelay = ReturnType<typeof createBoardCanvasTransferRelay>;

export function createBoardCanvasTransferRelay({ patienceMs = PATIENCE_MS } = {}) {
  const pending = new Map<string, Transfer>();

  function settle(requestId: string, result: Omit<BoardCanvasTransferResult, 'requestId'>): boolean {
    const transfer = pending.get(requestId);
    if (!transfer) return false;
    pending.delete(requestId);
    clearTimeout(transfer.timer);
    if (!transfer.source.destroyed) {
      sendEvent(transfer.source, 'library:add-to-canvas-result', { requestId, ...result });
    }
    return true;
  }

  return {
    /** False for an id that is taken or none, and for pages that are gone. */
    registerPendingBoardCanvasTransfer(requestId: string, { source, target }: { source: Page; target: Page }): boolean {
      const isPossible = normalizeBoardCanvasTransferRequestId(requestId) && !source.destroyed && !target.destroyed;
      if (!isPossible || pending.has(requestId)) return false;
      const timer = setTimeout(() => settle(requestId, { success: false, error: 'board_import_timeout' }), patienceMs);
      timer.unref();
      pending.set(requestId, { source, target, timer });
      return true;
    },
    cancelPendingBoardCanvasTransfer: (requestId: string, error = 'board_import_dispatch_failed'): boolean =>
      settle(requestId, { success: false, error }),

    /** Only the page that was asked can answer. */
    handleBoardCanvasTransferResult(payload: unknown, sender: Page): void {
      if (!isRecord(payload) || payload.started === true) return;
      const requestId = normalizeBoardCanvasTransferRequestId(payload.requestId);
      if (!requestId || pending.get(requestId)?.target !== sender) return;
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
