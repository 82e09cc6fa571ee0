/** Validates the messages of the second team upload protocol between the pages and the main process. */
import { isRecord, type LooseRecord } from '../records/looseValues.ts';
import { isUuid } from '../records/shapes.ts';
import type {
  TeamAssetAcknowledgementInput,
  TeamAssetReadV2Request,
  TeamAssetReadV2Response,
  TeamAssetUploadV2Acknowledgement,
  TeamAssetUploadV2AckReceipt,
  TeamAssetUploadV2Cancellation,
  TeamAssetUploadV2Channel,
  TeamAssetUploadV2Channels,
  TeamAssetUploadV2RecoveryList,
  TeamAssetUploadV2RecoveryRecord,
  TeamAssetUploadV2RecoveryRequest,
  TeamAssetUploadV2Response,
  TeamAssetUploadV2Retry,
  TeamAssetUploadV2RetryResponse,
  TeamAssetUploadV2Start,
  TeamAssetUploadV2State,
  TeamAssetUploadV2StatusRequest,
} from './uploadV2ChannelMessages.ts';
import { validateTerminal } from './uploadV2Terminals.ts';
import { refuse, requireMessage, rules } from './uploadV2Values.ts';

const REQUEST_INVALID = 'team_asset_upload_v2_ipc_request_invalid';
const RESPONSE_INVALID = 'team_asset_upload_v2_ipc_response_invalid';
/**
 * Thrown while the list is still being checked, so a bad record is reported with this code and not
 * with RESPONSE_INVALID.
 */
const RECORD_INVALID = 'team_asset_upload_v2_recovery_record_invalid';

/**
 * A rule receives the field and also the whole message, which lets it compare one field with
 * another.
 */
const { anything, assetId, authority, boolean, media, only, protocol, safeText, uuid } = rules;
const onBoard = { expectedUserId: uuid, boardId: safeText };
const onNode = { ...onBoard, nodeId: safeText };

/**
 * The mapped type requires an entry for each channel, so a channel added to
 * TeamAssetUploadV2Channels doesn't compile until it has a validator here and in
 * validateIpcResponse. An accepted request is returned as the same object. Where mimeType accepts
 * anything, the media rule of fileExt compares the two.
 */
export const validateIpcRequest: {
  [Channel in TeamAssetUploadV2Channel]: (request: unknown) => TeamAssetUploadV2Channels[Channel]['argument'];
} = {
  'asset:team-upload-v2-start': (request) =>
    requireMessage<TeamAssetUploadV2Start>(
      request,
      {
        ...onNode,
        operationId: uuid,
        expectedAuthorityKind: authority,
        bytes: rules.bytes,
        mimeType: anything,
        fileExt: media,
        geometry: rules.geometry,
      },
      REQUEST_INVALID,
    ),
  'asset:team-upload-v2-retry-new-operation': (request) =>
    requireMessage<TeamAssetUploadV2Retry>(
      request,
      {
        ...onNode,
        priorOperationId: uuid,
        // A retry is a new operation, so reusing the prior id is refused even if it is a valid
        // UUID.
        operationId: (id, { priorOperationId }) => isUuid(id) && id !== priorOperationId,
        expectedAuthorityKind: authority,
      },
      REQUEST_INVALID,
    ),
  'asset:team-upload-v2-status': (request) =>
    requireMessage<TeamAssetUploadV2StatusRequest>(
      request,
      {
        ...onNode,
        // A page may ask for the status before it knows the upload id. The key must still be
        // there, with null as its value.
        uploadId: (id) => id === null || isUuid(id),
        operationId: uuid,
        finalizeRequestId: uuid,
        assetId,
        expectedAuthorityKind: authority,
      },
      REQUEST_INVALID,
    ),
  'asset:team-upload-v2-recovery-list': (request) =>
    requireMessage<TeamAssetUploadV2RecoveryRequest>(
      request,
      { ...onBoard, expectedAuthorityKind: authority },
      REQUEST_INVALID,
    ),
  'asset:team-upload-v2-renderer-ack': (request) =>
    requireMessage<TeamAssetUploadV2Acknowledgement>(
      request,
      {
        ...onNode,
        uploadId: uuid,
        operationId: uuid,
        finalizeRequestId: uuid,
        assetId,
        wireProtocolVersion: protocol,
        terminal: isTerminalOfNode,
        rendererResult: fitsOutcome,
      },
      REQUEST_INVALID,
    ),
  'asset:team-upload-v2-cancel': (request) =>
    requireMessage<TeamAssetUploadV2Cancellation>(request, { ...onNode, operationId: uuid }, REQUEST_INVALID),
  'asset:team-read-v2': (request) =>
    requireMessage<TeamAssetReadV2Request>(
      request,
      { ...onBoard, assetId, expectedAuthorityKind: authority },
      REQUEST_INVALID,
    ),
};

