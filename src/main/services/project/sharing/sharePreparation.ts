/**
 * Converts a private board to a document that several users can edit. The server does the conversion and stores its
 * progress. If an answer is lost, the window repeats the request with the same operation id.
 */
import { z } from 'zod';
import type {
  BoardShareOperationFailure,
  BoardSharePreparationReceipt,
} from '../../../../shared/channels/boardShare.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { readableTime, wholeNumber } from '../../../../shared/records/shapes.ts';
import { type RequestDependencies, requestCollaborationServer, requestingAccount } from './collaborationRequests.ts';

const PREPARE_ROUTE = '/api/collaboration/share/prepare';
const REQUEST_TIMEOUT_MS = 30_000;

/**
 * The phase decides which other fields are required. Loose objects keep fields that are not
 * listed, so additions by the server reach the window. The state revision is a decimal string
 * without leading zeros: "0" and "12" pass, "012" does not.
 */
const phases = z.discriminatedUnion('phase', [
  z.looseObject({ phase: z.enum(['requested', 'document_bootstrap', 'unavailable']) }),
  z.looseObject({ phase: z.literal('failed'), errorStage: z.string().min(1), errorCode: z.string().min(1) }),
  z.looseObject({
    phase: z.literal('complete'),
    sharingMode: z.literal('shared'),
    documentReady: z.literal(true),
    documentId: z.string().min(1),
    sharingStateVersion: wholeNumber(),
    boardUpdatedAt: readableTime,
    serverUpdatedAt: readableTime,
    serverStateRevision: z.string().regex(/^(0|[1-9]\d*)$/),
  }),
]);

type Answer = BoardSharePreparationReceipt | BoardShareOperationFailure;

/**
 * Only the named fields go into the body. The full input is passed along separately, because the
 * expected user id is read from it.
 */
export function startBoardSharePreparation(input: LooseRecord, surroundings?: RequestDependencies): Promise<Answer> {
  const { operationId, boardId, projectId, boardRevision, expectedSharingStateVersion, canvasId, snapshot } = input;
  const scope = { operationId, boardId, projectId, boardRevision };
  const body = { ...scope, expectedSharingStateVersion, canvasId, snapshot };
  return ask({ route: PREPARE_ROUTE, body, input }, surroundings);
}

export function getBoardSharePreparationStatus(
  input: LooseRecord,
  surroundings?: RequestDependencies,
): Promise<Answer> {
  // The status can be requested without an operation id. It is then sent as null, and the receipt
  // is not compared with an operation.
  const { operationId = null, boardId, projectId, boardRevision } = input;
  return ask(
    { route: `${PREPARE_ROUTE}/status`, body: { operationId, boardId, projectId, boardRevision }, input },
    surroundings,
  );
}

/**
 * Sends one request and turns each way it can end into a receipt or a failure with its stage. The
 * order of the checks matters, because each one relies on those before it.
 */
async function ask(
  { route, body, input }: { route: string; body: LooseRecord; input: LooseRecord },
  surroundings?: RequestDependencies,
): Promise<Answer> {
  const account = requestingAccount(input.expectedUserId, surroundings);
  if (!account) return failure('authentication', 'board_share_prepare_auth_unavailable');
  const { accessToken } = account;
  const request = { path: route, accessToken, body, timeoutMs: REQUEST_TIMEOUT_MS };
  const answer = await requestCollaborationServer(request, surroundings);
  // This comes before the answer is looked at, so after a change of account even a timeout is
  // reported as account_changed.
  if (!account.isStillSignedIn()) return failure('authentication', 'project_write_account_changed');
  if (answer.kind === 'unconfigured')
    return failure('transport_configuration', 'board_share_prepare_server_unconfigured');
  if (answer.kind === 'timeout') return failure('transport', 'board_share_prepare_timeout');
  if (answer.kind === 'failed') return failure('transport', 'board_share_prepare_transport_failed');
  // Checked before the status: an HTML error page with status 502 gives response_invalid, while a
  // JSON body with 502 goes on to the next check.
  if (!answer.isJson) return failure('transport_response', 'board_share_prepare_response_invalid');
  if (!answer.ok) {
    const { error } = recordOf(answer.body);
    // A non-empty error code from the server wins. Otherwise the status forms the code, for
    // example board_share_prepare_http_502.
    const code = typeof error === 'string' && error ? error : `board_share_prepare_http_${answer.status}`;
    return failure('transport_response', code);
  }
  return isReceiptOf(answer.body, body)
    ? answer.body
    : failure('receipt_validation', 'board_share_prepare_receipt_invalid');
}

/**
 * Accepts a receipt only if it belongs to this request: the board, project and expected revision
 * must equal what was sent. The current revision may have moved on, so after a request for 3, a
 * receipt with 4 passes and one with 2 fails.
 */
function isReceiptOf(answer: unknown, asked: LooseRecord): answer is BoardSharePreparationReceipt {
  const common = z.looseObject({
    success: z.literal(true),
    boardId: z.literal(asked.boardId as string),
    projectId: z.literal(asked.projectId as string),
    expectedBoardRevision: z.literal(asked.boardRevision as number),
    boardRevision: wholeNumber().refine((revision) => revision >= Number(asked.boardRevision)),
    documentReady: z.boolean(),
    resumable: z.boolean(),
  });
  const isOfOperation = !asked.operationId || recordOf(answer).operationId === asked.operationId;
  // Both schemas must pass. The common part allows either value of documentReady, but the complete
  // phase demands true.
  return isOfOperation && common.and(phases).safeParse(answer).success;
}

function failure(errorStage: string, error: string): BoardShareOperationFailure {
  return { success: false, source: 'board-share-operation', error, errorStage };
}
