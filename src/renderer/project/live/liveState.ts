/** The state of the connection to a shared board. */
import type { CollaborationParticipant, CollaborationScope } from '../../../shared/channels/boardCollaboration.ts';

export interface BoardCollaborationState {
  /** "resting": the board is hidden and saved, so it needs no connection. */
  status: 'connecting' | 'connected' | 'reconnecting' | 'disconnected' | 'closed' | 'resting';
  /** The reason for the status, from the main process or the server. */
  reason: string | null;
  /** Why the server does not save the edits, such as "owner-storage-full"; null once it has saved them. */
  refusal: string | null;
  scope: CollaborationScope | null;
  participants: readonly CollaborationParticipant[];
  /** There are edits that the server has not stored yet. */
  isUnsaved: boolean;
  /** Saving them on this computer failed, too. */
  isUnsafe: boolean;
}

export const NOT_CONNECTED: BoardCollaborationState = {
  status: 'connecting',
  reason: null,
  refusal: null,
  scope: null,
  participants: [],
  isUnsaved: false,
  isUnsafe: false,
};

/**
 * Don't reconnect: the account has lost access, or the board is deleted. For all other reasons, for example a changed role,
 * reconnecting helps.
 */
const FINAL_REASONS: ReadonlySet<string | null> = new Set([
  'collaboration-access-denied',
  'collaboration-board-deleted',
  'collaboration-canvas-deleted',
  'collaboration-update-required',
  'board_collaboration_desktop_disabled',
  'account_changed',
  'project_write_account_changed',
]);

/** The whole project, or only this board of it. */
export function isDeleted(reason: string | null): boolean {
  return reason === 'collaboration-board-deleted' || reason === 'collaboration-canvas-deleted';
}

export function isFinal(reason: string | null): boolean {
  return FINAL_REASONS.has(reason);
}

const FULL_REFUSALS: ReadonlySet<string> = new Set([
  'board_collaboration_state_size_invalid',
  'board_collaboration_record_limit_exceeded',
]);

/** The board has reached the size limit of shared documents. Reconnecting doesn't help, but deleting something does. */
export function isFull(refusal: string): boolean {
  return FULL_REFUSALS.has(refusal);
}