/**
 * Shared by the responses to start, status and retry. They contain no board or node, so the page
 * has to know which node the operation belongs to.
 */
const operationAnswer = {
  protocolVersion: protocol,
  uploadId: uuid,
  operationId: uuid,
  finalizeRequestId: uuid,
  assetId,
  replayed: boolean,
};
/**
 * These three fields depend on each other. The state itself accepts anything, because the terminal
 * rule refuses every state except the three it knows.
 */
const outcome = {
  state: anything,
  terminal: (terminal: unknown, { state, assetId: asset }: LooseRecord) => {
    // The upload is verified but has no result yet, so a terminal would contradict the state.
    if (state === 'verified_pending_snapshot') return terminal === null;
    const hasEnded = state === 'finalized' || state === 'abandoned';
    // validateTerminal returns the terminal or throws its own error, hence the Boolean. The
    // terminal is checked against the asset and the state only, as the response has no node. A
    // state such as "prepared" stops at hasEnded and gives RESPONSE_INVALID.
    return hasEnded && Boolean(validateTerminal(terminal, { assetId: String(asset), state }));
  },
  retryableAsNewOperation: (retryable: unknown, { state }: LooseRecord) => {
    // Null means that the question doesn't arise yet, which differs from false.
    if (state === 'verified_pending_snapshot') return retryable === null;
    // A finalized upload can't be retried. For an abandoned one, both true and false are possible.
    return state === 'finalized' ? retryable === false : typeof retryable === 'boolean';
  },
};

/**
 * Counterpart of validateIpcRequest for the answers. Start and status share one validator, and so
 * do the acknowledgement and the cancellation. They are function declarations, so they can be used
 * here before their place in the file.
 */
export const validateIpcResponse: {
  [Channel in TeamAssetUploadV2Channel]: (response: unknown) => TeamAssetUploadV2Channels[Channel]['answer'];
} = {
  'asset:team-upload-v2-start': validateMainOperationResponse,
  'asset:team-upload-v2-status': validateMainOperationResponse,
  'asset:team-upload-v2-retry-new-operation': (response) =>
    requireMessage<TeamAssetUploadV2RetryResponse>(
      response,
      { ...operationAnswer, sourceReused: only(true), ...outcome },
      RESPONSE_INVALID,
    ),
  'asset:team-upload-v2-recovery-list': (response) =>
    requireMessage<TeamAssetUploadV2RecoveryList>(
      response,
      {
        protocolVersion: protocol,
        // One bad record throws and so refuses the whole list. An empty list is valid.
        records: (records) => Array.isArray(records) && records.every((record) => validateRecoveryRecord(record)),
      },
      RESPONSE_INVALID,
    ),
  'asset:team-upload-v2-renderer-ack': validateReceipt,
  'asset:team-upload-v2-cancel': validateReceipt,
  'asset:team-read-v2': (response) =>
    requireMessage<TeamAssetReadV2Response>(
      response,
      { protocolVersion: protocol, assetId, mimeType: rules.mimeType, bytes: rules.bytes },
      RESPONSE_INVALID,
    ),
};

/**
 * The retry channel doesn't use this function, because its response must also contain
 * sourceReused: true.
 */
function validateMainOperationResponse(response: unknown): TeamAssetUploadV2Response {
  return requireMessage<TeamAssetUploadV2Response>(response, { ...operationAnswer, ...outcome }, RESPONSE_INVALID);
}

function validateReceipt(response: unknown): TeamAssetUploadV2AckReceipt {
  return requireMessage<TeamAssetUploadV2AckReceipt>(
    response,
    { ok: only(true), protocolVersion: protocol, replayed: boolean },
    RESPONSE_INVALID,
  );
}

/**
 * Unlike the other responses, a record names its board and node, so its terminal can be checked
 * against them. The rules for uploadId, terminal and retryableAsNewOperation all depend on the
 * state.
 */
function validateRecoveryRecord(value: unknown): TeamAssetUploadV2RecoveryRecord {
  return requireMessage<TeamAssetUploadV2RecoveryRecord>(
    value,
    {
      boardId: safeText,
      nodeId: safeText,
      operationId: uuid,
      finalizeRequestId: uuid,
      assetId,
      mimeType: anything,
      fileExt: media,
      sizeBytes: rules.size,
      geometry: rules.geometry,
      // Object.hasOwn refuses names that every object inherits, such as "toString", which the in
      // operator would accept.
      state: (state) => typeof state === 'string' && Object.hasOwn(RECOVERY_STATES, state),
      // "prepared" means that there is no upload id yet. From "remote_prepared" on, the id is
      // required, so null is refused there.
      uploadId: (id, { state }) => (state === 'prepared' ? id === null : isUuid(id)),
      // States with a result need a terminal of this node, and the others need null. An
      // acknowledged upload must also be abandoned.
      terminal: (terminal, record) =>
        hasTerminal(record) ? isTerminalOfNode(terminal, record) && isRecoverable(record) : terminal === null,
      // Together with the terminal rule, this lists an acknowledged upload only if it is abandoned
      // and retryable. While the acknowledgement is pending, false and true are both possible for
      // an abandoned upload, but a finalized one must have false.
      retryableAsNewOperation: (retryable, { state, terminal }) => {
        if (state === 'renderer_acked') return retryable === true;
        if (state !== 'terminal_pending_renderer_ack') return retryable === null;
        return outcomeOf(terminal) === 'finalized' ? retryable === false : typeof retryable === 'boolean';
      },
    },
    RECORD_INVALID,
  );
}

