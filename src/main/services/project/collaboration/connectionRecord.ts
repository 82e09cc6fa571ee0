/** One window's connection to one board, and what the pieces of the service ask of each other. */
import type { HocuspocusProvider } from '@hocuspocus/provider';
import type { Awareness } from 'y-protocols/awareness';
import * as Y from 'yjs';
import { createDocumentTrial, type DocumentTrial } from '../../../../shared/board/collaboration/documentTrial.ts';
import type {
  CollaborationParticipant,
  CollaborationPresence,
  CollaborationScope,
} from '../../../../shared/channels/boardCollaboration.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { BoardCollaborationDurableReceipt } from './document/serverNotices.ts';
import type { Sender } from './inputs.ts';
import type { AttemptOwner } from './transport/connectAttempts.ts';
import type { CollaborationTransport } from './transport/transport.ts';

/** Who changed a document: a change is passed on by where it came from. */
export const ORIGINS = {
  initialize: Object.freeze({ type: 'board-collaboration-main-initialize' }),
  window: Object.freeze({ type: 'board-collaboration-main-renderer' }),
  mirror: Object.freeze({ type: 'board-collaboration-main-provider-mirror' }),
  planning: Object.freeze({ type: 'board-collaboration-main-project-planning' }),
  /** Repairs of what the edits of several people have broken together. */
  mending: Object.freeze({ type: 'board-collaboration-main-mending' }),
} as const;

export interface ReadyResult {
  documentId: string;
  state: Uint8Array;
  participants: readonly CollaborationParticipant[];
  source: 'server' | 'initialized' | 'reconnected';
  scope: CollaborationScope;
}

export type StoredReceipt = Readonly<BoardCollaborationDurableReceipt & { generation: number }>;

/** The save state that the window heard last. */
export interface DurabilityState {
  readonly acceptedUpdateSequence: number;
  readonly durableReceiptKey: string | null;
  readonly durableUpdateSequence: number;
  readonly generation: number;
  readonly number: number;
  readonly projectLinkKey: string;
}

/** The server has not handed the connection over to the new socket yet. */
export interface OwnershipWait {
  /** The transport's own delay, to go back to. */
  readonly delay: number;
  readonly startedAt: number;
  stopped: boolean;
  timer: NodeJS.Timeout;
}

export interface LocalPresence extends Partial<CollaborationPresence> {
  actorUserId: string;
  sessionId: string;
}

interface RecordOrigin {
  kind: 'board' | 'project';
  parent: ConnectionRecord | null;
  boardId: string;
  documentName: string;
  connectionId: string;
  sessionKey: string;
  userId: string;
  sender: Sender;
  /** Ties the record to the connect that made it. */
  requestToken: symbol;
  accountScope: AccountScope;
  sessionIncarnation: number;
  accessToken: string;
  webSocketUrl: string;
  /** The first document of a board that the server does not hold yet. */
  initialState: Uint8Array | null;
  projectLinkState: 'none' | 'pending' | 'linked' | 'skipped';
}

export interface ConnectionRecord extends RecordOrigin, AttemptOwner<ReadyResult> {
  closed: boolean;
  /** Authoritative in the main process. */
  readonly doc: Y.Doc;
  readonly trial: DocumentTrial;
  documentId: string | null;
  authorizedScope: CollaborationScope | null;
  serverWritable: boolean;
  ready: boolean;
  readyGeneration: number | null;
  /** Synced with the server, and changes flow. */
  transportReady: boolean;
  acceptedUpdateSequence: number;
  durableUpdateSequence: number;
  unsyncedChanges: number;
  eventSequence: number;
  localAwareness: LocalPresence;
  awarenessRate: number[];
  awareness: Awareness | null;
  provider: HocuspocusProvider | null;
  /** What the server sends lands here first. */
  providerDoc: Y.Doc | null;
  providerRemoteOrigin: object | null;
  websocketProvider: CollaborationTransport | null;
  promotedProviderGeneration: number | null;
  promotedAcceptedUpdateSequence: number | null;
  durableStoreReceipt: StoredReceipt | null;
  durableSupersessionLogged: boolean;
  providerStagedDurableReceipt: StoredReceipt | null;
  providerStagedUnsyncedState: { acceptedUpdateSequence: number; generation: number; number: number } | null;
  lastProviderDurabilityState: DurabilityState | null;
  ownershipRetry: OwnershipWait | null;
  /** The server had no documents of single boards when this one was opened. */
  canvasDocumentFallback: boolean;
  saveRefusal: { generation: number; reason: string } | null;
  reconnectPromise: Promise<boolean> | null;
  revalidateTimer: NodeJS.Timeout | null;
  projectLink: ConnectionRecord | null;
  readonly pendingPlanningKeys: Set<string>;
  /** Run once, when the record goes. */
  readonly releases: (() => void)[];
}

export function createConnectionRecord(origin: RecordOrigin): ConnectionRecord {
  const doc = new Y.Doc({ guid: origin.boardId });
  return {
    ...origin,
    closed: false,
    doc,
    trial: createDocumentTrial(doc),
    documentId: null,
    authorizedScope: null,
    serverWritable: false,
    ready: false,
    readyGeneration: null,
    transportReady: false,
    acceptedUpdateSequence: 0,
    durableUpdateSequence: 0,
    unsyncedChanges: 0,
    eventSequence: 0,
    localAwareness: { actorUserId: origin.userId, sessionId: origin.connectionId },
    awarenessRate: [],
    awareness: null,
    connectAttempt: null,
    provider: null,
    providerDoc: null,
    providerGeneration: 0,
    providerRemoteOrigin: null,
    websocketProvider: null,
    promotedProviderGeneration: null,
    promotedAcceptedUpdateSequence: null,
    durableStoreReceipt: null,
    durableSupersessionLogged: false,
    providerStagedDurableReceipt: null,
    providerStagedUnsyncedState: null,
    lastProviderDurabilityState: null,
    ownershipRetry: null,
    canvasDocumentFallback: false,
    saveRefusal: null,
    reconnectPromise: null,
    revalidateTimer: null,
    projectLink: null,
    pendingPlanningKeys: new Set(),
    releases: [],
  };
}

export function isReadyIn(record: ConnectionRecord, generation: number): boolean {
  return record.ready && record.readyGeneration === generation && record.providerGeneration === generation;
}

/** How strictly a record is held against the sign-in that it was opened with. */
export interface ContextStrictness {
  /** False: a refreshed token of the same account is no change. */
  token?: boolean;
  /** True: also while the sign-in service is out for a moment. */
  allowUnusable?: boolean;
}
