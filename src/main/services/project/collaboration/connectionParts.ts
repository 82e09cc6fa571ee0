/**
 * The functions that the modules of the connection service call on each other. The modules depend on each other in a
 * circle, so each one receives this object and calls the others through it.
 */

import type { WebSocket } from 'ws';
import type { BoardCollaborationEventDetails } from '../../../../shared/channels/boardCollaboration.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { AuthSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import type { AccountContext } from './accountContext.ts';
import type { ConnectionRecord, ContextStrictness, ReadyResult } from './connectionRecord.ts';
import type { ReconnectDiagnostics } from './diagnostics/reconnectDiagnostics.ts';
import type { BoardCollaborationEndpointResolver } from './endpoint/collaborationEndpoint.ts';
import type { requestBoardCollaborationRoute } from './endpoint/collaborationRoute.ts';
import type { createBoardCollaborationConnectionAttemptManager } from './transport/connectAttempts.ts';

/** Observes connections to report lost ones. Its errors are ignored. */
export interface RecoveryTelemetry {
  observeReady(record: ConnectionRecord, mode: 'initial' | 'reconnect'): void;
  observeStatus(record: ConnectionRecord, status: string, reason: string | undefined): void;
  observeSocket(record: ConnectionRecord, socket: WebSocket): void;
  observeClose(record: ConnectionRecord, facts: CloseFacts): void;
  observeServerSocket(record: ConnectionRecord, serverConnectionId: string): void;
  observeDurableSync(record: ConnectionRecord): void;
  observeRecordRemoved(record: ConnectionRecord): void;
}

export interface CloseFacts {
  code: number | null;
  reason: string | null;
  receiveIdleMs: number | null;
  receivedCloseFrame: boolean | null;
}

/** Registers a saved board, so that an AI job can prove that its result is on it. */
export type RegisterDurableCollaborationAuthority = (authority: {
  accountUserId: string;
  boardId: ProjectId;
  expectedAccountScope: ConnectionRecord['accountScope'];
  expectedSessionIncarnation: number;
  authorityFence: string;
  verifyIdentity: (identity: MaterializationIdentity) => boolean;
}) => unknown;

export interface MaterializationIdentity {
  jobId: string;
  boardId: ProjectId;
  nodeId: string;
  assetId: string;
}

export interface Collaborators {
  session: AuthSessionProvider;
  /** Null if the program has no valid version number. */
  appVersion: string | null;
  endpoint: BoardCollaborationEndpointResolver;
  isShardRoutingEnabled: () => boolean;
  requestRoute: typeof requestBoardCollaborationRoute;
  /** Called if the server no longer supports this version. */
  onDesktopUpdateRequired: () => void;
  diagnostics: ReconnectDiagnostics;
  telemetry: RecoveryTelemetry | null;
  registerDurableCollaborationAuthority: RegisterDurableCollaborationAuthority | null;
  connectTimeoutMs: number;
  revalidateMs: number;
  now: () => number;
}

/** Tracks which edits the server has, and reports it to the window. */
export interface SaveState {
  receiveStateless(record: ConnectionRecord, generation: number, payload: string): void;
  updateUnsyncedCount(record: ConnectionRecord, generation: number, number: number): void;
  /** Sends "saved" to the window if everything is stored. Skips duplicates unless forced. Returns true if it was sent. */
  emitDurableSyncIfReady(record: ConnectionRecord, generation: number, force?: boolean): boolean;
  /** Applies what arrived before the connection was ready. Returns true if it included a save state. */
  reconcileStaged(record: ConnectionRecord, generation: number): boolean;
  /** Sends the first save state, right after the result of connect. */
  sendFirstSaveState(record: ConnectionRecord, generation: number, wasStaged: boolean): void;
}

export interface ConnectionParts extends Collaborators, AccountContext, SaveState {
  attempts: ReturnType<typeof createBoardCollaborationConnectionAttemptManager<ReadyResult>>;
  /** Returns false if the event was not sent. */
  sendEvent(record: ConnectionRecord, details: BoardCollaborationEventDetails, strictness?: ContextStrictness): boolean;
  observe(record: ConnectionRecord, watch: (telemetry: RecoveryTelemetry) => void): void;
  /** Returns false if the cleanup failed. */
  removeRecord(record: ConnectionRecord): Promise<boolean>;
  closeForContextChange(record: ConnectionRecord): void;

  startProvider(record: ConnectionRecord, mode: 'initial' | 'reconnect'): Promise<ReadyResult>;
  destroyProvider(record: ConnectionRecord): boolean;
  endOwnershipWait(record: ConnectionRecord): void;
  /** Called when the server has received the initial document. */
  finishInitialized(record: ConnectionRecord): void;

  reconnectWithCurrentToken(record: ConnectionRecord): Promise<boolean>;
  scheduleRevalidation(record: ConnectionRecord): void;

  /** Validates and encodes the whole document, and stores its id in the record. */
  assertAndEncode(record: ConnectionRecord): { documentId: string; state: Uint8Array };
  /** Handles an event of the project link for its board. */
  handleLinkEvent(link: ConnectionRecord, details: BoardCollaborationEventDetails): void;
  isProjectLinkSettled(record: ConnectionRecord): boolean;
  projectLinkKey(record: ConnectionRecord): string;
}
