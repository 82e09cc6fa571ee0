/** What a window knows of its connection to a shared board. */
import type { CollaborationParticipant, CollaborationScope } from '../../../shared/channels/boardCollaboration.ts';

export interface BoardCollaborationState {
  /** "resting": the board is hidden and saved, so it needs no connection. */
  status: 'connecting' | 'connected' | 'reconnecting' | 'disconnected' | 'closed' | 'resting';
  /** Of the status, as the main process or the server named it. */
  reason: string | null;
  /** Why the server does not save the edits, such as "owner-storage-full"; null once it has saved them. */
  refusal: string | null;
  scope: CollaborationScope | null;
  participants: readonly CollaborationParticipant[];
  /** Edits that the server has not stored yet. */
  isUnsaved: boolean;
  /** This computer could not keep them either. */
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
 * The account may not see the board any more, or there is none: nothing reconnects to it. Access that has only changed is
 * asked for again, and comes with its new scope.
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

export function isFinal(reason: string | null): boolean {
  return FINAL_REASONS.has(reason);
}
