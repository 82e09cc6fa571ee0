/** What a connection still has to do before it may be cut. */
import type { ConnectionRecord } from '../connectionRecord.ts';

/** Also what only waits for its connection to come back. */
export function hasPendingWork(record: ConnectionRecord): boolean {
  return hasUnconfirmedEdits(record) || withLink(record).some(isUnderWay);
}

const withLink = (record: ConnectionRecord) =>
  record.projectLink && !record.projectLink.closed ? [record, record.projectLink] : [record];

/** The server may not hold them. */
export function hasUnconfirmedEdits(record: ConnectionRecord): boolean {
  const isUnconfirmed = ({ unsyncedChanges, acceptedUpdateSequence, durableUpdateSequence }: ConnectionRecord) =>
    unsyncedChanges > 0 || acceptedUpdateSequence !== durableUpdateSequence;
  return record.pendingPlanningKeys.size > 0 || withLink(record).some(isUnconfirmed);
}

function isUnderWay({ ownershipRetry, reconnectPromise, ready, transportReady }: ConnectionRecord): boolean {
  if (ownershipRetry) return !ownershipRetry.stopped;
  return reconnectPromise !== null || (ready && !transportReady);
}
