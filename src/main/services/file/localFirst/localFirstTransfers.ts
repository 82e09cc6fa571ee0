/** The uploads of this run of the program, each with the frame that waits for its result. */

import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { AssetLocalFirstResult } from '../../../../shared/channels/assetLocalFirst.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { AssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import type { AssetLocalFirstOutboxRecord, OutboxPatch } from './localFirstOutboxRecord.ts';

/** Where results are sent: exactly the frame that made the call. */
export interface AssetLocalFirstRoute {
  readonly processId: number;
  readonly routingId: number;
  readonly windowPageId: number;
  /** Returns false if the frame no longer exists. */
  readonly send: (result: AssetLocalFirstResult) => boolean;
}

export type TransferStatus =
  | 'preparing'
  | 'prepared'
  | 'uploading'
  | 'succeeded_unacked'
  | 'failed_unacked'
  /** The object is stored, but its write lease is still open. */
  | 'settlement_failed';

export interface Transfer {
  readonly operationId: string;
  readonly transferId: string;
  scope: AccountScope;
  /** Null if no frame waits for the result. It is then read from the record. */
  route: AssetLocalFirstRoute | null;
  status: TransferStatus;
  /** The last stored record; null while the image is being prepared. */
  record: AssetLocalFirstOutboxRecord | null;
  result: AssetLocalFirstResult | null;
  isDelivered: boolean;
  /** True if the user has removed the image. */
  isRemoved: boolean;
  /** The running server operation. It never rejects. */
  step: Promise<void> | null;
  cleanup: Promise<boolean> | null;
}

export type LocalFirstTransfers = ReturnType<typeof createLocalFirstTransfers>;

export function createLocalFirstTransfers(outbox: Pick<AssetLocalFirstOutbox, 'update' | 'remove'>) {
  const live = new Map<string, Transfer>();
  /** Runs the changes of each record one after another, so that each one uses the latest revision. */
  const changes = createKeyedQueue();

  const isLive = (transfer: Transfer) => live.get(transfer.operationId) === transfer;

  function forget(transfer: Transfer): void {
    if (isLive(transfer)) live.delete(transfer.operationId);
  }

  /** Removes a finished transfer without a frame. Its result is in the record. */
  function forgetUnwatched(transfer: Transfer): void {
    const isOver = !['preparing', 'prepared', 'uploading'].includes(transfer.status);
    if (!transfer.route && isOver && !transfer.step) forget(transfer);
  }

  function send({ route, result }: Transfer): boolean {
    try {
      return route !== null && result !== null && route.send(result);
    } catch {
      return false; // The frame was closed while the result was being sent.
    }
  }

  return {
    isLive,
    forget,
    forgetUnwatched,
    get: (operationId: string) => live.get(operationId),
    all: () => [...live.values()],
    ofRoute: (route: AssetLocalFirstRoute) =>
      [...live.values()].filter((transfer) => isSameRoute(transfer.route, route)),

    add(transfer: Transfer): Transfer {
      live.set(transfer.operationId, transfer);
      return transfer;
    },

    /** Sends the result, but only once to each route. */
    deliver(transfer: Transfer): void {
      if (!transfer.result || transfer.isDelivered || transfer.isRemoved) return;
      transfer.isDelivered = send(transfer);
      if (!transfer.isDelivered) transfer.route = null;
      forgetUnwatched(transfer);
    },

    abandon(transfer: Transfer): void {
      transfer.route = null;
      forgetUnwatched(transfer);
    },

    /** Runs the task after all earlier changes of the record. */
    runQueued: <Result>(operationId: string, task: () => Result | Promise<Result>) => changes.run(operationId, task),

    write(transfer: Transfer, patch: (record: AssetLocalFirstOutboxRecord) => OutboxPatch): Promise<void> {
      return changes.run(transfer.operationId, async () => {
        transfer.record = await outbox.update(recordOf(transfer), patch(recordOf(transfer)));
      });
    },

    removeRecord(transfer: Transfer): Promise<void> {
      return changes.run(transfer.operationId, async () => {
        await outbox.remove(recordOf(transfer));
      });
    },
  };
}

export function recordOf({ record }: Transfer): AssetLocalFirstOutboxRecord {
  if (!record) throw codedError('asset_local_first_outbox_missing');
  return record;
}

export function routeKeyOf({ windowPageId, processId, routingId }: AssetLocalFirstRoute): string {
  return `${windowPageId}:${processId}:${routingId}`;
}

export function isSameRoute(first: AssetLocalFirstRoute | null, second: AssetLocalFirstRoute | null): boolean {
  return first !== null && second !== null && routeKeyOf(first) === routeKeyOf(second);
}