/** Whether an upload with this state has a result. */
const RECOVERY_STATES: Readonly<Record<TeamAssetUploadV2State, boolean>> = {
  prepared: false,
  remote_prepared: false,
  verified_pending_snapshot: false,
  terminal_pending_renderer_ack: true,
  renderer_acked: true,
};

function hasTerminal({ state }: LooseRecord): boolean {
  // The comparison with true also gives false for unknown states, for which Reflect.get returns
  // undefined or an inherited function.
  return Reflect.get(RECOVERY_STATES, String(state)) === true;
}

/** Acknowledged uploads are listed only if the image can be uploaded again. */
function isRecoverable({ state, terminal }: LooseRecord): boolean {
  return state !== 'renderer_acked' || outcomeOf(terminal) === 'abandoned';
}

/**
 * Accepts unknown values, because the rules may see a terminal that is null or malformed. Both
 * give a value that equals no known outcome.
 */
function outcomeOf(terminal: unknown): unknown {
  return isRecord(terminal) ? terminal.outcome : null;
}

/**
 * Used as a rule, so its second argument is the whole message, from which it takes the asset, the
 * board and the node that the terminal must match.
 */
function isTerminalOfNode(terminal: unknown, { assetId: asset, boardId, nodeId }: LooseRecord): boolean {
  const node = { boardId: String(boardId), nodeId: String(nodeId) };
  return Boolean(validateTerminal(terminal, { assetId: String(asset), ...node }));
}

/**
 * The page must report what fits the terminal: a finalized upload has its node committed, and any
 * other outcome needs one of the two abandoned results. A mismatch throws a code of its own
 * instead of the general code of the message.
 */
function fitsOutcome(result: unknown, { terminal }: LooseRecord): boolean {
  const fitting =
    outcomeOf(terminal) === 'finalized'
      ? ['finalized_node_committed']
      : ['abandoned_pending_removed', 'abandoned_persisted_preserved'];
  return fitting.some((known) => known === result) || refuse('team_asset_upload_v2_renderer_result_invalid');
}

/**
 * Returns the text whose SHA-256 hash is stored with an acknowledged upload, to detect repeated acknowledgements. Its
 * format must never change.
 */
export function serializeAckDigestInput(value: unknown): string {
  // The limits count UTF-16 units: 200 pass and 201 don't. They belong to the digest and are
  // separate from the safeText rule of the channel messages.
  const isDigestText = (text: unknown) => typeof text === 'string' && text.length >= 1 && text.length <= 200;
  const input = requireMessage<TeamAssetAcknowledgementInput>(
    value,
    {
      accountId: uuid,
      assetId,
      boardId: isDigestText,
      finalizeRequestId: uuid,
      nodeId: isDigestText,
      operationId: uuid,
      uploadId: uuid,
      wireProtocolVersion: protocol,
      terminal: isTerminalOfNode,
      rendererResult: fitsOutcome,
    },
    'team_asset_upload_v2_ack_invalid',
  );
  // Renamed to end, because outcome is already the name of the shared rules above.
  const { outcome: end, reasonCode, storeId, stateRevision, reference } = input.terminal;
  // JSON.stringify writes keys in the order in which they were added. Both the message and its
  // terminal are therefore rebuilt key by key, so the caller's order has no effect. Moving, adding
  // or renaming a key here changes the hash, and a repeated acknowledgement would no longer match
  // the stored one. A reference that isn't a board node is written as null.
  return JSON.stringify({
    accountId: input.accountId,
    assetId: input.assetId,
    boardId: input.boardId,
    finalizeRequestId: input.finalizeRequestId,
    nodeId: input.nodeId,
    operationId: input.operationId,
    rendererResult: input.rendererResult,
    terminal: {
      outcome: end,
      reasonCode,
      storeId,
      stateRevision,
      reference:
        reference?.refType === 'board_node'
          ? {
              assetId: reference.assetId,
              refType: reference.refType,
              refId: reference.refId,
              nodeId: reference.nodeId,
            }
          : null,
    },
    uploadId: input.uploadId,
    wireProtocolVersion: input.wireProtocolVersion,
  });
}
