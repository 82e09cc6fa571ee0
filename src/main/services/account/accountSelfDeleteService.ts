/**
 * Deletes the signed-in account: releases its open write leases, sends the request to the server and removes the
 * account from this computer.
 */
import type { SelfDeleteAnswer } from '../../../shared/channels/auth.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { isUncertain } from '../../../shared/errors/uncertainFailure.ts';
import { type AuthSessionProvider, authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import {
  type DeletionScope,
  deletionScope,
  requestSelfDeletion,
  type SelfDeleteInput,
  selfDeleteRequest,
} from './accountSelfDeleteServerClient.ts';
import { recoverAccountWrites, releaseHeldLeases } from './accountWriteLeaseExecution.ts';

export const ACCOUNT_SELF_DELETE_SERVER_CUTOVER_FLAG = 'ACCOUNT_SELF_DELETE_SERVER_CUTOVER_ENABLED';
/**
 * The longest wait for open writes. After it, the request is sent even if leases are still held.
 */
const WRITE_LEASE_HANDBACK_WAIT_MS = 5_000;

export interface AccountSelfDeleteOptions {
  env?: NodeJS.ProcessEnv;
  sessionProvider?: Pick<
    AuthSessionProvider,
    'captureAccountScope' | 'isAccountScopeCurrent' | 'isCurrentSessionUsable'
  >;
  client?: { requestSelfDeletion: typeof requestSelfDeletion };
  /** Signs the account out on this computer once the server has accepted the deletion. */
  terminateAcceptedSession?: (scope: DeletionScope) => Promise<{ ok: boolean; error?: string }>;
  /**
   * Null and undefined both mean that the request goes out without a revocation.
   */
  getAppleRevocation?: (scope: DeletionScope) => SelfDeleteInput['appleRevocation'] | null;
  prepareAccountWrites?: (scope: DeletionScope) => Promise<unknown>;
  /**
   * Negative values count as 0.
   */
  writeLeaseHandbackWaitMs?: number;
  setTimeout?: typeof globalThis.setTimeout;
  clearTimeout?: typeof globalThis.clearTimeout;
}

/**
 * Anything but an own property with the exact text '1' means off, including 'true' and an
 * inherited value.
 */
export function isServerCutoverEnabled(env: NodeJS.ProcessEnv): boolean {
  return (
    Object.hasOwn(env, ACCOUNT_SELF_DELETE_SERVER_CUTOVER_FLAG) && env[ACCOUNT_SELF_DELETE_SERVER_CUTOVER_FLAG] === '1'
  );
}

export function createAccountSelfDeleteService({
  env = process.env,
  sessionProvider = authSessionProvider,
  client = { requestSelfDeletion },
  terminateAcceptedSession,
  getAppleRevocation = () => null,
  prepareAccountWrites = releaseWriteLeases,
  writeLeaseHandbackWaitMs = WRITE_LEASE_HANDBACK_WAIT_MS,
  setTimeout = globalThis.setTimeout,
  clearTimeout = globalThis.clearTimeout,
}: AccountSelfDeleteOptions = {}) {
  // The order matters: the switch, the payload and the account are checked first, so a refused
  // request doesn't release any leases.
  async function handleRequest(payload: unknown): Promise<SelfDeleteAnswer> {
    if (!isServerCutoverEnabled(env)) return refusal('account_self_delete_cutover_disabled', 404);
    const request = selfDeleteRequest.safeParse(payload);
    if (!request.success) return refusal('account_self_delete_request_invalid', 400);
    // Captured before the wait, so that the checks after it can tell whether this account is still
    // the signed-in one.
    const scope = captureDeletionScope();
    if (!scope) return refusal('not_authenticated', 401);
    await releaseLeasesWithinDeadline(scope);
    // The account may have changed during the wait of up to five seconds. Nothing has been sent
    // yet, so this is a definite refusal.
    if (!sessionProvider.isAccountScopeCurrent(scope)) return refusal('auth_account_changed', 409);
    try {
      // The `await` is needed: without it, a rejected promise would leave the function without
      // passing the `catch` below.
      return await requestDeletion(request.data, scope);
    } catch (error) {
      return failureOf(error);
    }
  }

  async function requestDeletion(
    request: Pick<SelfDeleteInput, 'confirmation' | 'idempotencyKey'>,
    scope: DeletionScope,
  ): Promise<SelfDeleteAnswer> {
    const appleRevocation = appleRevocationOf(scope);
    // The revocation is left out if there is none, because the client's schema accepts a missing
    // field but not null.
    const accepted = await client.requestSelfDeletion({
      ...request,
      expectedAccountScope: scope,
      ...(appleRevocation && { appleRevocation }),
    });
    // The server has accepted by now, so the answer is uncertain and no longer a plain refusal.
    // Returning here also keeps the sign-out from running while another account is active.
    if (!sessionProvider.isAccountScopeCurrent(scope)) return uncertainRefusal('auth_account_changed');
    // Without a sign-out function, the deletion counts as complete once the server has accepted
    // it.
    const ended = terminateAcceptedSession ? await terminateAcceptedSession(scope) : { ok: true };
    // A result without `ok: true`, even undefined, is treated as a failed sign-out.
    if (ended?.ok === true) return Object.freeze({ ok: true, ...accepted });
    return uncertainRefusal(
      ended?.error === 'auth_account_changed' ? ended.error : 'account_self_delete_session_termination_failed',
    );
  }

  function captureDeletionScope(): DeletionScope | null {
    // If no account is signed in, or its scope has another shape, parsing fails and the caller
    // answers `not_authenticated`.
    const captured = deletionScope.safeParse(sessionProvider.captureAccountScope());
    const isUsable = captured.success && sessionProvider.isCurrentSessionUsable();
    return isUsable && sessionProvider.isAccountScopeCurrent(captured.data) ? Object.freeze(captured.data) : null;
  }

  /** The server postpones the deletion of an account with an open write, but it accepts the request in any case. */
  async function releaseLeasesWithinDeadline(scope: DeletionScope): Promise<void> {
    let timer: NodeJS.Timeout | undefined;
    const timeIsUp = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, Math.max(0, writeLeaseHandbackWaitMs));
    });
    // Starting from a resolved promise means that an error thrown directly by
    // `prepareAccountWrites` is caught as well. A failed release is logged and doesn't stop the
    // deletion.
    const handedBack = Promise.resolve(scope)
      .then(prepareAccountWrites)
      .catch((error: unknown) => {
        const code = codeOf(error) ?? 'account_write_lease_handback_failed';
        console.warn('[account-self-delete] write lease hand-back failed:', code);
      });
    // The release isn't cancelled when time runs out. It continues beside the request, and a late
    // error still ends in the `catch` above.
    await Promise.race([handedBack, timeIsUp]);
    // After a quick release, the timer would otherwise stay pending for the rest of the wait.
    clearTimeout(timer);
  }

  function appleRevocationOf(scope: DeletionScope) {
    try {
      return getAppleRevocation(scope);
    } catch {
      return null; // Ignore the error: the account is deleted anyway.
    }
  }

  return Object.freeze({
    // Reads the switch at each call, as `handleRequest` does, so both follow a change of `env`.
    handleAvailability: () => Object.freeze({ enabled: isServerCutoverEnabled(env) }),
    handleRequest,
  });
}

