/**
 * What the pieces of the connection service ask of each other. They need each other in a circle, so each is made with
 * this one object, and calls through it.
 */
import type { WebSocket } from 'ws';
import type { BoardCollaborationEventDetails } from '../../../../shared/channels/boardCollaboration.ts';
import type { AuthSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import type { AccountContext } from './accountContext.ts';
import type { ConnectionRecord, ContextStrictness, ReadyResult } from './connectionRecord.ts';
import type { ReconnectDiagnostics } from './diagnostics/reconnectDiagnostics.ts';
import type { BoardCollaborationEndpointResolver } from './endpoint/collaborationEndpoint.ts';
import type { requestBoardCollaborationRoute } from './endpoint/collaborationRoute.ts';
import type { createBoardCollaborationConnectionAttemptManager } from './transport/connectAttempts.ts';

/** Watches connections for reports about lost ones. What it throws is lost. */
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

/** Lets an AI job prove that its result stands on a saved board. */
export type RegisterDurableCollaborationAuthority = (authority: {
  accountUserId: string;
  boardId: string;
  expectedAccountScope: ConnectionRecord['accountScope'];
  expectedSessionIncarnation: number;
  authorityFence: string;
  verifyIdentity: (identity: MaterializationIdentity) => boolean;
}) => unknown;

export interface MaterializationIdentity {
  jobId: string;
  boardId: string;
  nodeId: string;
  assetId: string;
}

export interface Collaborators {
  session: AuthSessionProvider;
  /** Null when the program has no version that a server could read. */
  appVersion: string | null;
  endpoint: BoardCollaborationEndpointResolver;
  isShardRoutingEnabled: () => boolean;
  requestRoute: typeof requestBoardCollaborationRoute;
  /** The server accepts this version no longer. */
  onDesktopUpdateRequired: () => void;
  diagnostics: ReconnectDiagnostics;
  telemetry: RecoveryTelemetry | null;
  registerDurableCollaborationAuthority: RegisterDurableCollaborationAuthority | null;
  connectTimeoutMs: number;
  revalidateMs: number;
  now: () => number;
}

/** What the server holds of a window's edits, and what the window hears of it. */
export interface SaveState {
  receiveStateless(record: ConnectionRecord, generation: number, payload: string): void;
  countUnsynced(record: ConnectionRecord, generation: number, number: number): void;
  /** Tells the window that all is stored, unless it has heard that already. Answers whether it was told. */
  emitDurableSyncIfReady(record: ConnectionRecord, generation: number, force?: boolean): boolean;
  /** Takes over what arrived before the generation was ready. Answers whether a save state was among it. */
  reconcileStaged(record: ConnectionRecord, generation: number): boolean;
  /** The save state that a window hears first, together with the answer to its connect. */
  announceFirst(record: ConnectionRecord, generation: number, wasStaged: boolean): void;
}

export interface ConnectionParts extends Collaborators, AccountContext, SaveState {
  attempts: ReturnType<typeof createBoardCollaborationConnectionAttemptManager<ReadyResult>>;
  /** False when nobody could be told. */
  sendEvent(record: ConnectionRecord, details: BoardCollaborationEventDetails, strictness?: ContextStrictness): boolean;
  observe(record: ConnectionRecord, watch: (telemetry: RecoveryTelemetry) => void): void;
  /** False when something of it could not be taken down. */
  removeRecord(record: ConnectionRecord): Promise<boolean>;
  closeForContextChange(record: ConnectionRecord): void;

  startProvider(record: ConnectionRecord, mode: 'initial' | 'reconnect'): Promise<ReadyResult>;
  destroyProvider(record: ConnectionRecord): boolean;
  endOwnershipWait(record: ConnectionRecord): void;
  /** Called once the first document of the window has reached the server. */
  finishInitialized(record: ConnectionRecord): void;

  reconnectWithCurrentToken(record: ConnectionRecord): Promise<boolean>;
  scheduleRevalidation(record: ConnectionRecord): void;

  /** The whole document under its contract, which also fixes the document id. */
  assertAndEncode(record: ConnectionRecord): { documentId: string; state: Uint8Array };
  /** Of the board that a project link belongs to. */
  handleLinkEvent(link: ConnectionRecord, details: BoardCollaborationEventDetails): void;
  isProjectLinkSettled(record: ConnectionRecord): boolean;
  projectLinkKey(record: ConnectionRecord): string;
}
