/** Sends the user's own presence, and reads that of the other participants. */
import { consumeRate } from '../../../../../shared/async/consumeRate.ts';
import { fitPresence } from '../../../../../shared/board/collaboration/presence/fitPresence.ts';
import { normalizeRemoteAwarenessStates } from '../../../../../shared/board/collaboration/presence/participants.ts';
import type {
  CollaborationAwarenessInput,
  CollaborationParticipant,
} from '../../../../../shared/channels/boardCollaboration.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import type { ConnectionRecord, LocalPresence } from '../connectionRecord.ts';

const AWARENESS_RATE_LIMIT = 30;
/** Returns false if the rate limit is exceeded. */
export function consumeAwarenessRate(record: Pick<ConnectionRecord, 'awarenessRate'>, now: number): boolean {
  return consumeRate(record.awarenessRate, AWARENESS_RATE_LIMIT, now);
}

/** Shortens the drag and the selection so that the state stays below the server's size limit. */
export function limitPresenceSize(
  { userId, connectionId, authorizedScope, serverWritable }: ConnectionRecord,
  { cursor, selection, drag, editingNodeId }: CollaborationAwarenessInput,
): LocalPresence {
  const own = {
    actorUserId: userId,
    sessionId: connectionId,
    cursor,
    ...(editingNodeId && authorizedScope === 'read-write' && { editingNodeId }),
  };
  return fitPresence(own, { selection, ...(serverWritable && drag && { drag }) });
}

export function readCurrentAwarenessParticipants(record: ConnectionRecord): CollaborationParticipant[] {
  return normalizeRemoteAwarenessStates([...(record.awareness?.getStates().values() ?? [])], record.connectionId);
}

export function emitCurrentAwareness(
  record: ConnectionRecord,
  sendEvent: ConnectionParts['sendEvent'],
): CollaborationParticipant[] {
  const participants = readCurrentAwarenessParticipants(record);
  sendEvent(record, { type: 'awareness', participants });
  return participants;
}