/**
 * Runs in sequence: if releasing the held leases fails, the recovery is skipped and the caller
 * logs the error.
 */
async function releaseWriteLeases(scope: DeletionScope): Promise<void> {
  await releaseHeldLeases('completed');
  await recoverAccountWrites(scope);
}

/** The answer for a request that was never sent. */
function refusal(code: string, status: number): SelfDeleteAnswer {
  // Relies on the defaults of `answerOf`, which state that nothing is uncertain and that the key
  // should not be reused.
  return answerOf({ code, status });
}

/** The answer when the server may have accepted the request, whatever happened to the account on this computer. */
function uncertainRefusal(code: string): SelfDeleteAnswer {
  // The retry value stays false: the server has already accepted this key, and what failed is on
  // this computer.
  return answerOf({ code, status: 409, mutationUncertain: true });
}

function failureOf(error: unknown): SelfDeleteAnswer {
  // The fallback to an empty object is for a thrown null or undefined, which can't be
  // destructured. A 403 refusal keeps its status, while a missing status or one like 'timeout'
  // becomes null.
  const { status, retryWithSameIdempotencyKey } = (error ?? {}) as Record<string, unknown>;
  return answerOf({
    code: codeOf(error) ?? 'account_self_delete_request_failed',
    status: Number.isInteger(status) ? Number(status) : null,
    mutationUncertain: isUncertain(error),
    retryWithSameIdempotencyKey: retryWithSameIdempotencyKey === true,
  });
}

/**
 * Builds all failure answers, so they have the same five fields and callers needn't check for
 * missing ones.
 */
function answerOf({
  code,
  status,
  mutationUncertain = false,
  retryWithSameIdempotencyKey = false,
}: {
  code: string;
  status: number | null;
  mutationUncertain?: boolean;
  retryWithSameIdempotencyKey?: boolean;
}): SelfDeleteAnswer {
  return Object.freeze({ ok: false, code, status, mutationUncertain, retryWithSameIdempotencyKey });
}
