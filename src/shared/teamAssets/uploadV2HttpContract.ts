/** Validates the requests and responses of the server for the second team upload protocol. */
import { isRecord } from '../records/looseValues.ts';
import type {
  TeamAssetBeginAnswer,
  TeamAssetBeginRequest,
  TeamAssetErrorAnswer,
  TeamAssetPreparedAnswer,
  TeamAssetReadAnswer,
  TeamAssetReadRequest,
  TeamAssetStatusRequest,
  TeamAssetTerminalAnswer,
  TeamAssetUploadV2Exchanges,
  TeamAssetUploadV2Route,
  TeamAssetVerifiedAnswer,
  TeamAssetVerifyAnswer,
  TeamAssetVerifyRequest,
} from './uploadV2Messages.ts';
import { validateTargetPolicy, validateTargetShape, validateTransferActionShape } from './uploadV2Targets.ts';
import { validateReference, validateTerminal } from './uploadV2Terminals.ts';
import { isSafeText, refuse, requireMessage, rules } from './uploadV2Values.ts';

/**
 * Look up the types of a route, so that the tables below can give each validator its exact result
 * type.
 */
type Request<Route extends TeamAssetUploadV2Route> = TeamAssetUploadV2Exchanges[Route]['request'];
type Answer<Route extends TeamAssetUploadV2Route> = TeamAssetUploadV2Exchanges[Route]['answer'];

/**
 * Typed as unknown so that includes accepts a stage that hasn't been checked yet.
 */
const ERROR_STAGES: readonly unknown[] = ['route', 'auth', 'contract', 'storage', 'database'];

const { anything, assetId, authority, boolean, only, organizationId, protocol, safeText, uuid } = rules;
/**
 * Shared by begin and verify. The status request lists its fields itself.
 */
const operation = { operationId: uuid, finalizeRequestId: uuid, expectedAuthorityKind: authority };

/**
 * Checks a request on its own, without its response. The mapped type requires a validator for each
 * route.
 */
export const validateHttpRequest: { [Route in TeamAssetUploadV2Route]: (body: unknown) => Request<Route> } = {
  begin(body) {
    const code = 'team_asset_upload_v2_http_request_invalid';
    // The reference accepts anything at this point, because it is checked below against other
    // fields of the request. The MIME type is covered by the media rule of fileExt, which refuses
    // "jpg" with "image/png".
    const request = requireMessage<TeamAssetBeginRequest>(
      body,
      {
        protocolVersion: protocol,
        boardId: safeText,
        ...operation,
        checksumSha256: assetId,
        sizeBytes: rules.size,
        mimeType: anything,
        fileExt: rules.media,
        reference: anything,
      },
      code,
    );
    const { boardId, checksumSha256 } = request;
    // Needs the validated board and checksum. The checksum serves as the asset id, so a reference
    // to another board or another image is refused with its own code.
    validateReference(request.reference, { boardId, assetId: checksumSha256 });
    return request;
  },
  verify: (body) =>
    requireMessage<TeamAssetVerifyRequest>(
      body,
      { protocolVersion: protocol, boardId: safeText, uploadId: uuid, ...operation },
      'team_asset_upload_v2_http_request_invalid',
    ),
  status: (body) =>
    requireMessage<TeamAssetStatusRequest>(
      body,
      {
        protocolVersion: protocol,
        boardId: safeText,
        uploadId: uuid,
        operationId: uuid,
        finalizeRequestId: uuid,
        assetId,
        expectedAuthorityKind: authority,
      },
      'team_asset_upload_v2_http_request_invalid',
    ),
  read: (body) =>
    requireMessage<TeamAssetReadRequest>(
      body,
      { protocolVersion: protocol, boardId: safeText, assetId, expectedAuthorityKind: authority },
      'team_asset_upload_v2_http_request_invalid',
    ),
};

/**
 * Checks a response on its own. Whether it belongs to the request is decided in
 * validateHttpExchange, so a caller that uses this function directly has to compare the ids, the
 * authority and the target itself.
 */
