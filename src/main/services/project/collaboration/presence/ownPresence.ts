/** Sends the user's own presence, and reads that of the other participants. */
import { consumeRate } from '../../../../../shared/async/consumeRate.ts';
import { normalizeRemoteAwarenessStates } from '../../../../../shared/board/collaboration/presence/participants.ts';
import type {
  CollaborationAwarenessInput,
  CollaborationParticipant,
} from '../../../../../shared/channels/boardCollaboration.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import type { ConnectionRecord, LocalPresence } from '../connectionRecord.ts';

const AWARENESS_RATE_LIMIT = 30;
/** The server rejects larger states. */
const MAX_AWARENESS_STATE_BYTES = 4_096;

const sizeOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value));

/** Returns false if the rate limit is exceeded. */
export function consumeAwarenessRate(record: Pick<ConnectionRecord, 'awarenessRate'>, now: number): boolean {
  return consumeRate(record.awarenessRate, AWARENESS_RATE_LIMIT, now);
}

/** Shortens the drag and the selection so that the state stays below the server's size limit. */
export function boundedPresence(
  { userId, connectionId, authorizedScope, serverWritable }: ConnectionRecord,
  { cursor, selection, drag, editingNodeId }: CollaborationAwarenessInput,
): LocalPresence {
  const state: LocalPresence = {
    actorUserId: userId,
    sessionId: connectionId,
    cursor,
    selection: [],
    ...(editingNodeId && authorizedScope === 'read-write' && { editingNodeId }),
  };
  if (drag && serverWritable) {
    const nodes = takeFitting(drag.nodes, sizeOf({ ...state, drag: { ...drag, nodes: [] } }));
    if (nodes.length) state.drag = { ...drag, nodes };
  }
  return { ...state, selection: takeFitting(selection, sizeOf(state)) };
}

function takeFitting<Item>(items: readonly Item[], usedBytes: number): Item[] {
  const fitting: Item[] = [];
  let size = usedBytes;
  for (const item of items) {
    size += sizeOf(item) + (fitting.length ? 1 : 0);
    if (size > MAX_AWARENESS_STATE_BYTES) break;
    fitting.push(item);
  }
  return fitting;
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
