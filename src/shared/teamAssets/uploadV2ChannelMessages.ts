/** The messages of the second team upload protocol between the pages and the main process. */
import type { ProjectId } from '../ids.ts';
import type {
  TeamAssetAuthorityKind,
  TeamAssetUploadV2Terminal,
  TeamImageExtension,
  TeamImageMimeType,
} from './uploadV2Messages.ts';
import type { TeamImageGeometry } from './uploadV2Values.ts';

/** How a page has processed the result of an upload. */
export type TeamAssetRendererResult =
  | 'finalized_node_committed'
  | 'abandoned_pending_removed'
  /** The image was already on the saved board, so it stays there. */
  | 'abandoned_persisted_preserved';

export type TeamAssetUploadV2State =
  'prepared' | 'remote_prepared' | 'verified_pending_snapshot' | 'terminal_pending_renderer_ack' | 'renderer_acked';

interface OnBoard {
  expectedUserId: string;
  boardId: ProjectId;
}

interface OnNode extends OnBoard {
  nodeId: string;
}

export interface TeamAssetUploadV2Start extends OnNode {
  /** A new UUID for each image. Calling again with the same id continues the upload. */
  operationId: string;
  expectedAuthorityKind: TeamAssetAuthorityKind;
  bytes: Uint8Array;
  mimeType: TeamImageMimeType;
  fileExt: TeamImageExtension;
  geometry: TeamImageGeometry;
}

export interface TeamAssetUploadV2Retry extends OnNode {
  priorOperationId: string;
  operationId: string;
  expectedAuthorityKind: TeamAssetAuthorityKind;
}

export interface TeamAssetUploadV2StatusRequest extends OnNode {
  /** Null until the server has responded to the upload. */
  uploadId: string | null;
  operationId: string;
  finalizeRequestId: string;
  assetId: string;
  expectedAuthorityKind: TeamAssetAuthorityKind;
}

export interface TeamAssetUploadV2RecoveryRequest extends OnBoard {
  expectedAuthorityKind: TeamAssetAuthorityKind;
}

export interface TeamAssetUploadV2Acknowledgement extends OnNode {
  uploadId: string;
  operationId: string;
  finalizeRequestId: string;
  assetId: string;
  wireProtocolVersion: 2;
  terminal: TeamAssetUploadV2Terminal;
  rendererResult: TeamAssetRendererResult;
}

/** For an image that was deleted from its board. */
export interface TeamAssetUploadV2Cancellation extends OnNode {
  operationId: string;
}

export interface TeamAssetReadV2Request extends OnBoard {
  assetId: string;
  expectedAuthorityKind: TeamAssetAuthorityKind;
}

export type TeamAssetUploadV2Response = {
  protocolVersion: 2;
  uploadId: string;
  operationId: string;
  finalizeRequestId: string;
  assetId: string;
  /** True if the operation already existed before this call. */
  replayed: boolean;
} & (
  | { state: 'verified_pending_snapshot'; terminal: null; retryableAsNewOperation: null }
  | { state: 'finalized'; terminal: TeamAssetUploadV2Terminal; retryableAsNewOperation: false }
  | { state: 'abandoned'; terminal: TeamAssetUploadV2Terminal; retryableAsNewOperation: boolean }
);

export type TeamAssetUploadV2RetryResponse = TeamAssetUploadV2Response & { sourceReused: true };

/** An unfinished upload, which the page continues after a restart. */
export interface TeamAssetUploadV2RecoveryRecord {
  boardId: ProjectId;
  nodeId: string;
  operationId: string;
  finalizeRequestId: string;
  uploadId: string | null;
  assetId: string;
  state: TeamAssetUploadV2State;
  mimeType: TeamImageMimeType;
  fileExt: TeamImageExtension;
  sizeBytes: number;
  geometry: TeamImageGeometry;
  terminal: TeamAssetUploadV2Terminal | null;
  retryableAsNewOperation: boolean | null;
}

export interface TeamAssetUploadV2RecoveryList {
  protocolVersion: 2;
  records: readonly TeamAssetUploadV2RecoveryRecord[];
}

export interface TeamAssetUploadV2AckReceipt {
  ok: true;
  protocolVersion: 2;
  replayed: boolean;
}

export interface TeamAssetReadV2Response {
  protocolVersion: 2;
  assetId: string;
  mimeType: TeamImageMimeType;
  bytes: Uint8Array;
}

/** The channels of this protocol. The shared table of channels uses these types. */
export interface TeamAssetUploadV2Channels {
  'asset:team-upload-v2-start': { argument: TeamAssetUploadV2Start; answer: TeamAssetUploadV2Response };
  'asset:team-upload-v2-retry-new-operation': {
    argument: TeamAssetUploadV2Retry;
    answer: TeamAssetUploadV2RetryResponse;
  };
  'asset:team-upload-v2-status': { argument: TeamAssetUploadV2StatusRequest; answer: TeamAssetUploadV2Response };
  'asset:team-upload-v2-recovery-list': {
    argument: TeamAssetUploadV2RecoveryRequest;
    answer: TeamAssetUploadV2RecoveryList;
  };
  'asset:team-upload-v2-renderer-ack': {
    argument: TeamAssetUploadV2Acknowledgement;
    answer: TeamAssetUploadV2AckReceipt;
  };
  'asset:team-upload-v2-cancel': { argument: TeamAssetUploadV2Cancellation; answer: TeamAssetUploadV2AckReceipt };
  'asset:team-read-v2': { argument: TeamAssetReadV2Request; answer: TeamAssetReadV2Response };
}
export type TeamAssetUploadV2Channel = keyof TeamAssetUploadV2Channels;

/** The fields that identify an acknowledgement. */
export type TeamAssetAcknowledgementInput = Omit<TeamAssetUploadV2Acknowledgement, 'expectedUserId'> & {
  accountId: string;
};