export function validateHttpResponse<Route extends TeamAssetUploadV2Route>(route: Route, answer: unknown) {
  const isError = isRecord(answer) && answer.success === false;
  // Only success: false selects the error format. A response that isn't an object goes to the
  // validator of the route, which refuses it.
  return (isError ? validateHttpError(answer) : validateHttpSuccess[route](answer)) as Answer<Route>;
}

/** The expected values of the upload. */
export interface ExchangeContext {
  trustedHostnames: readonly string[];
  /** For verify and status. Either the node or the page is set. */
  expectedBoardId?: string;
  expectedNodeId?: string | undefined;
  expectedPageId?: string | undefined;
  expectedAssetId?: string;
  /** For status, because its response can contain a new upload URL. */
  fileExt?: string;
  mimeType?: string;
  sizeBytes?: number;
}

/** Error responses are returned unchanged, because the caller decides how to handle them. */
export const validateHttpExchange = {
  // The request is validated first, so an invalid request is reported even if the response is
  // invalid too.
  begin(body: unknown, response: unknown, { trustedHostnames }: ExchangeContext): TeamAssetBeginAnswer {
    const request = validateHttpRequest.begin(body);
    const answer = validateHttpResponse('begin', response);
    if (!answer.success) return answer;
    // The request has no assetId. Its checksum takes that place, so the server must name the image
    // by the hash that was sent.
    requireEcho(answer, { ...request, assetId: request.checksumSha256 }, [
      'operationId',
      'finalizeRequestId',
      'assetId',
    ]);
    // A response with a result contains neither an authority nor a target, so it returns before
    // those checks. Its terminal is validated a second time, now with the board and the node or
    // page of the request.
    if (isTerminalAnswer(answer)) {
      const { boardId, reference } = request;
      const target = reference.refType === 'page_image' ? { pageId: reference.pageId } : { nodeId: reference.nodeId };
      validateTerminal(answer.terminal, { assetId: answer.assetId, state: answer.state, boardId, ...target });
      return answer;
    }
    requireAuthority(answer, request);
    // The request supplies the MIME type, the extension and the size that the upload URL must be
    // signed for.
    if (answer.state === 'prepared') requireUploadTarget(answer, { ...request, trustedHostnames });
    return answer;
  },

  verify(body: unknown, response: unknown, context: ExchangeContext): TeamAssetVerifyAnswer {
    const request = validateHttpRequest.verify(body);
    const answer = validateHttpResponse('verify', response);
    // The request to verify names neither the asset nor the node, so these expected values come
    // from the context.
    if (answer.success) requireSameUpload(answer, request, context);
    return answer;
  },

  // Differs from verify in that the response may be "prepared" again, with a new upload target.
  // The context then needs the file values and the trusted hosts.
  status(body: unknown, response: unknown, context: ExchangeContext): TeamAssetBeginAnswer {
    const request = validateHttpRequest.status(body);
    const answer = validateHttpResponse('status', response);
    if (answer.success) requireSameUpload(answer, request, context);
    return answer;
  },

  read(
    body: unknown,
    response: unknown,
    { trustedHostnames }: ExchangeContext,
  ): TeamAssetReadAnswer | TeamAssetErrorAnswer {
    const request = validateHttpRequest.read(body);
    const answer = validateHttpResponse('read', response);
    if (!answer.success) return answer;
    // A read has no operation or upload id, so the asset is what ties the response to the request.
    requireEcho(answer, request, ['assetId']);
    requireAuthority(answer, request);
    // The organization and the MIME type come from the response itself, because the request
    // doesn't contain them. The target has to agree with what the response says.
    validateTargetPolicy('read', answer.target, { ...answer, trustedHostnames });
    return answer;
  },
};

type UploadAnswer = Exclude<TeamAssetBeginAnswer, TeamAssetErrorAnswer>;

/**
 * Narrows the type. In the remaining responses, the authority fields exist and can be compared.
 */
export function isTerminalAnswer(answer: UploadAnswer): answer is TeamAssetTerminalAnswer {
  return answer.state === 'finalized' || answer.state === 'abandoned';
}

