/** Handles edits and presence that a window sends. */
import type {
  BoardCollaborationUpdateResult,
  CollaborationAwarenessInput,
  CollaborationIdentity,
  CollaborationSequences,
} from '../../../../../shared/channels/boardCollaboration.ts';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, isReadyIn, ORIGINS } from '../connectionRecord.ts';
import {
  normalizeAwarenessInput,
  normalizeSender,
  normalizeUpdateInput,
  protocolError,
  type Sender,
} from '../inputs.ts';
import { done, failed } from '../operationAnswers.ts';
import { consumeAwarenessRate, limitPresenceSize } from '../presence/ownPresence.ts';
import { applyValidatedUpdate } from './recordDocument.ts';

export function createWindowEdits(
  parts: ConnectionParts,
  findRecord: (identity: CollaborationIdentity, sender: Sender) => ConnectionRecord | null,
) {
  function applyUpdate(input: unknown, window: Sender): BoardCollaborationUpdateResult {
    try {
      const { update, ...identity } = normalizeUpdateInput(input);
      const record = findRecord(identity, normalizeSender(window));
      if (!record) return failed('not_connected', 'board_collaboration_not_connected');
      return rejectionOfUpdate(record) ?? acceptUpdate(record, update);
    } catch (error) {
      return failed('invalid', codeOf(error) ?? 'board_collaboration_update_invalid');
    }
  }

  function rejectionOfUpdate(record: ConnectionRecord): BoardCollaborationUpdateResult | null {
    if (!parts.isAccountContextCurrent(record, { token: false })) {
      const code = parts.contextFailure(record);
      parts.closeForContextChange(record);
      return failed('account_mismatch', code);
    }
    if (!parts.isAccountContextCurrent(record)) void parts.reconnectWithCurrentToken(record);
    const isOpen = isReadyIn(record, record.providerGeneration) && record.transportReady && !record.reconnectPromise;
    if (!isOpen) return failed('reconnecting', 'board_collaboration_reconnect_required');
    return record.authorizedScope === 'read-write' ? null : failed('readonly', 'board_collaboration_readonly');
  }

  function acceptUpdate(record: ConnectionRecord, update: Uint8Array): BoardCollaborationUpdateResult {
    const accepted = record.acceptedUpdateSequence;
    if (!Number.isSafeInteger(accepted + 1)) throw protocolError('board_collaboration_update_sequence_exhausted');
    // Increase it first, because the provider reports the unsynced change during the write.
    record.acceptedUpdateSequence = accepted + 1;
    let isNew = false;
    try {
      isNew = applyValidatedUpdate(record, update, ORIGINS.window);
    } finally {
      if (!isNew) record.acceptedUpdateSequence = accepted;
    }
    return done(isNew ? 'accepted' : 'unchanged', sequencesOf(record));
  }

  function setAwareness(input: unknown, window: Sender) {
    try {
      const presence = normalizeAwarenessInput(input);
      const record = findRecord(presence, normalizeSender(window));
      const isOpen = record && isReadyIn(record, record.providerGeneration) && record.transportReady;
      if (!isOpen || !parts.isAccountContextCurrent(record)) {
        return failed('not_connected', 'board_collaboration_not_connected');
      }
      if (!consumeAwarenessRate(record, parts.now())) {
        return failed('rate_limited', 'board_collaboration_awareness_rate_limited');
      }
      return publish(record, presence);
    } catch (error) {
      return failed('invalid', codeOf(error) ?? 'board_collaboration_awareness_invalid');
    }
  }

  return { applyUpdate, setAwareness };
}

function publish(record: ConnectionRecord, presence: CollaborationAwarenessInput) {
  try {
    const state = limitPresenceSize(record, presence);
    record.awareness?.setLocalState(state);
    record.localAwareness = state;
    return done('published', {});
  } catch {
    return failed('unavailable', 'board_collaboration_awareness_unavailable');
  }
}

function sequencesOf(record: ConnectionRecord): CollaborationSequences {
  const { acceptedUpdateSequence, durableUpdateSequence, provider, unsyncedChanges } = record;
  return {
    acceptedSequence: acceptedUpdateSequence,
    durableSequence: durableUpdateSequence,
    pendingChanges: provider?.unsyncedChanges ?? unsyncedChanges,
  };
}
