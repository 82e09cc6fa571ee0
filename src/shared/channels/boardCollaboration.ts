/**
 * Boards that several people edit at the same time. The main process holds the shared document and communicates with
 * the collaboration server. Windows send their changes and receive those of others.
 */

import type { LiveDragState } from '../board/geometry/liveDrags.ts';
import type { Point } from '../board/model.ts';
import type { BoardCanvasEntry } from '../board/records.ts';
import type { BoardId, ProjectId } from '../ids.ts';
import type { Call } from './form.ts';
import type { ProjectRefusal } from './projectAnswers.ts';

/** Identifies the connection in all messages from a window. */
export interface CollaborationIdentity {
  expectedUserId: string;
  boardId: ProjectId;
  /** A UUID that the window generates for each connection. */
  connectionId: string;
}

export interface CollaborationConnectInput extends CollaborationIdentity {
  /** The canvas to open. Without it, opens the document of the whole row. */
  canvasId?: BoardId | null;
  sessionKey: string;
  /** The first document, if the server doesn't have one yet. */
  initialState?: Uint8Array | null;
}

export interface CollaborationUpdateInput extends CollaborationIdentity {
  update: Uint8Array;
}

export interface CollaborationPresence {
  cursor: Point | null;
  selection: readonly string[];
  drag?: LiveDragState | null;
  /** The node that is open in the image editor. */
  editingNodeId?: string | null;
}

export interface CollaborationAwarenessInput extends CollaborationIdentity, CollaborationPresence {}

export interface CollaborationParticipant extends CollaborationPresence {
  actorUserId: string;
  /** Only set for guests who use a link. */
  guestName?: string;
  sessionId: string;
}

export type CollaborationScope = 'read-write' | 'readonly';

/** Identifies the connection that was closed. */
export interface CollaborationConnectionReceipt {
  boardId: ProjectId;
  connectionId: string;
  documentId?: string | undefined;
  providerGeneration: number;
  sessionKey: string;
}

type Done<Status extends string, Fields = unknown> = { success: true; status: Status; error: null } & Fields;
interface Failed<Status extends string> {
  success: false;
  status: Status;
  error: string;
}

export type BoardCollaborationConnectResult =
  | Done<
      'connected',
      {
        boardId: ProjectId;
        connectionId: string;
        documentId: string;
        providerGeneration: number;
        participants: readonly CollaborationParticipant[];
        scope: CollaborationScope;
        source: 'server' | 'initialized' | 'reconnected';
        /** The complete document, encoded as one update. */
        state: Uint8Array;
      }
    >
  | Failed<
      'disabled' | 'invalid' | 'limit_reached' | 'cancelled' | 'account_mismatch' | 'unavailable' | 'connection_failed'
    >;

export type BoardCollaborationDisconnectResult =
  | Done<'disconnected' | 'already_closed', CollaborationConnectionReceipt>
  | Done<'not_connected'>
  | Failed<'cleanup_failed' | 'invalid'>;

export interface CollaborationSequences {
  /** The number of changes that the main process has received from this window. */
  acceptedSequence: number;
  /** The number of these changes that the server has saved. */
  durableSequence: number;
  pendingChanges: number;
}

export type BoardCollaborationUpdateResult =
  | Done<'accepted' | 'unchanged', CollaborationSequences>
  | Failed<'not_connected' | 'account_mismatch' | 'reconnecting' | 'readonly' | 'invalid'>;

/** The state of the document when the server last saved it. */
export interface CollaborationSnapshotFacts {
  generation: number;
  boardRevision: number;
  boardUpdatedAt: string;
  documentId: string;
  serverConnectionId: string;
  /** An integer as a string, because it can exceed the range of numbers. */
  serverStateRevision: string;
  serverUpdatedAt: string;
  snapshotStatus: 'already_materialized' | 'materialized' | 'materialized_reference_pending';
}

export type BoardCollaborationEventDetails =
  | {
      type: 'status';
      status: 'connected' | 'connecting' | 'reconnecting' | 'disconnected' | 'closed';
      reason?: string | undefined;
      detail?: string | undefined;
    }
  | ({
      type: 'sync';
      durableSequence: number;
      pendingChanges: number;
      status: 'saving' | 'saved';
    } & Partial<CollaborationSnapshotFacts>)
  | { type: 'document-state'; documentId: string; state: Uint8Array; scope: CollaborationScope }
  | { type: 'document-update'; update: Uint8Array }
  | { type: 'awareness'; participants: readonly CollaborationParticipant[] };

/** Events may arrive before the response to the connect request. */
export type BoardCollaborationEvent = BoardCollaborationEventDetails & {
  boardId: ProjectId;
  connectionId: string;
  providerGeneration: number;
  sequence: number;
};

export interface BoardCollaborationCalls {
  'board-collaboration:connect': Call<CollaborationConnectInput, BoardCollaborationConnectResult | ProjectRefusal>;
  'board-collaboration:disconnect': Call<CollaborationIdentity, BoardCollaborationDisconnectResult>;
  'board-collaboration:apply-update': Call<CollaborationUpdateInput, BoardCollaborationUpdateResult | ProjectRefusal>;
  'board-collaboration:has-unconfirmed-changes': Call<undefined, { ok: true; unconfirmed: boolean }>;
}

export interface BoardCollaborationMessages {
  'board-collaboration:set-awareness': CollaborationAwarenessInput;
}

export interface BoardCollaborationEvents {
  'board-collaboration:event': BoardCollaborationEvent;
  'board-collaboration:canvases': { boardId: ProjectId; canvases: readonly BoardCanvasEntry[] };
}
