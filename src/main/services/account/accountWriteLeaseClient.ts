/**
 * Acquires and releases write leases through the API server. If the server may have acted despite an error, the error
 * has `mutationUncertain`, and the caller repeats the call with the same write id, or with the same capability and
 * reason. Refusals are passed on unchanged.
 */
import { z } from 'zod';
import {
  ACCOUNT_WRITE_LEASE_OPERATIONS,
  ACCOUNT_WRITE_LEASE_RELEASE_REASONS,
  type WriteLeaseOperation,
  type WriteLeaseReleaseReason,
} from '../../../shared/constants/writeLeases.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { isDefiniteFailure, uncertainFailure } from '../../../shared/errors/uncertainFailure.ts';
import { readExact, readReceipt } from '../../../shared/records/exactRecord.ts';
import { canonicalTime, releaseCapability, uuid, wholeNumber } from '../../../shared/records/shapes.ts';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';
import { requestJson as defaultTransport, type RequestJson } from '../ai/server/paidAiServerClient.ts';
import type { ServerRequestError } from '../ai/server/serverRequestError.ts';

export const ACCOUNT_WRITE_LEASE_ACQUIRE_ROUTE = '/api/account/write-lease/acquire';
export const ACCOUNT_WRITE_LEASE_RELEASE_ROUTE = '/api/account/write-lease/release';

export interface AcquireWriteLeaseInput {
  operation: WriteLeaseOperation;
  /** Created by the caller for every write. The server always returns the same lease for the same write id. */
  writeId: string;
  /**
   * Handed to the transport beside the body, so it is not among the fields posted by this client.
   */
  expectedAccountScope: AccountScope;
}

export interface ReleaseWriteLeaseInput {
  /**
   * Not sent with the release. It is compared with the operation in the answer, so a wrong value
   * here turns a successful release into an uncertain one.
   */
  operation: WriteLeaseOperation;
  releaseCapability: string;
  releaseReason: WriteLeaseReleaseReason;
  expectedAccountScope: AccountScope;
}

export interface WriteLeaseGrant {
  readonly operation: WriteLeaseOperation;
  /** The server had already granted a lease for this write id. */
  readonly replayed: boolean;
  readonly releaseCapability: string;
  readonly expiresAt: string;
}

export interface WriteLeaseReleaseResult {
  readonly operation: WriteLeaseOperation;
  readonly released: true;
  readonly replayed: boolean;
}

export type AccountWriteLeaseClient = ReturnType<typeof createAccountWriteLeaseClient>;

type Call = 'acquire' | 'release';

/**
 * Only the type of the transport can be checked here. An unknown option is refused like a
 * transport that is no function.
 */
const clientOptions = z.strictObject({
  requestJson: z.custom<RequestJson>((transport) => typeof transport === 'function').optional(),
});
const operation = z.enum(ACCOUNT_WRITE_LEASE_OPERATIONS);
/**
 * The user id must be a UUID, so the scope of a signed-out user, with `userId: null`, is refused
 * before anything is sent.
 */
const expectedAccountScope = z.strictObject({ userId: uuid, generation: wholeNumber() });
const acquireInput = z.strictObject({ operation, writeId: uuid, expectedAccountScope });
const releaseInput = z.strictObject({
  operation,
  releaseCapability,
  releaseReason: z.enum(ACCOUNT_WRITE_LEASE_RELEASE_REASONS),
  expectedAccountScope,
});
/**
 * Strict on purpose: an answer with one key too many is not taken as a grant. The server may still
 * have created the lease, so the caller gets the uncertain error and not a refusal.
 */
const grant = z.strictObject({
  success: z.literal(true),
  operation,
  replayed: z.boolean(),
  releaseCapability,
  expiresAt: canonicalTime,
});
const releaseResult = z.strictObject({
  success: z.literal(true),
  released: z.literal(true),
  replayed: z.boolean(),
  operation,
});

/** With these codes, either nothing reached the server, or the sign-in was finally refused. */
const DEFINITE_CODES = [
  'paid_ai_server_not_configured',
  'fetch_unavailable',
  'not_authenticated',
  'missing_auth_account_scope',
];

/**
 * The `fields` are copied onto the error and tell the caller which call to repeat and which value
 * must stay the same.
 */
