/** Checks what would be lost if a connection were closed now. */
import type { ConnectionRecord } from '../connectionRecord.ts';

/** Also true while a connection is being restored. */
export function hasPendingWork(record: ConnectionRecord): boolean {
  return hasUnconfirmedEdits(record) || withLink(record).some(isReconnecting);
}

const withLink = (record: ConnectionRecord) =>
  record.projectLink && !record.projectLink.closed ? [record, record.projectLink] : [record];

/** True if the server has not confirmed every edit. */
export function hasUnconfirmedEdits(record: ConnectionRecord): boolean {
  const isUnconfirmed = ({ unsyncedChanges, acceptedUpdateSequence, durableUpdateSequence }: ConnectionRecord) =>
    unsyncedChanges > 0 || acceptedUpdateSequence !== durableUpdateSequence;
  return record.pendingPlanningKeys.size > 0 || withLink(record).some(isUnconfirmed);
}

function isReconnecting({ ownershipRetry, reconnectPromise, ready, transportReady }: ConnectionRecord): boolean {
  if (ownershipRetry) return !ownershipRetry.stopped;
  return reconnectPromise !== null || (ready && !transportReady);
}
