/** The state of one window's connection to one board. */

import type { HocuspocusProvider } from '@hocuspocus/provider';
import type { Awareness } from 'y-protocols/awareness';
import * as Y from 'yjs';
import { createDocumentTrial, type DocumentTrial } from '../../../../shared/board/collaboration/documentTrial.ts';
import type {
  CollaborationParticipant,
  CollaborationPresence,
  CollaborationScope,
} from '../../../../shared/channels/boardCollaboration.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { BoardCollaborationDurableReceipt } from './document/serverNotices.ts';
import type { Sender } from './inputs.ts';
import type { AttemptOwner } from './transport/connectAttempts.ts';
import type { CollaborationTransport } from './transport/transport.ts';

/** Yjs transaction origins. They decide to whom a change still has to be sent. */
export const ORIGINS = {
  initialize: Object.freeze({ type: 'board-collaboration-main-initialize' }),
  window: Object.freeze({ type: 'board-collaboration-main-renderer' }),
  mirror: Object.freeze({ type: 'board-collaboration-main-provider-mirror' }),
  planning: Object.freeze({ type: 'board-collaboration-main-project-planning' }),
  /** Repairs after concurrent edits whose combination is invalid. */
  repair: Object.freeze({ type: 'board-collaboration-main-mending' }),
} as const;

export interface ReadyResult {
  documentId: string;
  state: Uint8Array;
  participants: readonly CollaborationParticipant[];
  source: 'server' | 'initialized' | 'reconnected';
  scope: CollaborationScope;
}

export type StoredReceipt = Readonly<BoardCollaborationDurableReceipt & { generation: number }>;

/** The save state that was last sent to the window. It prevents duplicate events. */
export interface DurabilityState {
  readonly acceptedUpdateSequence: number;
  readonly durableReceiptKey: string | null;
  readonly durableUpdateSequence: number;
  readonly generation: number;
  readonly number: number;
  readonly projectLinkKey: string;
}

/** After a reconnect, the server may need some time until it accepts the new socket in place of the old one. */
export interface OwnershipWait {
  /** The transport's original retry delay, restored afterwards. */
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
  boardId: ProjectId;
  documentName: string;
  connectionId: string;
  sessionKey: string;
  userId: string;
  sender: Sender;
  /** Identifies the connect call that created this record. */
  requestToken: symbol;
  accountScope: AccountScope;
  sessionIncarnation: number;
  accessToken: string;
  webSocketUrl: string;
  /** The content of a board that has just been shared, for which the server has no document yet. */
  initialState: Uint8Array | null;
  projectLinkState: 'none' | 'pending' | 'linked' | 'skipped';
}

export interface ConnectionRecord extends RecordOrigin, AttemptOwner<ReadyResult> {
  closed: boolean;
  /** The validated document, which the window sees. */
  readonly doc: Y.Doc;
  readonly trial: DocumentTrial;
  documentId: string | null;
  authorizedScope: CollaborationScope | null;
  serverWritable: boolean;
  ready: boolean;
  readyGeneration: number | null;
  /** True while the connection is synchronized and open for edits. */
  transportReady: boolean;
  acceptedUpdateSequence: number;
  durableUpdateSequence: number;
  unsyncedChanges: number;
  eventSequence: number;
  localAwareness: LocalPresence;
  awarenessRate: number[];
  awareness: Awareness | null;
  provider: HocuspocusProvider | null;
  /** The provider's own document. Updates from the server arrive here, before they are validated. */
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
  /** True if the server keeps one document per project row, see `startOrFallBack`. */
  canvasDocumentFallback: boolean;
  saveRefusal: { generation: number; reason: string } | null;
  reconnectPromise: Promise<boolean> | null;
  revalidateTimer: NodeJS.Timeout | null;
  projectLink: ConnectionRecord | null;
  readonly pendingPlanningKeys: Set<string>;
  /** Called once, when the connection is removed. */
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

/**
 * Returns whether the server may lack edits of the window. A new socket would merge them with its document at once, and the
 * deletion of a text would take newer words of others with it. The window compares both when it connects again.
 */
export function hasUnsentEdits({ kind, acceptedUpdateSequence, durableUpdateSequence }: ConnectionRecord): boolean {
  return kind === 'board' && acceptedUpdateSequence > durableUpdateSequence;
}

/** Options for comparing a connection with the current sign-in. */
export interface ContextStrictness {
  /** Set to false to accept a refreshed access token of the same account. */
  token?: boolean;
  /** Set to true to accept a session that cannot be used at the moment. */
  allowUnusable?: boolean;
}
