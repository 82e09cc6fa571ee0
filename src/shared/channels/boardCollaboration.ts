/**
 * Boards that several windows edit at once. The main process holds the shared document and talks to the collaboration
 * server; a window sends it changes and hears what others do.
 */
import type { LiveDragState } from '../board/geometry/liveDrags.ts';
import type { Point } from '../board/model.ts';
import type { BoardCanvasEntry } from '../board/records.ts';
import type { Call } from './form.ts';
import type { ProjectRefusal } from './projectAnswers.ts';

/** Names the connection in every message of the window. */
export interface CollaborationIdentity {
  expectedUserId: string;
  boardId: string;
  /** A UUID that the window makes for each connection. */
  connectionId: string;
}

export interface CollaborationConnectInput extends CollaborationIdentity {
  /** One board of the row; without it the single document of the whole row. */
  canvasId?: string | null;
  sessionKey: string;
  /** The first document of a board that the server does not hold yet. */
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
  /** Guests of a link only. */
  guestName?: string;
  sessionId: string;
}

export type CollaborationScope = 'read-write' | 'readonly';

/** Proves which connection was closed. */
export interface CollaborationConnectionReceipt {
  boardId: string;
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
        boardId: string;
        connectionId: string;
        documentId: string;
        providerGeneration: number;
        participants: readonly CollaborationParticipant[];
        scope: CollaborationScope;
        source: 'server' | 'initialized' | 'reconnected';
        /** The whole document as one update. */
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
  /** Changes of this window that the main process took. */
  acceptedSequence: number;
  /** Those of them that the server has stored. */
  durableSequence: number;
  pendingChanges: number;
}

export type BoardCollaborationUpdateResult =
  | Done<'accepted' | 'unchanged', CollaborationSequences>
  | Failed<'not_connected' | 'account_mismatch' | 'reconnecting' | 'readonly' | 'invalid'>;

/** What the server last stored of a document. */
export interface CollaborationSnapshotFacts {
  generation: number;
  boardRevision: number;
  boardUpdatedAt: string;
  documentId: string;
  serverConnectionId: string;
  /** A whole number of any size. */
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

/** May reach the window before the answer to its connect. */
export type BoardCollaborationEvent = BoardCollaborationEventDetails & {
  boardId: string;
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
  'board-collaboration:canvases': { boardId: string; canvases: readonly BoardCanvasEntry[] };
}
