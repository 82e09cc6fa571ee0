/** Asks the API server to delete the signed-in account. */
import { z } from 'zod';
import { ACCOUNT_SELF_DELETE_CONFIRMATION } from '../../../shared/constants/accountSelfDelete.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { uncertainFailure } from '../../../shared/errors/uncertainFailure.ts';
import { readExact } from '../../../shared/records/exactRecord.ts';
import { uuid, wholeNumber } from '../../../shared/records/shapes.ts';
import { type RequestJson, requestJson as sendJson } from '../ai/server/paidAiServerClient.ts';

export { ACCOUNT_SELF_DELETE_CONFIRMATION };

export const ACCOUNT_SELF_DELETE_ROUTE = '/api/account/self-delete';

/** The account that is to be deleted. */
export const deletionScope = z.strictObject({ userId: uuid, generation: wholeNumber() });
/**
 * Strict, so a request with an unknown field is refused instead of being sent without it.
 */
export const selfDeleteRequest = z.strictObject({
  confirmation: z.literal(ACCOUNT_SELF_DELETE_CONFIRMATION),
  idempotencyKey: uuid,
});
const input = selfDeleteRequest.extend({
  expectedAccountScope: deletionScope,
  /** Allows the server to revoke the account's connection to Apple as well. */
  appleRevocation: z
    .strictObject({
      token: z.string().regex(/^[A-Za-z0-9._~+/=-]{8,4096}$/),
      tokenTypeHint: z.enum(['refresh_token', 'access_token']),
    })
    .optional(),
});
/**
 * Not strict, unlike the request: additional fields in the server's answer are dropped and don't
 * make it invalid.
 */
const accepted = z.object({
  success: z.literal(true),
  requestId: uuid,
  status: z.enum(['accepted', 'reconcile_required']),
  replayed: z.boolean().optional(),
});

export type DeletionScope = z.output<typeof deletionScope>;
export type SelfDeleteInput = z.input<typeof input>;

/**
 * What the caller gets once the server has accepted. Acceptance doesn't mean that the deletion is
 * finished.
 */
export interface AcceptedSelfDeletion {
  readonly requestId: string;
  readonly status: 'accepted' | 'reconcile_required';
  readonly replayed: boolean;
  /** The server has accepted the request but finishes it later, for example because a write was still open. */
  readonly reconcileRequired: boolean;
}

export function createAccountSelfDeleteServerClient(options: { requestJson?: RequestJson } = {}) {
  // Checked when the client is created, so a wrong transport shows up before any deletion is
  // requested.
  const transport = z.strictObject({
    requestJson: z.custom<RequestJson>((value) => typeof value === 'function').optional(),
  });
  const { requestJson = sendJson } = readExact(transport, options, () =>
    codedError('account_self_delete_client_transport_invalid', { message: 'Account deletion transport is invalid.' }),
  );

  return Object.freeze({
    async requestSelfDeletion(request: SelfDeleteInput): Promise<AcceptedSelfDeletion> {
      // Splits the checked request: the key goes into a header and the scope to the transport,
      // which leaves `confirmation` and, if given, `appleRevocation` as the body.
      const { idempotencyKey, expectedAccountScope, ...body } = readExact(input, request, () =>
        codedError('account_self_delete_client_input_invalid', { message: 'Account deletion request is invalid.' }),
      );
      const answer = await requestJson(ACCOUNT_SELF_DELETE_ROUTE, {
        method: 'POST',
        headers: { 'Idempotency-Key': idempotencyKey },
        body,
        expectedAccountScope,
      }).catch((error: unknown) => {
        // Throws in every case, so the code below runs only with an answer.
        throw classifyFailure(error);
      });
      const receipt = accepted.safeParse(answer);
      // The server must repeat the key as `requestId`. An answer that doesn't match is uncertain
      // and not a plain failure, because the request has been sent and may have taken effect.
      if (!receipt.success || receipt.data.requestId !== idempotencyKey) throw uncertain();
      // A missing `replayed` means that the server didn't report a repetition.
      const { status, replayed = false } = receipt.data;
      return Object.freeze({
        requestId: idempotencyKey,
        status,
        replayed,
        reconcileRequired: status === 'reconcile_required',
      });
    },
  });
}

/** Only a refusal that the server has stated is definite. After any other error, the server may have acted. */
function classifyFailure(error: unknown): unknown {
  // Comes before the status check, so a change of account stays uncertain even if the error has a
  // status such as 409. The same key must not be used again, since another account may be signed
  // in now.
  if (codeOf(error) === 'auth_account_changed') {
    return uncertainFailure('auth_account_changed', {
      message: 'The signed-in account changed while the account deletion request was running.',
      cause: error,
      retryWithSameIdempotencyKey: false,
    });
  }
  const status = (error as { status?: unknown } | null)?.status;
  // A status of 403 is a refusal. 503 is outside the range and 'timeout' is no integer, so both
  // are uncertain.
  const isRefusal = Number.isInteger(status) && Number(status) >= 400 && Number(status) <= 499;
  // A refusal is passed on unchanged, so the caller sees the server's own code and status.
  return isRefusal ? error : uncertain(error);
}

/**
 * Has no cause if the server answered but the answer was unusable. The same key lets the server
 * recognise the repeated request.
 */
function uncertain(cause?: unknown) {
  return uncertainFailure('account_self_delete_request_uncertain', {
    message: 'Account deletion request status is uncertain. Retry with the same request key.',
    cause,
    retryWithSameIdempotencyKey: true,
  });
}

type SelfDeleteClient = ReturnType<typeof createAccountSelfDeleteServerClient>;
/**
 * Created at the first request and then used for all later ones. It keeps nothing about a single
 * request.
 */
let shared: SelfDeleteClient | null = null;

export const requestSelfDeletion: SelfDeleteClient['requestSelfDeletion'] = (request) => {
  shared ??= createAccountSelfDeleteServerClient();
  return shared.requestSelfDeletion(request);
};
