/** Reads the other people on a board from their presence. Peers are not trusted, so invalid states are skipped. */
import { z } from 'zod';
import type { CollaborationParticipant } from '../../../channels/boardCollaboration.ts';
import { codedError } from '../../../errors/codedError.ts';
import { recordOf } from '../../../records/looseValues.ts';
import { anyCaseUuid } from '../../../records/shapes.ts';
import { presenceShapes } from './presenceShapes.ts';

const MAX_REMOTE_AWARENESS_SCANNED = 256;
const MAX_REMOTE_AWARENESS_STATES = 64;
export const GUEST_ID_PATTERN = /^[A-Za-z0-9_-]{22}$/;
export const MAX_GUEST_NAME_LENGTH = 20;

const peerState = z.object({
  ...presenceShapes,
  sessionId: anyCaseUuid,
  selection: presenceShapes.selection.optional().default([]),
  // Ignore only this field if it is invalid: a newer version may send another format.
  editingNodeId: presenceShapes.editingNodeId.catch(null),
});

export function normalizeRemoteAwarenessStates(states: unknown, ownSessionId: unknown): CollaborationParticipant[] {
  const own = anyCaseUuid.safeParse(ownSessionId);
  if (!own.success) throw codedError('board_collaboration_connection_id_invalid');
  const bySession = new Map<string, CollaborationParticipant>();
  for (const state of Array.isArray(states) ? states.slice(0, MAX_REMOTE_AWARENESS_SCANNED) : []) {
    if (bySession.size === MAX_REMOTE_AWARENESS_STATES) break;
    const participant = readParticipant(state);
    if (participant && participant.sessionId !== own.data && !bySession.has(participant.sessionId)) {
      bySession.set(participant.sessionId, participant);
    }
  }
  return [...bySession.values()].sort((a, b) => (a.sessionId < b.sessionId ? -1 : 1));
}

function readParticipant(state: unknown): CollaborationParticipant | null {
  const parsed = peerState.safeParse(state);
  const person = readPerson(state);
  if (!parsed.success || !person) return null;
  const { sessionId, cursor, selection, drag, editingNodeId } = parsed.data;
  return { ...person, sessionId, cursor, selection, ...(drag && { drag }), ...(editingNodeId && { editingNodeId }) };
}

function readPerson(state: unknown): Pick<CollaborationParticipant, 'actorUserId' | 'guestName'> | null {
  const { actorUserId = null, guestId, guestName } = recordOf(state);
  if (actorUserId !== null) return readAccount(actorUserId);
  const name = guestParticipantName(guestName);
  const id = guestParticipantUserId(guestId);
  return name && id ? { actorUserId: id, guestName: name } : null;
}

function readAccount(value: unknown) {
  const id = anyCaseUuid.safeParse(value);
  return id.success ? { actorUserId: id.data } : null;
}

/** Derives a UUID for a guest. Account ids are UUIDs of another version, so they never collide. */
export function guestParticipantUserId(guestId: unknown): string | null {
  if (typeof guestId !== 'string' || !GUEST_ID_PATTERN.test(guestId)) return null;
  const bytes = atob(guestId.replaceAll('-', '+').replaceAll('_', '/'));
  const digits = [...bytes].flatMap((byte) => [...byte.charCodeAt(0).toString(16).padStart(2, '0')]);
  digits[12] = '5';
  digits[16] = (8 + (Number.parseInt(digits[16] ?? '0', 16) % 4)).toString(16);
  return digits.join('').replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');
}

export function guestParticipantName(value: unknown): string | null {
  if (typeof value !== 'string' || value.trim() !== value || /\p{Cc}/u.test(value)) return null;
  const length = [...value].length;
  return length > 0 && length <= MAX_GUEST_NAME_LENGTH ? value : null;
}