/**
 * Checks a response to verify or status in a fixed order: first the context, then the ids, and
 * then either the result or the authority and the target. A mistake of the caller is thus reported
 * as an invalid context and not as a wrong response.
 */
function requireSameUpload(
  answer: UploadAnswer,
  request: TeamAssetVerifyRequest & { assetId?: string },
  context: ExchangeContext,
): void {
  const { expectedBoardId: boardId, expectedNodeId: nodeId, expectedPageId: pageId, expectedAssetId = '' } = context;
  // Exactly one target must be set. A node together with a page is refused, and so is neither of
  // them.
  const isOneTarget = pageId === undefined ? isSafeText(nodeId) : isSafeText(pageId) && nodeId === undefined;
  if (!isSafeText(boardId) || !isOneTarget) refuse('team_asset_upload_v2_exchange_context_invalid');
  assetId(expectedAssetId, {});
  const expected = { ...request, assetId: expectedAssetId };
  requireEcho(answer, expected, ['uploadId', 'operationId', 'finalizeRequestId', 'assetId']);
  // Compares the request with the context as well. The request to verify has no assetId, so the
  // expected value becomes undefined too and the comparison passes. For status, it must be the
  // expected asset.
  requireEcho(request, { boardId, assetId: request.assetId && expectedAssetId }, ['boardId', 'assetId']);
  if (isTerminalAnswer(answer)) {
    validateTerminal(answer.terminal, { assetId: expectedAssetId, state: answer.state, boardId, nodeId, pageId });
    return;
  }
  requireAuthority(answer, request);
  // Reached for status only, because the validator of verify refuses "prepared".
  if (answer.state === 'prepared') requireUploadTarget(answer, context);
}

/**
 * The key type is inferred from the list, so a misspelled field doesn't compile.
 */
function requireEcho<Key extends string>(
  answer: { [Field in Key]?: unknown },
  expected: { [Field in Key]?: unknown },
  keys: readonly Key[],
): void {
  if (keys.some((key) => answer[key] !== expected[key])) refuse('team_asset_upload_v2_exchange_drift');
}

/**
 * The server must act with the authority that the request expected. A difference counts as drift,
 * like a changed id.
 */
function requireAuthority(answer: { authorityKind: unknown }, request: { expectedAuthorityKind: unknown }): void {
  if (answer.authorityKind !== request.expectedAuthorityKind) refuse('team_asset_upload_v2_exchange_drift');
}

function requireUploadTarget(
  { action, ...answer }: TeamAssetPreparedAnswer,
  { mimeType = '', fileExt, sizeBytes, trustedHostnames }: ExchangeContext,
): void {
  // The server doesn't ask for an upload in this case, so there is no target to check.
  if (action.kind === 'skip_put') return;
  const { organizationId: organization, assetId: asset, uploadId } = answer;
  // action.kind selects the policy, because a canonical upload and a proof have different paths.
  // The extension and the size are passed on only if they are known, so their keys are left out
  // and not set to undefined.
  validateTargetPolicy(action.kind, action.target, {
    organizationId: organization,
    assetId: asset,
    uploadId,
    mimeType,
    trustedHostnames,
    ...(fileExt !== undefined && { fileExt }),
    ...(sizeBytes !== undefined && { sizeBytes }),
  });
}

const HTTP_SUCCESS_INVALID = 'team_asset_upload_v2_http_success_invalid';
/**
 * Shared by the successful responses about an upload. The read response has no operation and lists
 * its own fields.
 */
const upload = { protocolVersion: protocol, uploadId: uuid, operationId: uuid, finalizeRequestId: uuid, assetId };
const rights = { authorityKind: authority, organizationId };

/**
 * The state selects the format, so each response is checked against one exact set of keys. This
 * keeps the error about the right format, instead of trying them in turn.
 */
