/**
 * Pictures that stand on a board at once, from this computer, while their upload goes on behind them. The result of an
 * upload is pushed to the very frame that started it or took it over.
 */
import type { ImageSource } from '../assets/importImage.ts';
import type { Call } from './form.ts';
import type { OfKnownAccount } from './projectAnswers.ts';

export interface LocalFirstGeometry {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface AssetLocalFirstTerminal {
  status: 'succeeded';
  assetId: string;
  assetObjectId: string;
  /** This upload made the object; it did not find it. */
  createdRemoteAsset: boolean;
}

export type LocalFirstPromotionState = 'none' | 'intent' | 'committed';

interface LocalFirstImage extends OfKnownAccount {
  /** The window's own id of the transfer; a repeated start with it answers the same. */
  transferId: string;
  mimeType: string;
  storageFormatRole?: string | null;
  boardId: string;
  nodeId: string;
  geometry: LocalFirstGeometry;
}

/** The image has 1 byte to 20 MiB. */
export type LocalFirstStart = LocalFirstImage & ImageSource;

export interface LocalFirstOperation extends OfKnownAccount {
  boardId: string;
  operationId: string;
  transferId: string;
}

export interface LocalFirstTakeover extends LocalFirstOperation {
  /** For a window that shows the picture from the store. */
  withoutBytes?: boolean;
}

export interface AssetLocalFirstStartResult {
  operationId: string;
  transferId: string;
  assetId: string;
  mimeType: string;
  timingsMs: { localPrepare: number };
  recovered?: true;
  promotionState?: LocalFirstPromotionState;
  bytes?: Uint8Array;
  terminal?: AssetLocalFirstTerminal;
}

export interface LocalFirstRecord {
  version: number;
  state: 'prepared' | 'uploading' | 'succeeded_unacked' | 'failed';
  boardId: string;
  nodeId: string;
  transferId: string;
  operationId: string;
  assetId: string;
  mimeType: string;
  geometry: LocalFirstGeometry;
  terminal: AssetLocalFirstTerminal | null;
  /** "settled" once nothing of the finished upload is open on the server. */
  serverReleaseState: 'none' | 'pending' | 'settled';
  promotionState: LocalFirstPromotionState;
  errorCode: string | null;
}

export interface AssetLocalFirstListResult {
  /** Of the board, oldest first. */
  records: LocalFirstRecord[];
  /** Removed pictures whose upload is still being settled. */
  maintenance: { state: 'tombstoned' | 'cleanup_pending'; boardId: string; transferId: string; operationId: string }[];
  /** When asked for: pictures that other boards brought and that are not uploaded yet. This one may show a copy. */
  elsewhere?: Pick<LocalFirstRecord, 'boardId' | 'transferId' | 'operationId' | 'assetId' | 'state' | 'errorCode'>[];
  /** Of the whole account. */
  issues: { code: string; count?: number; operationId?: string; quarantined?: boolean }[];
}

export type LocalFirstErrorCode =
  'asset_local_first_remote_uncertain' | 'asset_local_first_account_changed' | 'asset_local_first_remote_failed';

export interface LocalFirstTimings {
  queueAdmission: number;
  executeRelease: number;
  leaseSession: number;
  r2Put: number;
  finalize: number;
}

export type AssetLocalFirstResult = {
  operationId: string;
  transferId: string;
  assetId: string;
  timingsMs: LocalFirstTimings;
} & (
  | {
      status: 'succeeded';
      assetObjectId: string;
      createdRemoteAsset: boolean;
      /** Known from an earlier run of the upload. */
      recovered?: true;
      promotionState?: LocalFirstPromotionState;
    }
  | { status: 'failed'; errorCode: LocalFirstErrorCode }
);

export type LocalFirstDecision = 'committed' | 'rejected';

export interface LocalFirstAcknowledgement {
  ok: true;
  duplicate: boolean;
  decision: LocalFirstDecision;
  cleanupScheduled?: boolean;
  /** The failed upload can be tried again. */
  retainedForRetry?: true;
}

export interface AssetLocalFirstCalls {
  'asset:save-local-first-start': Call<LocalFirstStart, AssetLocalFirstStartResult>;
  /** "committed" once the picture is a lasting part of its board, "rejected" when the user took it away. */
  'asset:local-first-ack': Call<
    { operationId: string; transferId: string; decision: LocalFirstDecision },
    LocalFirstAcknowledgement
  >;
  'asset:local-first-list': Call<
    OfKnownAccount & { boardId: string; withElsewhere?: boolean },
    AssetLocalFirstListResult
  >;
  /** Takes the upload over into the calling frame, and goes on with it where it stopped. */
  'asset:local-first-resume': Call<LocalFirstTakeover, AssetLocalFirstStartResult>;
  'asset:local-first-retry': Call<LocalFirstTakeover, AssetLocalFirstStartResult>;
  'asset:local-first-update-geometry': Call<
    LocalFirstOperation & { geometry: LocalFirstGeometry },
    { ok: true; geometry: LocalFirstGeometry }
  >;
  /** Before the board is saved with the picture; from then on its place is fixed. */
  'asset:local-first-promotion-intent': Call<LocalFirstOperation, { ok: true; promotionState: 'intent' }>;
  'asset:local-first-remove': Call<LocalFirstOperation, { ok: true; duplicate: boolean; removed?: true }>;
}

export interface AssetLocalFirstEvents {
  'asset:local-first-result': AssetLocalFirstResult;
}