const UNCERTAIN = {
  acquire: {
    code: 'account_write_lease_acquire_uncertain',
    message: 'Account write lease acquisition is uncertain. Retry with the same write ID.',
    fields: { recoveryOperation: 'acquire', retryWithSameWriteId: true },
  },
  release: {
    code: 'account_write_lease_release_uncertain',
    message: 'Account write lease release is uncertain. Retry with the same release capability.',
    fields: { recoveryOperation: 'release', retryWithSameReleaseCapability: true },
  },
};

export function createAccountWriteLeaseClient(options: { requestJson?: RequestJson } = {}) {
  const { requestJson = defaultTransport } = readExact(clientOptions, options, invalidTransport);

  // Returns the answer unchecked, so each caller has to validate it. Transport errors leave here
  // already classified.
  async function send(call: Call, path: string, body: object, scope: AccountScope): Promise<unknown> {
    try {
      // The `await` is needed: if the promise were returned directly, its rejection would bypass
      // the `catch` and reach the caller unclassified.
      return await requestJson(path, { method: 'POST', body, expectedAccountScope: scope });
    } catch (error) {
      throw classifyFailure(call, error);
    }
  }

  return Object.freeze({
    async acquireWriteLease(input: AcquireWriteLeaseInput): Promise<WriteLeaseGrant> {
      // Throws before `send`, so an input error means that no lease was requested and needs no
      // recovery.
      const { operation, writeId, expectedAccountScope } = readExact(acquireInput, input, invalidInput);
      const answer = await send(
        'acquire',
        ACCOUNT_WRITE_LEASE_ACQUIRE_ROUTE,
        { operation, writeId },
        expectedAccountScope,
      );
      // The answer must match the schema and also name the requested operation. A grant for
      // `history_write` in reply to `project_write` is therefore uncertain, just like a malformed
      // one.
      const { success: _, ...granted } = readReceipt(grant, answer, { operation }, () => uncertain('acquire'));
      return Object.freeze(granted);
    },

    async releaseWriteLease(input: ReleaseWriteLeaseInput): Promise<WriteLeaseReleaseResult> {
      // What remains in `body` is posted as it is, at present the capability and the reason. A
      // field added to `releaseInput` would be sent too unless it is taken out here.
      const { operation, expectedAccountScope, ...body } = readExact(releaseInput, input, invalidInput);
      const answer = await send('release', ACCOUNT_WRITE_LEASE_RELEASE_ROUTE, body, expectedAccountScope);
      const { success: _, ...released } = readReceipt(releaseResult, answer, { operation }, () => uncertain('release'));
      return Object.freeze(released);
    },
  });
}

/**
 * Runs while the module loads, so the schemas it reads must stay above this line. The error
 * functions below are hoisted. The methods do not use `this` and can be taken off the client.
 */
export const { acquireWriteLease, releaseWriteLease } = createAccountWriteLeaseClient();

/**
 * The changed account is tested first, because it must stay recognisable by its code and still
 * count as uncertain. Of the rest, definite failures are returned as the same object: a 409 with
 * `account_write_lease_already_released` passes through, while a 503 or a timeout becomes
 * uncertain.
 */
function classifyFailure(call: Call, error: unknown): unknown {
  if (codeOf(error) === 'auth_account_changed') {
    return uncertainFailure('auth_account_changed', {
      message: 'The signed-in account changed while the account write lease request was running.',
      status: (error as ServerRequestError).status ?? 409,
      ...UNCERTAIN[call].fields,
      cause: error,
    });
  }
  return isDefiniteFailure(error, DEFINITE_CODES) ? error : uncertain(call, error);
}

/**
 * Called with a cause after a failed request, and without one when an answer arrived but could not
 * be accepted.
 */
function uncertain(call: Call, cause?: unknown): Error {
  const { code, message, fields } = UNCERTAIN[call];
  return uncertainFailure(code, { message, cause, ...fields });
}

function invalidTransport(): Error {
  return codedError('account_write_lease_client_transport_invalid', {
    message: 'Account write lease transport is invalid.',
  });
}

function invalidInput(): Error {
  return codedError('account_write_lease_client_input_invalid', { message: 'Account write lease request is invalid.' });
}