const validateHttpSuccess: { [Route in TeamAssetUploadV2Route]: (answer: unknown) => Answer<Route> } = {
  // An unknown or missing state is checked as "prepared", where the state rule refuses it.
  begin: (answer) => (isPastTransfer(answer) ? validateLaterResponse(answer) : validatePreparedResponse(answer)),
  verify: validateLaterResponse,
  // Here an unknown state ends in the validator of results, which refuses it with the same code.
  status: (answer) =>
    stateOf(answer) === 'prepared' ? validatePreparedResponse(answer) : validateLaterResponse(answer),
  read: validateReadResponse,
};

/**
 * Reads the state before anything is validated, so it must cope with values that aren't objects.
 */
function stateOf(answer: unknown): unknown {
  return isRecord(answer) ? answer.state : null;
}

function isPastTransfer(answer: unknown): boolean {
  return ['verified_pending_snapshot', 'finalized', 'abandoned'].some((state) => state === stateOf(answer));
}

/**
 * Serves verify directly, which is why a "prepared" response to verify fails: it is checked as a
 * result, and its state is neither finalized nor abandoned.
 */
function validateLaterResponse(answer: unknown): TeamAssetVerifiedAnswer | TeamAssetTerminalAnswer {
  const isVerified = stateOf(answer) === 'verified_pending_snapshot';
  return isVerified ? validateVerifiedResponse(answer) : validateTerminalResponse(answer);
}

function validatePreparedResponse(answer: unknown): TeamAssetPreparedAnswer {
  return requireMessage<TeamAssetPreparedAnswer>(
    answer,
    {
      success: only(true),
      state: only('prepared'),
      ...upload,
      ...rights,
      // Checks the shape of the action alone. Host, path and headers are compared with the upload
      // later, in requireUploadTarget.
      action: (action) => Boolean(validateTransferActionShape(action)),
    },
    HTTP_SUCCESS_INVALID,
  );
}

function validateVerifiedResponse(answer: unknown): TeamAssetVerifiedAnswer {
  // The terminal key must be present with null. The upload is verified, but its result is still
  // open.
  const state = { success: only(true), state: only('verified_pending_snapshot'), terminal: only(null) };
  return requireMessage<TeamAssetVerifiedAnswer>(
    answer,
    { ...state, ...upload, ...rights, replayed: boolean },
    HTTP_SUCCESS_INVALID,
  );
}

/**
 * Has no rights, unlike the other two formats, so an authority in such a response is refused as an
 * unknown key.
 */
function validateTerminalResponse(answer: unknown): TeamAssetTerminalAnswer {
  return requireMessage<TeamAssetTerminalAnswer>(
    answer,
    {
      success: only(true),
      state: (state) => state === 'finalized' || state === 'abandoned',
      ...upload,
      replayed: boolean,
      // The response doesn't name a board or node, so the terminal is compared here with its asset
      // and state only. The exchange validators add the rest.
      terminal: (terminal, message) =>
        Boolean(validateTerminal(terminal, { assetId: String(message.assetId), state: message.state })),
    },
    HTTP_SUCCESS_INVALID,
  );
}

function validateReadResponse(answer: unknown): TeamAssetReadAnswer {
  return requireMessage<TeamAssetReadAnswer>(
    answer,
    {
      success: only(true),
      protocolVersion: protocol,
      assetId,
      mimeType: rules.mimeType,
      sizeBytes: rules.size,
      ...rights,
      // As with an upload, this covers the shape, and the policy for reading follows in the
      // exchange.
      target: (target) => Boolean(validateTargetShape(target, 'read')),
    },
    HTTP_SUCCESS_INVALID,
  );
}

function validateHttpError(answer: unknown): TeamAssetErrorAnswer {
  const code = 'team_asset_upload_v2_http_error_invalid';
  // The stage must be one of a fixed list, while the code and the request id can be any text that
  // passes safeText.
  const error = { code: safeText, requestId: safeText, stage: (stage: unknown) => ERROR_STAGES.includes(stage) };
  return requireMessage<TeamAssetErrorAnswer>(
    answer,
    {
      success: only(false),
      protocolVersion: protocol,
      // The inner object is a message of its own with the same error code, so the caller sees one
      // code wherever the mistake is.
      error: (value) => Boolean(requireMessage<TeamAssetErrorAnswer['error']>(value, error, code)),
    },
    code,
  );
}
